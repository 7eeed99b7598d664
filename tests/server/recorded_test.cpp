// Recorded clients talk to the stand-in server, and its answers have the shape of the recorded ones. Both are read by
// one reader that knows nothing of the server's code.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <sstream>

#include "recording_file.h"
#include "server/server.h"

namespace tervak {
namespace {

std::string Bytes(const std::string& hex) {
  std::string out;
  for (size_t i = 0; i + 1 < hex.size(); i += 2)
    out += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  return out;
}

struct Recorded {
  char side;  // C or S
  std::string type, data;
};

// The lines of a file that are no comments.
std::vector<std::string> Lines(const std::string& name) {
  std::vector<std::string> all;
  std::ifstream file = OpenRecording(name + ".txt");
  for (std::string line; std::getline(file, line);)
    if (!line.empty() && line[0] != '#') all.push_back(line);
  return all;
}

std::vector<Recorded> Recording(const std::string& name) {
  std::vector<Recorded> all;
  for (auto& line : Lines(name)) {
    std::istringstream words(line);
    Recorded r{};
    std::string hex;
    words >> r.side >> r.type >> hex;
    r.data = Bytes(hex);
    all.push_back(r);
  }
  return all;
}

// Reads an answer to its last byte and tells what it holds, without what differs between two servers.
class Answer {
 public:
  Answer(std::string data, int level) : FData(std::move(data)), FLevel(level) {}

  std::string Shape() {
    while (FAt < FData.size()) Message(Byte());
    return FShape;
  }

 private:
  struct Column {
    int type;
    int64_t size;
  };

  void Say(const std::string& text) { FShape += text + ' '; }
  uint8_t Byte() {
    if (FAt >= FData.size()) throw std::runtime_error("too short: " + FShape);
    return static_cast<uint8_t>(FData[FAt++]);
  }
  int64_t Int() {
    int length = Byte();
    if ((length & 0x7f) > 8) throw std::runtime_error("no number at " + std::to_string(FAt) + ": " + FShape);
    int64_t value = 0;
    for (int i = length & 0x7f; i > 0; --i) value = value << 8 | Byte();
    return length & 0x80 ? -value : value;
  }
  std::string Raw(size_t count) {
    std::string out;
    while (count-- > 0) out += static_cast<char>(Byte());
    return out;
  }
  std::string Value() {
    int length = Byte();
    if (length == 0xff) return "";
    if (length != 0xfe) return Raw(length);
    std::string out;
    while (int piece = Byte()) out += Raw(piece);
    return out;
  }
  std::string Text() { return Int() ? Value() : ""; }
  void Ints(int count) {
    while (count-- > 0) Int();
  }

  void Message(int code) {
    switch (code) {
      case 0x04:
        return EndOfCall();
      case 0x06:
        Byte();
        Say("header(" + std::to_string(Int()) + ")");
        Ints(3);
        Text(), Text();
        return;
      case 0x07:
        return Row();
      case 0x08: {
        Ints(static_cast<int>(Int()));
        EXPECT_EQ(Int(), 0);
        for (int64_t n = Int(); n > 0; --n) Text(), Text(), Int();
        Int();
        Say("parameters");
        if (FRowsOfIterations)
          for (int64_t n = Int(); n > 0; --n) Say("iteration(" + std::to_string(Int()) + ")");
        return;
      }
      case 0x09:
        Ints(2);
        return Say("status");
      case 0x10:
        return Description();
      case 0x15:
        Int();
        FBits = Raw((FColumns.size() + 7) / 8);
        return;
      case 0x17:
        ASSERT_EQ(Byte(), 5);
        Int(), Byte();
        for (int64_t n = Int(); n > 0; --n) Byte(), Text(), Text(), Int();
        Int();
        return;
      default:
        throw std::runtime_error("message " + std::to_string(code) + " after " + FShape);
    }
  }

