#pragma once

#include "tervak/provider/connection.h"
#include "tervak/runtime/strings.h"

namespace tervak {

// Sends events to other sessions of a database, and waits for theirs. OnEvent and OnError are called on the
// main thread; after OnError nothing is listened for any more.
class TCRAlerter : public TObject {
 public:
  virtual void SetConnection(TCRConnection* connection) { FConnection = connection; }
  virtual void SetTransaction(TCRTransaction* transaction) { FTransaction = transaction; }
  virtual bool SetProp(int propId, const Variant&) { return propId == prAutoCommit || Unknown(propId); }
  virtual bool GetProp(int propId, Variant&) { return Unknown(propId); }

  virtual void SendEvent(const String& name, const String& message) = 0;
  virtual void Start() = 0;
  virtual void Stop() = 0;
  bool GetActive() const { return FActive; }

  TStrings EventNames;  // that are listened for
  std::function<void(const String& name, const String& message)> OnEvent;
  std::function<void(const Exception* error)> OnError;

 protected:
  TCRConnection* FConnection = nullptr;
  TCRTransaction* FTransaction = nullptr;
  bool FActive = false;

 private:
  [[noreturn]] static bool Unknown(int propId) { UnknownProperty(propId); }
};

// Of a database that has no events.
class TCRDummyAlerter : public TCRAlerter {
 public:
  void SendEvent(const String&, const String&) override { Refuse(); }
  void Start() override { Refuse(); }
  void Stop() override { Refuse(); }

 private:
  [[noreturn]] static void Refuse() {
    throw Exception(u"Event notification is not supported by DBMS or provider");
  }
};

}  // namespace tervak
