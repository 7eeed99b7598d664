#pragma once

#include "tervak/oracle/oci_command.h"
#include "tervak/provider/alerter.h"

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

  // A pipe's message of several items (texts, numbers, dates): each packed, then sent together. Null is no item.
  void PackMessage(const Variant& item);
  void SendPipeMessage(const String& name = {});  // no name: the pipe that is listened to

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
  struct TStored;  // the table of them
  struct TListening;

  void SignalAlert(const String& name, const String& message);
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
  // Alerts of its own that are not to come back. An alert that was signalled again before it was heard comes only
  // once, and one that was rolled back never.
  struct TSelfEvent {
    String Name, Message;
    std::optional<int> Rollbacks;  // of the connection when it was sent; none: committed
  };
  bool TakeSelfEvent(const String& name, const String& message);
  std::vector<TSelfEvent> FSelfEvents;
  Own<TOCIConnection> FListenConnection;
  String FPipeName;  // the thread's own copy of the first event name
  Own<TOCICommand> FWaitCommand;
  TListeningRef FListening;  // shared with the thread and with calls that wait for the main one
  Own<TExecThread> FThread;
};

}  // namespace tervak
