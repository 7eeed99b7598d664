#include "tervak/components/trace_client.h"

#include <unistd.h>

#include <atomic>
#include <filesystem>

#include "tervak/runtime/scoped_value.h"
#include "tervak/runtime/text.h"
#include "tervak/runtime/threads.h"

namespace tervak {

// --- Messages

TEventMessage::TEventMessage(int32_t eventType, String description, int32_t messageType)
    : MessageType(messageType),
      ProcessID(getpid()),
      EventType(eventType),
      Description(std::move(description)) {}

TStartupMessage::TStartupMessage(String description) : TEventMessage(teStartup, std::move(description), 2) {
  std::error_code error;
  ExeName = std::filesystem::read_symlink("/proc/self/exe", error).u16string();
}

void TEventMessage::Fields(TMessageFields& fields) {
  fields.Integer(ProcessID);
  fields.Integer(EventType);
  fields.Text(Description);
}

void TStartupMessage::Fields(TMessageFields& fields) {
  TEventMessage::Fields(fields);
  fields.Text(ExeName);
}

static void ParamFields(TMessageFields& fields, TMsgSQLParams& params) {
  fields.List(params, [&](TMsgSQLParam& param) {
    for (String* text : {&param.Name, &param.DataType, &param.ParamType, &param.Value}) fields.Text(*text);
  });
}

void TEventStartMessage::Fields(TMessageFields& fields) {
  TEventMessage::Fields(fields);
  fields.Integer(EventID);
  fields.Integer(TickCount);
  for (TTracedObject* object : {&Object, &Parent}) {
    fields.Integer(object->ID);
    fields.Text(object->Name);
    fields.Integer(object->Type);
    fields.Text(object->ClassName);
  }
  fields.Text(SQL);
  ParamFields(fields, Params);
  fields.List(CallStack, [&](String& line) { fields.Text(line); });
}

void TEventEndMessage::Fields(TMessageFields& fields) {
  TEventMessage::Fields(fields);
  fields.Integer(EventID);
  fields.Integer(TickCount);
  fields.Integer(Failed);
  fields.Text(ErrorText);
  ParamFields(fields, Params);
  fields.Integer(RowsAffected);
}

// --- The connection

namespace {

class TPacket : public TMessageFields {
 public:
  explicit TPacket(int32_t messageType) { Integer(messageType); }
  void Integer(int32_t& value) override {
    for (int shift = 24; shift >= 0; shift -= 8) Data.push_back(static_cast<uint8_t>(value >> shift));
  }
  void Text(String& value) override {
    const AnsiString text = ToUtf8(value);
    auto length = static_cast<int32_t>(text.size());
    Integer(length);
    Data.insert(Data.end(), text.begin(), text.end());
  }
  Bytes Data;
};

}  // namespace

TSocketMessagePacker::TSocketMessagePacker(const TTraceClientOptions& options)
    : FOptions(options),
      FTransport(options.Host.empty() ? u"localhost" : options.Host, options.Port ? options.Port : 1000,
                 TIPVersion::ivIPv4) {
  const int seconds = std::max((FOptions.SendTimeout + 999) / 1000, 1);  // 0 would be for ever
  FTransport.SetConnectTimeout(seconds);
  FTransport.SetSendTimeout(seconds);
}

void TSocketMessagePacker::Abort() {
  FAborted = true;
  FTransport.Abort();
}

bool TSocketMessagePacker::Open() {
  if (FAborted) return false;
  if (FLastFailure && GetTickCount() - *FLastFailure < static_cast<uint32_t>(FOptions.ReconnectTimeout))
    return false;
  if (FTransport.TryConnect()) {
    FLastFailure.reset();
    return true;
  }
  FTransport.Close();
  FLastFailure = GetTickCount();
  return false;
}

void TSocketMessagePacker::Send(const Bytes& packet) {
  if (FTransport.Write(packet.data(), 0, packet.size()) < packet.size()) FTransport.Close();
}

bool TSocketMessagePacker::CheckConnection() {
  if (!FTransport.GetConnected()) return false;
  Send(TPacket(6).Data);
  return FTransport.GetConnected();
}

void TSocketMessagePacker::WriteMessage(TEventMessage& message) {
  TPacket packet(message.MessageType);
  message.Fields(packet);
  Send(packet.Data);
}

// --- The queue

static std::atomic<int32_t> LastEventID = 0;  // one numbering for the process

TTraceClient::TTraceClient(const TTraceClientOptions& options, const String& productName)
    : FProductName(productName),
      FStartup(std::make_shared<TStartupMessage>(Format(u"%s monitoring is started", productName))),
      FPacker(options) {
  FQueue.push_back(FStartup);
  FThread = std::thread([this] { Run(); });
}

TTraceClient::~TTraceClient() {
  Quietly([&] {
    Enqueue(std::make_shared<TEventMessage>(teFinish, Format(u"%s monitoring is finished", FProductName)));
  });
  {
    std::unique_lock lock(FMutex);
    FDeadline = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    FWake.notify_one();
    if (!FEnd.wait_until(lock, *FDeadline, [&] { return FEnded; })) FPacker.Abort();
  }
  FThread.join();
}

int32_t TTraceClient::EventStart(std::shared_ptr<TEventStartMessage> message) {
  const int32_t eventID = ++LastEventID;
  message->EventID = eventID;
  message->TickCount = static_cast<int32_t>(GetTickCount());
  Enqueue(std::move(message));
  return eventID;
}

void TTraceClient::EventEnd(std::shared_ptr<TEventEndMessage> message) {
  if (message->EventID == 0) message->EventID = LastEventID;
  message->TickCount = static_cast<int32_t>(GetTickCount());
  Enqueue(std::move(message));
}

void TTraceClient::Enqueue(std::shared_ptr<TEventMessage> message) {
  {
    std::lock_guard lock(FMutex);
    if (FQueue.size() >= kMaxWaiting) return;
    FQueue.push_back(std::move(message));
  }
  FWake.notify_one();
}

void TTraceClient::Run() {
  std::unique_lock lock(FMutex);
  const Finally end([&] {
    FEnded = true;
    FEnd.notify_one();
  });
  while (true) {
    FWake.wait(lock, [&] { return FDeadline || !FQueue.empty(); });
    if (FQueue.empty() || (FDeadline && std::chrono::steady_clock::now() > *FDeadline)) return;
    const std::shared_ptr<TEventMessage> message = std::move(FQueue.front());
    FQueue.pop_front();
    lock.unlock();
    Quietly([&] { Send(*message); });
    lock.lock();
  }
}

void TTraceClient::Send(TEventMessage& message) {
  const bool wasConnected = FPacker.CheckConnection();
  const bool isFinish = message.EventType == teFinish;
  if (!wasConnected) {
    if (isFinish || !FPacker.Open()) return;
    if (message.EventType != teStartup) FPacker.WriteMessage(*FStartup);
  }
  FPacker.WriteMessage(message);
  if (isFinish) FPacker.Close();
}

}  // namespace tervak
