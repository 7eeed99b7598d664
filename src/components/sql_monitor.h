// Who is told what the components do at the server. An application's monitor derives from TCustomDASQLMonitor
// and a connection names it; the class itself is no monitor and hears nothing.
#pragma once

#include "components/da_types.h"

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
};

class TCustomDASQLMonitor {
 public:
  virtual ~TCustomDASQLMonitor() = default;
  virtual bool HasMonitor() const { return false; }  // False: the other operations are not called
  virtual void Before(const TMonitorEvent&) {}
  virtual void After(const TMonitorEvent&) {}  // only when the operation succeeded
  virtual void DBError(const Exception&) {}

  static TCustomDASQLMonitor& None();
};

// Runs an operation between the two notices. `text` is only made for somebody who reads it.
template <class Text, class Operation>
void Monitored(TCustomDASQLMonitor& monitor, TMonitorEvent::Kind what, TComponent& sender, Text&& text,
               const TDAParams* params, const char16_t* name, Operation&& operation) {
  if (!monitor.HasMonitor()) return operation();
  const TMonitorEvent event{what, sender, text(), params, name};
  monitor.Before(event);
  operation();
  monitor.After(event);
}

}  // namespace tervak
