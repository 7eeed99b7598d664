#include "tervak/oracle/oci_alerter.h"

#include <algorithm>

#include "tervak/provider/option_table.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

const TCRAlerterClass::Record TOCIAlerter::Class{"TOCIAlerter", nullptr, MakerOf<TOCIAlerter, TCRAlerter>};

// Older alerters send this to wake themselves when they stop.
constexpr StringView kTerminateMessage = u"__Zelk_Terminate_Event__";

// --- The listening thread and the main one

struct TOCIAlerter::TListening {
  std::mutex Mutex;
  std::condition_variable Changed;
  bool Terminated = false;
  std::optional<bool> Answer;        // of the main thread
  std::unique_ptr<Exception> Error;  // that ended it

  void Terminate() {
    {
      std::lock_guard lock(Mutex);
      Terminated = true;
    }
    Changed.notify_all();
  }
  bool IsTerminated() {
    std::lock_guard lock(Mutex);
    return Terminated;
  }
  void Pause(int seconds) {
    std::unique_lock lock(Mutex);
    Changed.wait_for(lock, std::chrono::seconds(seconds), [&] { return Terminated; });
  }
};

namespace {

// Runs a statement of the alerter's own. Values are given by the names of its parameters.
struct TValue {
  const char16_t* Name;
  TDataTypeCode DataType;
  Variant Value = {};  // empty: an output
};

void InitParam(TParamDesc& param, TDataTypeCode dataType, const Variant& value) {
  const bool isText = dataType == dtWideString;
  param.SetDataType(dataType);
  param.SetParamType(value.IsEmpty() ? pdOutput : pdInput);
  if (isText) param.SetSize(value.IsEmpty() ? 4000 : static_cast<int>(value.ToString().size()));
  if (!value.IsEmpty()) param.SetValue(value);
}

TCRConnection::TInternalCommand Execute(TCRConnection& connection, const String& sql,
                                        std::initializer_list<TValue> values = {}) {
  TCRConnection::TInternalCommand command = connection.GetInternalCommand();
  command->SetSQL(sql);
  for (const TValue& value : values)
    InitParam(command->Params.ParamByName(value.Name), value.DataType, value.Value);
  command->Execute();
  return command;
}

int ResultOf(TCRCommand& command, const char16_t* name) {
  return command.Params.ParamByName(name).GetValue().ToInt32();
}

}  // namespace

// --- Options

struct TOCIAlerter::TStored {
  static constexpr TOptionRow<TOptions> Rows[] = {{prAutoCommit, &TOptions::AutoCommit},
                                                  {prAlertTimeOut, &TOptions::TimeOut},
                                                  {prAlertInterval, &TOptions::Interval},
                                                  {prAlertEventType, &TOptions::EventType},
                                                  {prAlertSelfEvents, &TOptions::SelfEvents}};
};

bool TOCIAlerter::SetProp(int propId, const Variant& value) {
  return SetOption<TOptions>(TStored::Rows, FOptions, propId, value) || TCRAlerter::SetProp(propId, value);
}

bool TOCIAlerter::GetProp(int propId, Variant& value) {
  return GetOption<TOptions>(TStored::Rows, FOptions, propId, value) || TCRAlerter::GetProp(propId, value);
}

// --- Sending

void TOCIAlerter::SendEvent(const String& name, const String& message) {
  Assert(FConnection != nullptr, "Connection is not defined");
  if (FOptions.EventType != etPipe) return SignalAlert(name, message);
  PackMessage(message);
  SendPipeMessage(name);
}

void TOCIAlerter::SignalAlert(const String& name, const String& message) {
  auto& connection = static_cast<TOCIConnection&>(*FConnection);
  const bool commit = FOptions.AutoCommit && connection.GetAutoCommit();
  if (!FOptions.SelfEvents && FActive && EventNames.IndexOf(Trim(name)) >= 0)
    FSelfEvents.push_back({Trim(name), message, commit ? std::nullopt : std::optional(connection.Rollbacks)});
  Execute(connection, u"begin DBMS_ALERT.Signal(:Name, :Message); end;",
          {{u"Name", dtWideString, name}, {u"Message", dtWideString, message}});
  if (commit) connection.GetInternalTransaction().Commit();
}

