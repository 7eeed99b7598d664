#pragma once

#include "oracle/oci_command.h"
#include "provider/alerter.h"

namespace tervak {

enum TOraEventType : int {
  etAlert,  // DBMS_ALERT: events are delivered with the commit, to everybody who listens
  etPipe    // DBMS_PIPE: each item of a message is an event, for one listener; the first name is the pipe's
};

// Events of Oracle sessions. Waiting takes a connection and a thread of its own; handlers run on the main
// thread while the listener waits for them, so somebody must call ProcessMainQueue.
class TOCIAlerter : public TCRAlerter {
 public:
  static const TCRAlerterClass::Record Class;

  bool SetProp(int propId, const Variant& value) override;
  bool GetProp(int propId, Variant& value) override;
  void SendEvent(const String& name,
                 const String& message) override;  // no name: the pipe that is listened to
  void Start() override;
  void Stop() override;  // breaks the wait off

  // Nothing came within prAlertTimeOut. Without `again` the alerter pauses for prAlertInterval, or stops when
  // there is none.
  std::function<void(bool& again)> OnTimeOut;

 protected:
  void BeforeDestruction() noexcept override;

 private:
  struct TOptions {
    int TimeOut = -1, Interval = 0;  // seconds; -1 = for ever
    int EventType = etAlert;
    bool AutoCommit = true;  // with the connection's
    bool SelfEvents = true;  // those that it sent itself are delivered
  };
  struct TListening;

  void SignalAlert(const String& name, const String& message);
  void SendPipeMessage(const String& name, const String& message);
  void RegisterEvents(bool add);
  void PrepareWait();
  using TListeningRef = std::shared_ptr<TListening>;
  void Listen(const TListeningRef& listening);
  void ReadPipe(const TListeningRef& listening);
  void Deliver(const TListeningRef& listening, const String& name, const String& message);
  bool CallMain(const TListeningRef& listening, std::function<void(bool& answer)> call);
  void ListeningEnded(const TListeningRef& listening);
  void CloseListening() noexcept;

  TOptions FOptions;
  std::optional<String> FSelfMessage;  // the last one sent, when it is not to come back
  Own<TOCIConnection> FListenConnection;
  Own<TOCICommand> FWaitCommand;
  TListeningRef FListening;  // shared with the thread and with calls that wait for the main one
  Own<TExecThread> FThread;
};

}  // namespace tervak