  void Description() {
    Value();
    Int();
    const int64_t count = Int();
    if (count) Byte();
    FColumns.clear();
    std::string names;
    for (int64_t i = 0; i < count; ++i) {
      Column c{};
      c.type = Byte();
      Byte(), Byte();
      if (int scale = Byte(); scale & 0x80) Raw(scale & 0x7f);
      c.size = Int();
      Ints(2);
      Text();
      Ints(2);
      Byte();
      Int();
      if (FLevel >= 8) Int();
      Byte();
      const size_t length = Byte();
      std::string name = Text();
      EXPECT_EQ(name.size(), length);
      Text(), Text();
      EXPECT_EQ(Int(), i);
      if (FLevel >= 6) Int();
      if (FLevel >= 17) Text(), Text();
      if (FLevel >= 20) Int();
      if (FLevel >= 24) Int(), Byte(), Byte();
      names += name + ":" + std::to_string(c.type) + ",";
      FColumns.push_back(c);
    }
    Text();
    Ints(4);
    Text();
    Say("columns(" + names + ")");
  }

  void Row() {
    std::string cells;
    for (size_t i = 0; i < FColumns.size(); ++i) {
      if (!FBits.empty() && !(FBits[i / 8] >> (i % 8) & 1)) continue;
      if (FColumns[i].type != 112) {
        cells += std::to_string(Value().size()) + ",";
        continue;
      }
      const int64_t locator = Int();
      if (locator == 0) continue;
      const int64_t characters = Int();
      Int();
      EXPECT_EQ(Byte(), 1);
      EXPECT_EQ(Int(), 2000);  // UTF-16
      EXPECT_EQ(Byte(), 1);
      EXPECT_EQ(static_cast<int64_t>(Value().size()), 2 * std::min<int64_t>(characters, 4000));
      EXPECT_EQ(static_cast<int64_t>(Value().size()), locator);
      cells += "clob,";
    }
    FBits.clear();
    if (FColumns.size() > 1 && FColumns[1].type == 112) cells = "clob";
    Say("row(" + cells + ")");
  }

  void EndOfCall() {
    Ints(3);
    const int64_t error = Int();
    Ints(2);
    FCursor = Int();
    int64_t position = Int();
    const int kind = Byte();
    Byte();
    const int64_t flags = Int(), options = Int();
    Byte(), Byte();
    Ints(2);
    Byte();
    Ints(3);
    Byte(), Byte();
    Ints(2);
    Say("rowid(" + std::to_string(Text().size()) + ")");
    Ints(3);
    if (FLevel >= 7) Ints(2);
    if (FLevel >= 14) Ints(2);
    if (error && Value().compare(0, 4, "ORA-") != 0) Say("(no text)");
    std::ostringstream out;
    out << "end(error " << error << ", kind " << kind << ", cursor " << (FCursor != 0) << ", flags " << flags
        << ", options " << options;
    if (error && error != 1403 && error != 1) out << ", position " << position;
    Say(out.str() + ")");
    if (FAt != FData.size()) throw std::runtime_error("more after the end of the call: " + FShape);
  }

 public:
  bool FRowsOfIterations = false;
  int64_t FCursor = 0;           // that the end of the call names
  std::vector<Column> FColumns;  // of the cursor that is read

 private:
  std::string FData;
  int FLevel;
  size_t FAt = 0;
  std::string FBits, FShape;
};

class RecordedClient : public testing::Test {
 protected:
  void Start(StandInServer::Options options) {
    const std::vector<std::string> logon = Lines("sha512-logon-vector-1");
    ASSERT_EQ(logon.size(), 12u);
    FSession = Recording("23ai-dml-and-query");
    options.users["SCOTT"] = logon[1];
    options.keys = {logon[3], logon[4], logon[2]};
    FClientKeys = {
        {"AUTH_SESSKEY", logon[7]}, {"AUTH_PASSWORD", logon[8]}, {"AUTH_PBKDF2_SPEEDY_KEY", logon[9]}};
    const std::string& descriptor = FSession[1].data;
    size_t at = descriptor.find("(SERVICE_NAME=") + 14;
    options.service = descriptor.substr(at, descriptor.find(')', at) - at);
    FServer = std::make_unique<StandInServer>(options);
    sockaddr_in a{};
    a.sin_family = AF_INET;
    a.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    a.sin_port = htons(FServer->Port());
    FSocket = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(connect(FSocket, reinterpret_cast<sockaddr*>(&a), sizeof a), 0);
  }
  ~RecordedClient() override {
    if (HasFailure())
      for (auto& line : FServer->TakeStatements())
        if (line.compare(0, 2, "--") == 0) std::cerr << line << '\n';  // what the server thought of it
    if (FSocket >= 0) close(FSocket);
  }