bool TOCIAlerter::TakeSelfEvent(const String& name, const String& message) {
  const int rollbacks = static_cast<TOCIConnection&>(*FConnection).Rollbacks;
  std::erase_if(FSelfEvents,
                [&](const TSelfEvent& event) { return event.Rollbacks.value_or(rollbacks) != rollbacks; });
  const auto sameName = [&](const TSelfEvent& event) { return SameText(event.Name, name); };
  const auto found = std::ranges::find_if(
      FSelfEvents, [&](const TSelfEvent& event) { return sameName(event) && event.Message == message; });
  if (found == FSelfEvents.end()) return false;
  FSelfEvents.erase(std::remove_if(FSelfEvents.begin(), found + 1, sameName), found + 1);
  return true;
}

static TDataTypeCode PipeTypeOf(const Variant& item) {
  if (item.Type() == varDate || item.Type() == varSQLTimeStamp) return dtDateTime;
  if (!item.IsNumeric()) return dtWideString;
  return item.IsOrdinal() ? TDataTypeCode{dtInt64} : TDataTypeCode{dtFloat};
}

void TOCIAlerter::PackMessage(const Variant& item) {
  if (item.IsNull()) return;
  Execute(*FConnection, u"begin DBMS_PIPE.Pack_Message(:Item); end;", {{u"Item", PipeTypeOf(item), item}});
}

void TOCIAlerter::SendPipeMessage(const String& name) {
  const String pipe = name.empty() && EventNames.Count() > 0 ? EventNames[0] : name;
  const auto command = Execute(*FConnection, u"begin :Result := DBMS_PIPE.Send_Message(:Name); end;",
                               {{u"Result", dtInt32}, {u"Name", dtWideString, pipe}});
  if (ResultOf(*command, u"Result") != 0) throw Exception(u"Message send failed");
}

// --- Start and stop

void TOCIAlerter::Start() {
  if (FActive) return;
  Assert(FConnection != nullptr, "Connection is not defined");
  Assert(EventNames.Count() > 0, "Events names are not defined");
  CloseListening();
  try {
    FListenConnection = New<TOCIConnection>();
    FListenConnection->Assign(*FConnection);
    FListenConnection->OnError = nullptr;  // its errors go to OnError of the alerter
    FListenConnection->Connect();
    if (FOptions.EventType == etAlert) RegisterEvents(true);
    PrepareWait();
    const auto listening = FListening = std::make_shared<TListening>();
    FActive = true;
    FThread = std::make_unique<TExecThread>(
        [this, listening] {
          try {
            Listen(listening);
          } catch (const Exception& error) {
            listening->Error = error.Clone();
          }
        },
        [this, listening](const Exception*) { ListeningEnded(listening); });
  } catch (...) {
    FActive = false;
    CloseListening();
    throw;
  }
}

void TOCIAlerter::RegisterEvents(bool add) {
  String sql = u"begin\r";
  for (size_t i = 0; i < EventNames.Count(); ++i)
    sql += Format(u"  DBMS_ALERT.%s(%s);\r", add ? u"Register" : u"Remove", QuotedStr(Trim(EventNames[i])));
  try {
    Execute(*FListenConnection, sql + u"end;");
  } catch (const EOraError& error) {
    if (error.ErrorCode != 6550) throw;
    throw EOraError(6550, u"Please execute GRANT EXECUTE ON DBMS_ALERT TO " + FConnection->GetUsername() +
                              u" as SYS\r\r" + error.Message());
  }
}

void TOCIAlerter::PrepareWait() {
  const bool isPipe = FOptions.EventType == etPipe;
  FPipeName = EventNames[0];
  FWaitCommand = New<TOCICommand>();
  FWaitCommand->SetConnection(FListenConnection.get());
  FWaitCommand->SetProp(prAutoCommit, false);
  FWaitCommand->SetSQL(isPipe ? u"begin :Status := DBMS_PIPE.Receive_Message(:Name, :TimeOut); end;"
                              : u"begin DBMS_ALERT.WaitAny(:Name, :Message, :Status, :TimeOut); end;");
  const TParamDescs& params = FWaitCommand->Params;
  InitParam(params.ParamByName(u"Name"), dtWideString, isPipe ? Variant(FPipeName) : Variant());
  if (!isPipe) InitParam(params.ParamByName(u"Message"), dtWideString, {});
  InitParam(params.ParamByName(u"Status"), dtInt32, {});
  constexpr int kForEver = 86400000;
  InitParam(params.ParamByName(u"TimeOut"), dtInt32, FOptions.TimeOut < 0 ? kForEver : FOptions.TimeOut);
  FWaitCommand->Prepare();
}

