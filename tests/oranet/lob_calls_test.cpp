// LOBs through the table. Amounts and offsets are the point: they count characters of the LOB or bytes of the
// buffer, and confusing them cuts or doubles text that has other than one byte a character.
#include "oci_client.h"
#include "server/server.h"

namespace tervak {

class LobCalls : public testing::Test {
 protected:
  static void SetUpTestSuite() { Server = new StandInServer; }
  static void TearDownTestSuite() { delete std::exchange(Server, nullptr); }
  void SetUp() override {
    Client.Logon(Server->Address());
    Lob = Client.Alloc(OCI_DTYPE_LOB);
    for (int i = 0; i < 9000; ++i) Text += i % 3 ? "aé€" : "😀";
  }
  void TearDown() override { Client.Api.OCIDescriptorFree(Lob, OCI_DTYPE_LOB); }

  void CreateTemporary(uint8_t type) {
    Client.Check(
        Client.Api.OCILobCreateTemporary(Client.SvcCtx, Client.Error, Lob, 0, SQLCS_IMPLICIT, type, 1, 10));
  }
  uint32_t Length() {
    uint32_t length = 0;
    Client.Check(Client.Api.OCILobGetLength(Client.SvcCtx, Client.Error, Lob, &length));
    return length;
  }
  uint32_t Write(AnsiView data, uint32_t offset, uint16_t charset) {
    uint64_t bytes = data.size(), chars = 0;
    Client.Check(Client.Api.OCILobWrite2(Client.SvcCtx, Client.Error, Lob, &bytes, &chars, offset,
                                         data.data(), data.size(), OCI_ONE_PIECE, nullptr, nullptr, charset,
                                         SQLCS_IMPLICIT));
    return static_cast<uint32_t>(chars);
  }
  AnsiString ReadAll(uint32_t bufferSize, uint16_t charset) {
    AnsiString all;
    std::vector<char> buffer(bufferSize);
    for (int32_t status = OCI_NEED_DATA; status == OCI_NEED_DATA;) {
      uint64_t bytes = OCI_LOB_TO_END, chars = 0;
      status = Client.Check(Client.Api.OCILobRead2(Client.SvcCtx, Client.Error, Lob, &bytes, &chars, 1,
                                                   buffer.data(), bufferSize, OCI_NEXT_PIECE, nullptr,
                                                   nullptr, charset, SQLCS_IMPLICIT));
      all.append(buffer.data(), bytes);
    }
    return all;
  }

