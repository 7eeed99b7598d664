// Who is told what the components do at the server: an application's monitor component.
//
// A connection names its kind of monitor (TSQLMonitorClass), and of each kind at most one is told. The base
// class alone is never told: an application uses a descendant that knows which one it is (TUniSQLMonitor).
#pragma once

#include "tervak/components/da_types.h"
#include "tervak/components/trace_client.h"
#include "tervak/provider/connection_pool.h"
#include "tervak/runtime/handler.h"

namespace tervak {

struct TMonitorEvent {
  enum Kind : uint8_t {
    kConnect,
    kDisconnect,
    kPrepare,
    kUnprepare,
    kExecute,
    kStart,
    kCommit,
    kRollback,
    kCommitRetaining,
    kRollbackRetaining,
    kSavepoint,
    kReleaseSavepoint,
    kRollbackToSavepoint
  };
  Kind What;
  TComponent& Sender;
  String Text;                        // the statement, or the savepoint's name
  const TDAParams* Params = nullptr;  // of a statement
  const char16_t* Operation = u"";    // of an execution that is not plain: "Refresh"
  int32_t ID = 0;                     // the monitor's
};

enum TDATraceFlag : int {
  tfQPrepare = 0x1,
  tfQExecute = 0x2,
  tfQFetch = 0x4,  // this, tfStmt, tfBlob, tfService and tfMisc: for descendants
  tfError = 0x8,
  tfStmt = 0x10,
  tfConnect = 0x20,
  tfTransact = 0x40,
  tfBlob = 0x80,
  tfService = 0x100,
  tfMisc = 0x200,
  tfParams = 0x400,  // OnSQL gets the parameters of a statement with it
  tfObjDestroy = 0x800,
  tfPool = 0x1000
};

// Where events go, besides OnSQL.
enum TMonitorOption : int {
  moDialog = 1,       // statements to DebugDialogHook
  moSQLMonitor = 2,   // to a monitor of the operating system, which there is none of
  moTraceClient = 4,  // to a monitoring application, see TTraceClient
  moCustom = 8,       // the hook gets only statements of components whose Debug is on
  moHandled = 16      // texts name the component
};

class TCustomDASQLMonitor;

// The monitor of this moment, of one kind: it may begin and end at any time, so components keep the kind and
// never the monitor. From any thread.
class TSQLMonitorClass {
 public:
  // `getActive` gives the one that is told, or null. Before that one ends, it withdraws under its Lock().
  constexpr TSQLMonitorClass(TCustomDASQLMonitor* (*getActive)()) : FGetActive(getActive) {}
  constexpr TSQLMonitorClass() = default;  // there never is one

  bool HasMonitor() const;  // False: the other operations need not be called
  void Before(TMonitorEvent& event) const;
  void After(const TMonitorEvent& event) const;  // only when the operation succeeded
  void DBError(const Exception& error) const;
  void ObjectDestroyed(const TComponent& component) const;
  TCRConnectionParameters::TMessageProc PoolListener() const;

 private:
  TCustomDASQLMonitor& Get() const;  // under its lock
  TCustomDASQLMonitor* (*FGetActive)() = nullptr;
};

// Shows a statement to the user before it runs. `caption`: "Prepare", "Unprepare", "Execute"...
extern std::function<void(TComponent& component, const String& sql, const TDAParams* params,
                          const String& caption)>
    DebugDialogHook;
// Gives the lines that tell a monitoring application where an event comes from.
extern std::function<void(std::vector<String>& callStack)> CallStackHook;

class TCustomDASQLMonitor : public TComponent {
 public:
  using TComponent::TComponent;

  // It becomes active with the first event, unless told otherwise.
  bool Active() const { return FActive; }
  void SetActive(bool value);
  int Options() const { return FOptions; }  // TMonitorOption
  void SetOptions(int value);
  int TraceFlags = tfQPrepare | tfQExecute | tfError | tfConnect | tfTransact | tfMisc | tfParams;
  const TTraceClientOptions& TraceClientOptions() const { return FTraceClientOptions; }
  void SetTraceClientOptions(const TTraceClientOptions& value);
  // `sender` is null for an error. Comes on the thread that does the work: that of a non-blocking statement or
  // of a pool, too. One event at a time: others wait until the handler returns, so it must not wait for them.
  THandler<void(const TObject* sender, const String& text, TDATraceFlag flag)> OnSQL;

 protected:
  void BeforeDestruction() noexcept override;
  virtual String GetProductName() const { return u"DataAccess"; }
  static TCriticalSection& Lock();  // held during every event

 private:
  friend class TSQLMonitorClass;
  static TCustomDASQLMonitor& None();  // stands in for an absent one: the hook hears of statements still
  // These are called under the lock.
  void Before(TMonitorEvent& event);
  void After(const TMonitorEvent& event);
  void DBError(const Exception& error);
  void ObjectDestroyed(const TComponent& component);
  void PoolMessage(const TCRConnectionPool& pool, const String& text, bool withCount, bool withParams);
  bool IsToldOf(TDATraceFlag flag);

  std::unique_ptr<TTraceClient> UpdateTraceClient();  // the old one: it ends outside the lock
  String HandleText(const TObject& object) const;
  String TextOf(const TMonitorEvent& event) const;
  void Notify(const TObject* sender, const String& text, TDATraceFlag flag) const;
  void TraceSingle(int32_t eventType, const TObject& object, const String& text, const String& sql);

  bool FActive = false, FWanted = true;
  int FOptions = moDialog | moSQLMonitor | moTraceClient | moCustom;
  TTraceClientOptions FTraceClientOptions;
  std::unique_ptr<TTraceClient> FTraceClient;
};

// Runs an operation between the two notices. `text` is only made for somebody who reads it.
template <class Text, class Operation>
void Monitored(TSQLMonitorClass monitor, TMonitorEvent::Kind what, TComponent& sender, Text&& text,
               const TDAParams* params, const char16_t* name, Operation&& operation) {
  if (!monitor.HasMonitor()) return operation();
  const TComponent::InUse use(sender);
  TMonitorEvent event{what, sender, text(), params, name};
  monitor.Before(event);
  operation();
  monitor.After(event);
}

}  // namespace tervak