void TOCIAlerter::Stop() {
  if (!std::exchange(FActive, false)) return;
  FListening->Terminate();
  if (FThread) FThread->Stop([&] { FListenConnection->BreakExec(); });
  FThread.reset();
  RemoveFromMainQueue(this);
  if (FOptions.EventType == etAlert) Quietly([&] { RegisterEvents(false); });
  CloseListening();
}

void TOCIAlerter::CloseListening() noexcept {
  FWaitCommand.reset();
  FListenConnection.reset();
}

void TOCIAlerter::BeforeDestruction() noexcept {
  Quietly([&] { Stop(); });
  TCRAlerter::BeforeDestruction();
}

// On the main thread, when the listener ended by itself.
void TOCIAlerter::ListeningEnded(const TListeningRef& listening) {
  if (listening != FListening || !FActive) return;
  Stop();
  if (OnError) OnError(listening->Error.get());
}

// --- Listening, on the thread

void TOCIAlerter::Listen(const TListeningRef& listening) {
  while (!listening->IsTerminated()) {
    FWaitCommand->Execute();
    const auto text = [&](const char16_t* name) {
      return FWaitCommand->Params.ParamByName(name).GetValue().ToString();
    };
    const int status = ResultOf(*FWaitCommand, u"Status");
    if (status == 0) {
      if (FOptions.EventType == etPipe)
        ReadPipe(listening);
      else
        Deliver(listening, text(u"Name"), text(u"Message"));
      continue;
    }
    if (status != 1) throw Exception(Format(u"Message receive failed. Status: %d", status));
    if (FOptions.TimeOut < 0) continue;
    if (CallMain(listening, [this](bool& again) {
          if (const auto handler = OnTimeOut) handler(again);
        }))
      continue;
    if (FOptions.Interval < 1) return;
    listening->Pause(FOptions.Interval);
  }
}

void TOCIAlerter::ReadPipe(const TListeningRef& listening) {
  while (!listening->IsTerminated()) {
    const auto next = Execute(*FListenConnection, u"begin :Result := DBMS_PIPE.Next_Item_Type; end;",
                              {{u"Result", dtInt32}});
    const int type = ResultOf(*next, u"Result");
    const TDataTypeCode dataType = type == 6    ? TDataTypeCode{dtNumber}
                                   : type == 9  ? TDataTypeCode{dtWideString}
                                   : type == 12 ? TDataTypeCode{dtDateTime}
                                                : TDataTypeCode{dtUnknown};
    if (dataType == dtUnknown) return;  // the end, or nothing that has a text
    const auto item =
        Execute(*FListenConnection, u"begin DBMS_PIPE.Unpack_Message(:Item); end;", {{u"Item", dataType}});
    Deliver(listening, FPipeName, item->Params[0].GetValue().ToString());
  }
}

void TOCIAlerter::Deliver(const TListeningRef& listening, const String& name, const String& message) {
  if (message == kTerminateMessage) return;
  CallMain(listening, [=, this](bool&) {
    if (TakeSelfEvent(name, message)) return;
    if (const auto handler = OnEvent) handler(name, message);  // which may end the alerter
  });
}

// Waits for the call, unless the alerter stops. False then, too.
bool TOCIAlerter::CallMain(const TListeningRef& listening, std::function<void(bool& answer)> call) {
  {
    std::lock_guard lock(listening->Mutex);
    listening->Answer.reset();
  }
  PostToMain(this, [listening, call = std::move(call)] {
    bool answer = false;
    const Finally answered([&] {
      {
        std::lock_guard lock(listening->Mutex);
        listening->Answer = answer;
      }
      listening->Changed.notify_all();
    });
    call(answer);
  });
  std::unique_lock lock(listening->Mutex);
  listening->Changed.wait(lock, [&] { return listening->Terminated || listening->Answer; });
  return !listening->Terminated && *listening->Answer;
}

}  // namespace tervak