  void Send(const std::string& packet) {
    ASSERT_EQ(send(FSocket, packet.data(), packet.size(), MSG_NOSIGNAL), static_cast<ssize_t>(packet.size()));
  }
  std::string Take(size_t count) {
    std::string out(count, '\0');
    for (size_t at = 0; at < count;) {
      pollfd p{FSocket, POLLIN, 0};
      if (poll(&p, 1, 20000) <= 0) throw std::runtime_error("no answer");
      ssize_t got = recv(FSocket, out.data() + at, count - at, 0);
      if (got <= 0) throw std::runtime_error("the server is gone");
      at += got;
    }
    return out;
  }
  // The next packet: its type, then its content.
  std::string Receive() {
    std::string head = Take(8);
    const size_t width = FWide ? 4 : 2;
    size_t length = 0;
    for (size_t i = 0; i < width; ++i) length = length << 8 | static_cast<uint8_t>(head[i]);
    return head[4] + Take(length - 8);
  }
  // The content of one answer; a marker exchange on the way is taken part in. `marked` tells of one.
  std::string ReceiveAnswer(bool* marked = nullptr) {
    std::string all;
    for (;;) {
      std::string packet = Receive();
      if (packet[0] == 12) {
        if (marked) *marked = true;
        if (packet[3] == 2) Send(Packet(12, std::string("\x01\0\x02", 3)));
        continue;
      }
      all += packet.substr(3);
      if (packet.size() < 8000) return all;
    }
  }
  std::string Packet(char type, const std::string& content) const {
    std::string size = Number(content.size() + 8, FWide ? 4 : 2);
    size.resize(4);
    return size + type + std::string(3, '\0') + content;
  }
  static std::string Number(size_t value, int width) {
    std::string out(width, '\0');
    for (int i = width; i-- > 0; value >>= 8) out[i] = static_cast<char>(value);
    return out;
  }
  void Request(const std::string& message) { Send(Packet(6, std::string("\x08\0", 2) + message)); }

  // Compares two answers, and remembers which of the server's cursors stands for the recorded one.
  void Compare(Answer recorded, Answer ours) {
    EXPECT_EQ(ours.Shape(), recorded.Shape());
    if (recorded.FCursor) FCursors[recorded.FCursor] = ours.FCursor;
  }
  // A recorded execute that names a cursor, with the server's own number.
  std::string WithOwnCursor(std::string message) const {
    size_t at = message.find("\x03\x5e");
    if (at == std::string::npos) return message;
    at += FWide ? 4 : 3;
    at += static_cast<size_t>(message[at]) + 1;
    auto known = message[at] == 1 ? FCursors.find(message[at + 1]) : FCursors.end();
    if (known != FCursors.end()) message[at + 1] = static_cast<char>(known->second);
    return message;
  }

  // Puts the keys that fit the server's into the recorded phase two.
  std::string PhaseTwo() const {
    std::string packet = FSession[8].data;
    for (auto& [name, value] : FClientKeys) {
      size_t at = packet.find(name) + name.size() + 3;  // behind its two lengths
      packet.replace(at, value.size(), value);
    }
    return packet;
  }

