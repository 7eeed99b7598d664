#pragma once

#include <functional>
#include <vector>

#include "tervak/provider/errors.h"
#include "tervak/runtime/threads.h"

namespace tervak {

class TCRConnection;

// Connections that start, commit and roll back together. Every connection has one of its provider's class as
// its internal transaction; transaction components make further ones through TCRConnection's factory.
//
// A provider overrides StartTransaction, Commit and Rollback, which keep FActive, and what it has of the
// savepoint and retaining operations; the base refuses those.
class TCRTransaction : public TObject {
 public:
  // Members are not owned. True when the list changed.
  virtual bool AddConnection(TCRConnection* connection);
  virtual bool RemoveConnection(TCRConnection* connection);

  virtual bool SetProp(int propId, const Variant& value);
  virtual bool GetProp(int propId, Variant& value);

  virtual void StartTransaction() = 0;
  // Makes sure that what follows waits for Commit or Rollback, in a transaction or without one.
  virtual void BeginWork() {
    if (!GetInTransaction()) StartTransaction();
  }
  virtual void Commit() = 0;
  virtual void Rollback() = 0;
  virtual void CommitRetaining() { RaiseNotSupported(); }
  virtual void RollbackRetaining() { RaiseNotSupported(); }
  virtual void Savepoint(const String&) { RaiseNotSupported(); }
  virtual void ReleaseSavepoint(const String&) { RaiseNotSupported(); }
  virtual void RollbackToSavepoint(const String&) { RaiseNotSupported(); }

  virtual bool GetInTransaction() const { return FActive; }
  // May ask the server whether a statement opened a transaction there.
  virtual bool DetectInTransaction(bool /*canActivate*/) { return GetInTransaction(); }
  // Takes over the state of the transaction that `source`'s server session is in.
  virtual void AssignConnect(const TCRTransaction& source);
  virtual void ResetActive() { FActive = false; }  // the connection is gone; tells the server nothing

  void CheckInactive() const;
  void CheckActive() const;

  // Held while a batch runs inside this transaction, so that nothing else ends it meanwhile. Recursive.
  void Lock() { FLock.lock(); }
  void Unlock() { FLock.unlock(); }

  TComponent* Component = nullptr;

 protected:
  TCriticalSection FLock;
  bool FActive = false;
  std::vector<TCRConnection*> FConnections;
  TCRIsolationLevel FIsolationLevel = ilReadCommitted;
  bool FReadOnly = false;
  bool FNativeTransaction = true;  // false: the active state came from another transaction
};

// Several connections under the platform's transaction coordinator. There is none here: StartTransaction
// checks its connections and then says so.
class TMTSTransaction : public TCRTransaction {
 public:
  void StartTransaction() override;
  void Commit() override { CheckActive(); }
  void Rollback() override { CheckActive(); }
  void Savepoint(const String& name) override;
  void ReleaseSavepoint(const String& name) override;
  void RollbackToSavepoint(const String& name) override;
};

}  // namespace tervak
