#pragma once

#include "tervak/components/connection.h"
#include "tervak/provider/alerter.h"

namespace tervak {

// Hears events that other sessions of the database send, and sends some. Handlers are called on the main
// thread, by ProcessMainQueue.
//
// An alerter that listens uses its connection, and stops when that disconnects.
class TDAAlerter : public TComponent {
 public:
  explicit TDAAlerter(TComponent* owner = nullptr) : TComponent(owner) {}

  TCustomDAConnection* Connection() const { return FConnection; }
  void SetConnection(TCustomDAConnection* connection);  // stops
  TDATransaction* Transaction() const { return FTransaction; }
  void SetTransaction(TDATransaction* transaction);

  String Events() const;                           // ";" between them
  void SetEvents(const String& text);              // "," or ";" between them; other events stop it
  bool AutoCommit() const { return FAutoCommit; }  // of what is sent, with the connection's
  void SetAutoCommit(bool value);
  bool AutoStart() const { return FAutoStart; }  // when the connection connects
  void SetAutoStart(bool value);
  // The provider's alerter, for options of its own. Raises without a connection.
  TCRAlerter& InternalAlerter();

  bool Active() const { return FActive; }
  void SetActive(bool value) { value ? Start() : Stop(); }
  void Start();
  void Stop();
  void SendEvent(const String& name, const String& message);

  THandler<void(TDAAlerter&, const String& name, const String& message)> OnEvent;
  THandler<void(TDAAlerter&, const Exception& error)> OnError;  // it has stopped

 protected:
  void BeforeDestruction() noexcept override;
  void Notification(TComponent* component, TOperation operation) override;
  void AssignTo(TPersistent& target) const override;

 private:
  void ListeningEnded(const Exception* error);

  TCustomDAConnection* FConnection = nullptr;
  TDATransaction* FTransaction = nullptr;
  TStrings FEventNames;
  Own<TCRAlerter> FAlerter;
  TCRAlerterClass FAlerterClass;
  TImplicitUse FUse;  // while it is active
  bool FActive = false, FAutoCommit = true, FAutoStart = false;
};

}  // namespace tervak