  std::vector<Recorded> FSession;
  std::map<std::string, std::string> FClientKeys;
  std::unique_ptr<StandInServer> FServer;
  std::map<int64_t, int64_t> FCursors;
  int FSocket = -1;
  bool FWide = false;
};

TEST_F(RecordedClient, OfANewServerGetsAnswersAsItsOwnServerGave) {
  StandInServer::Options options;
  options.level = 24;
  Start(options);
  bool rowsOfIterations = false;
  for (size_t i = 0; i < FSession.size(); ++i) {
    const Recorded& r = FSession[i];
    SCOPED_TRACE(i);
    if (r.side == 'C') {
      if (i > 2 && r.type == "marker") continue;
      Send(i == 8 ? PhaseTwo() : WithOwnCursor(r.data));
      rowsOfIterations = r.data.find(std::string("\x02\xC0\0", 3)) != std::string::npos;
      continue;
    }
    if (r.type == "accept") {
      EXPECT_EQ(Receive().size(), r.data.size() - 7);
      FWide = true;
      continue;
    }
    if (r.type == "marker") {
      bool marked = false;
      while (i < FSession.size() && FSession[i].type == "marker") ++i;
      Answer recorded(FSession[i].data.substr(10), 24), ours(ReceiveAnswer(&marked), 24);
      recorded.FRowsOfIterations = ours.FRowsOfIterations = rowsOfIterations;
      Compare(recorded, ours);
      EXPECT_TRUE(marked);
      continue;
    }
    std::string answer = ReceiveAnswer();
    if (i < 10) {  // services, the start, phase two
      EXPECT_EQ(answer[0], r.data[10]);
      EXPECT_EQ(answer.find("AUTH_SVR_RESPONSE") != std::string::npos, i == 9) << answer;
      continue;
    }
    Answer recorded(r.data.substr(10), 24), ours(answer, 24);
    recorded.FRowsOfIterations = ours.FRowsOfIterations = rowsOfIterations;
    Compare(recorded, ours);
  }
}

TEST_F(RecordedClient, OfAnOldServerGetsClobDataWithTheRows) {
  StandInServer::Options options;
  options.level = 6;
  options.users["XXXXXXX"] = "x";
  Start(options);
  FServer->Execute("create table xmltest_1 (filename varchar2(64), xmldata xmltype)", "XXXXXXX");
  for (int i = 0; i < 4; ++i)
    FServer->Execute("insert into xmltest_1 values ('file', xmltype('<a>text</a>'))", "XXXXXXX");
  Send(FSession[0].data), Send(FSession[1].data);
  Receive();
  Send(std::string("\0\x96\0\0", 4) + FSession[4].data.substr(4));
  ReceiveAnswer();
  // The first packet of the newer client, cut into its messages; no token follows a sequence number here.
  std::string start = FSession[6].data.substr(10);
  const size_t second = start.find(std::string("\x69\x03\x01\xd0\x07\x18\x02", 7)) + 6;
  const size_t third = start.rfind(std::string("\x03\x76\x01\0", 4));
  Request(start.substr(4, second - 10));
  ReceiveAnswer();
  Request(start.substr(second, third - second));
  ReceiveAnswer();
  Request(start.substr(third).erase(3, 1));
  ReceiveAnswer();
  Request(PhaseTwo().substr(10).erase(3, 1));
  ASSERT_NE(ReceiveAnswer().find("AUTH_SVR_RESPONSE"), std::string::npos);

  const auto session = Recording("11.2-thin-clob-with-data");
  for (size_t i = 1; i < session.size(); i += 2) {
    SCOPED_TRACE(i);
    Request(WithOwnCursor(session[i].data));
    Answer recorded(session[i + 1].data, 6), ours(ReceiveAnswer(), 6);
    if (i == 3) recorded.FColumns = ours.FColumns = {{1, 1}, {112, 1}};
    std::string expected = recorded.Shape(), got = ours.Shape();
    if (i == 3)
      expected = "header(2) row(clob) row(clob) row(clob) row(clob)" +
                 expected.substr(expected.rfind(" parameters"));
    EXPECT_EQ(got, expected);
    FCursors[recorded.FCursor] = ours.FCursor;
  }
}

TEST_F(RecordedClient, IsRefusedAFieldTooManyOrTooFew) {
  StandInServer::Options options;
  options.level = 24;
  Start(options);
  for (size_t i : {0, 1}) Send(FSession[i].data);
  Receive();
  FWide = true;
  for (size_t i : {4, 6}) Send(FSession[i].data), ReceiveAnswer();
  Send(PhaseTwo());
  ReceiveAnswer();
  const std::string create = FSession[10].data.substr(10);
  const size_t text = create.find("CREATE");
  const struct {
    std::string what, request;
  } cases[] = {{"a field too many", std::string(create).insert(text, 1, '\0')},
               {"a field too few", std::string(create).erase(text - 1, 1)},
               {"no token", std::string(create).erase(3, 1)},
               {"a byte left over", create + '\0'},
               {"cursor 0 closed", std::string("\x11\x69\x05\0\x01\x01\x01\0\x03\x93\x06\0", 12)}};
  for (auto& c : cases) {
    SCOPED_TRACE(c.what);
    Request(c.request);
    EXPECT_NE(ReceiveAnswer().find("ORA-03137"), std::string::npos);
  }
  Request(create);  // the session goes on
  EXPECT_EQ(Answer(ReceiveAnswer(), 24).Shape().find("parameters rowid(0) end(error 0"), 0u);
}

}  // namespace
}  // namespace tervak