  static inline StandInServer* Server = nullptr;
  TOciClient Client;
  OCIHandle Lob = nullptr;
  AnsiString Text;  // characters of one to four bytes
};

static AnsiString Wide(AnsiView utf8) {
  const String wide = FromUtf8(utf8);
  return {reinterpret_cast<const char*>(wide.data()), wide.size() * 2};
}

TEST_F(LobCalls, TextKeepsItsCharactersInEveryPieceSize) {
  CreateTemporary(OCI_TEMP_CLOB);
  uint32_t offset = 1;
  for (size_t at = 0; at < Text.size();) {
    const size_t size = AnsiCut(AnsiView(Text).substr(at), 10'001);
    offset += Write(AnsiView(Text).substr(at, size), offset, csUtf8);
    at += size;
  }
  const uint32_t units = static_cast<uint32_t>(FromUtf8(Text).size());
  EXPECT_EQ(offset, units + 1);
  EXPECT_EQ(Length(), units);
  for (uint32_t size : {7u, 1001u, 65506u}) {
    if (size == 7) Client.Check(Client.Api.OCILobTrim(Client.SvcCtx, Client.Error, Lob, 60));
    const AnsiString expected = size == 7 ? ToUtf8(FromUtf8(Text).substr(0, 60)) : Text;
    EXPECT_TRUE(ReadAll(size, csUtf8) == expected) << size;
    EXPECT_TRUE(ReadAll(size + 1, csUtf16) == Wide(expected)) << size;
    if (size == 7) {
      EXPECT_EQ(Write(Wide(Text), 1, csUtf16), units);
    }
  }
  uint64_t bytes = 0, amount = 3;
  char16_t part[10];
  Client.Check(Client.Api.OCILobRead2(Client.SvcCtx, Client.Error, Lob, &bytes, &amount, 4, part, sizeof part,
                                      OCI_ONE_PIECE, nullptr, nullptr, csUtf16, 1));
  EXPECT_EQ(String(part, amount), FromUtf8(Text).substr(3, 3));

  int32_t temporary = 0;
  Client.Api.OCILobIsTemporary(Client.Env, Client.Error, Lob, &temporary);
  EXPECT_EQ(temporary, 1);
  Client.Check(Client.Api.OCILobFreeTemporary(Client.SvcCtx, Client.Error, Lob));
  EXPECT_THROW(Length(), TOciError);
  EXPECT_THROW(Client.Check(Client.Api.OCILobFreeTemporary(Client.SvcCtx, Client.Error, Lob)), TOciError);
  Client.Commit();  // carries the release
}

TEST_F(LobCalls, ColumnsGiveLocatorsThatCanBeWritten) {
  TOciStatement(Client, "create table lobs (id number, b blob, c clob, n clob)").Execute();
  TOciStatement(Client, "insert into lobs values (1, empty_blob(), 'short é', null)").Execute();
  TOciStatement query(Client, "select b, c, n from lobs for update");
  query.Query();
  OCIHandle cells[] = {Lob, Client.Alloc(OCI_DTYPE_LOB), Client.Alloc(OCI_DTYPE_LOB)};
  int16_t nulls[3] = {};
  for (uint32_t i = 0; i < 3; ++i) {
    OCIHandle define = query.Define(i + 1, &cells[i], sizeof(OCIHandle), i ? otClob : otBlob, &nulls[i]);
    Client.Set(define, OCI_ATTR_LOBPREFETCH_LENGTH, 1);
  }
  query.Fetch(1);
  EXPECT_EQ(nulls[2], -1);
  EXPECT_EQ(Length(), 0u);
  EXPECT_EQ(ReadAll(100, 0), "");
  EXPECT_EQ(Write(Text, 1, 0), Text.size());
  EXPECT_EQ(Length(), Text.size());
  EXPECT_TRUE(ReadAll(65506, 0) == Text);
  std::swap(Lob, cells[1]);
  EXPECT_EQ(ReadAll(100, csUtf8), "short é");
  std::swap(Lob, cells[1]);
  for (OCIHandle cell : {cells[1], cells[2]}) Client.Api.OCIDescriptorFree(cell, OCI_DTYPE_LOB);

  // As memo and blob columns: through callbacks, in one fetch.
  struct TMemo {
    AnsiString Text;
    char Buffer[1000];
    uint32_t Length = 0;
    int16_t Null = 0;
    static int32_t Out(void* context, OCIHandle, uint32_t, void** buffer, uint32_t** length, uint8_t*,
                       void** indicator, uint16_t**) {
      auto& self = *static_cast<TMemo*>(context);
      self.Text.append(self.Buffer, self.Length);
      self.Length = sizeof self.Buffer;
      *buffer = self.Buffer, *length = &self.Length, *indicator = &self.Null;
      return OCI_CONTINUE;
    }
  } blob, clob;
  TOciStatement memo(Client, "select b, c from lobs");
  memo.Query();
  Client.Api.OCIDefineDynamic(memo.Define(1, nullptr, OCI_DYNAMIC_SIZE, otLongRaw), Client.Error, &blob,
                              TMemo::Out);
  Client.Api.OCIDefineDynamic(memo.Define(2, nullptr, OCI_DYNAMIC_SIZE, otLong), Client.Error, &clob,
                              TMemo::Out);
  memo.Fetch(1);
  EXPECT_TRUE(blob.Text + AnsiString(blob.Buffer, blob.Length) == Text);
  EXPECT_EQ(clob.Text + AnsiString(clob.Buffer, clob.Length), "short é");
}

}  // namespace tervak
