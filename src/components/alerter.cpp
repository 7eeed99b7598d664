#include "tervak/components/alerter.h"

#include "tervak/runtime/dataset.h"

namespace tervak {

void TDAAlerter::BeforeDestruction() noexcept {
  Quietly([&] { SetConnection(nullptr); });
  FAlerter.reset();
  TComponent::BeforeDestruction();
}

// --- Settings

void TDAAlerter::SetConnection(TCustomDAConnection* connection) {
  if (connection == FConnection) return;
  Stop();
  if (FConnection) {
    FConnection->UnRegisterClient(*this);
    RemoveFreeNotification(FConnection);
  }
  FConnection = connection;
  if (!connection) return;
  FreeNotification(connection);
  connection->RegisterClient(*this, [this](TComponent&, bool connecting) {
    if (!connecting)
      Stop();
    else if (FAutoStart)
      Start();
  });
}

void TDAAlerter::SetTransaction(TDATransaction* transaction) { Refer(FTransaction, transaction); }

void TDAAlerter::Notification(TComponent* component, TOperation operation) {
  if (operation == TOperation::Remove) {
    if (component == FConnection) SetConnection(nullptr);
    if (component == FTransaction) FTransaction = nullptr;
  }
  TComponent::Notification(component, operation);
}

void TDAAlerter::AssignTo(TPersistent& target) const {
  auto* other = dynamic_cast<TDAAlerter*>(&target);
  if (!other) return TComponent::AssignTo(target);
  other->SetConnection(FConnection);
  other->SetTransaction(FTransaction);
  other->SetEvents(Events());
  other->SetAutoCommit(FAutoCommit);
  other->SetAutoStart(FAutoStart);
}

String TDAAlerter::Events() const { return DefaultSQLInfo().NamesFromList(FEventNames, false, u";"); }

void TDAAlerter::SetEvents(const String& text) {
  if (text == Events()) return;
  Stop();
  DefaultSQLInfo().NamesToList(text, FEventNames, false);
}

void TDAAlerter::SetAutoCommit(bool value) {
  FAutoCommit = value;
  if (FAlerter) FAlerter->SetProp(prAutoCommit, value);
}

void TDAAlerter::SetAutoStart(bool value) {
  FAutoStart = value;
  if (value && FConnection && FConnection->Connected()) Start();
}

// --- The provider's alerter

TCRAlerter& TDAAlerter::InternalAlerter() {
  if (!FConnection) DatabaseError(u"Connection is not defined");
  FConnection->CreateInternalConnection();
  const TCRAlerterClass alerterClass = FConnection->InternalConnection()->GetAlerterClass();
  if (!FAlerter || alerterClass != FAlerterClass) {
    FAlerter = alerterClass.Make();
    FAlerterClass = alerterClass;
    FAlerter->SetProp(prAutoCommit, FAutoCommit);
    FAlerter->OnEvent = [this](const String& name, const String& message) {
      if (OnEvent) OnEvent(*this, name, message);
    };
    FAlerter->OnError = [this](const Exception* error) { ListeningEnded(error); };
  }
  FAlerter->SetConnection(FConnection->InternalConnection());
  return *FAlerter;
}

void TDAAlerter::Start() {
  if (FActive) return;
  if (FEventNames.Count() == 0) throw Exception(u"Events names are not defined");
  TImplicitUse use(FConnection, nullptr, false);
  TCRAlerter& alerter = InternalAlerter();
  alerter.EventNames = FEventNames;
  alerter.Start();
  FUse = std::move(use);
  FActive = true;
}

void TDAAlerter::Stop() {
  if (!std::exchange(FActive, false)) return;
  TImplicitUse use = std::move(FUse);
  FAlerter->Stop();
  use.End();
}

void TDAAlerter::SendEvent(const String& name, const String& message) {
  TImplicitUse use(FConnection, FTransaction);
  TCRAlerter& alerter = InternalAlerter();
  alerter.SetTransaction(use.ProviderTransaction());
  alerter.SendEvent(name, message);
  use.Commit(FAutoCommit);
  use.End();
}

void TDAAlerter::ListeningEnded(const Exception* error) {
  if (!std::exchange(FActive, false)) return;
  Quietly([&] { FUse.End(); });
  if (OnError && error) OnError(*this, *error);
}

}  // namespace tervak
