#include "tervak/components/metadata_dataset.h"

#include "tervak/components/implicit_use.h"

namespace tervak {

TDAMetaData::TDAMetaData(TComponent* owner) : TMemDataSet(owner) {
  FRestrictions.OnChange = [this] { Close(); };
}

void TDAMetaData::BeforeDestruction() noexcept {
  Quietly([&] { SetConnection(nullptr); });
  TMemDataSet::BeforeDestruction();
}

// --- Settings

void TDAMetaData::SetConnection(TCustomDAConnection* connection) {
  if (connection == FConnection) return;
  if (FConnection) {
    Close();
    FConnection->UnRegisterClient(*this);
    RemoveFreeNotification(FConnection);
  }
  FConnection = connection;
  if (!connection) return;
  FreeNotification(connection);
  connection->RegisterClient(*this, [this](TComponent&, bool connecting) { ConnectionChanged(connecting); });
}

void TDAMetaData::SetTransaction(TDATransaction* transaction) { Refer(FTransaction, transaction); }

void TDAMetaData::SetMetaDataKind(const String& value) {
  if (value == FMetaDataKind) return;
  Close();
  FMetaDataKind = value;
}

void TDAMetaData::Notification(TComponent* component, TOperation operation) {
  if (operation == TOperation::Remove) {
    if (component == FConnection) SetConnection(nullptr);
    if (component == FTransaction) FTransaction = nullptr;
  }
  TMemDataSet::Notification(component, operation);
}

void TDAMetaData::ConnectionChanged(bool connecting) {
  if (connecting) return;
  auto* const rows = dynamic_cast<TCRRecordSet*>(Data());
  if (rows && FConnection->Options.DisconnectedMode())
    rows->Disconnect();
  else
    Close();
}

const TFieldTypeMap& TDAMetaData::GetFieldTypeMap() const {
  return FConnection ? FConnection->GetFieldTypeMap() : TMemDataSet::GetFieldTypeMap();
}

// --- Open and close

void TDAMetaData::OpenCursor(bool infoOnly) {
  RunWithFailOver(FConnection, clOpen, FConnection && FConnection->CanReconnect(), false, [&] {
    const TImplicitUse use(FConnection, FTransaction);
    SetData(FConnection->GetMetaDataClass().Make()->OpenMetaData(
        FConnection->InternalConnection(), use.ProviderTransaction(), FMetaDataKind, FRestrictions));
    TMemDataSet::OpenCursor(infoOnly);
  });
}

void TDAMetaData::CloseCursor() {
  TMemDataSet::CloseCursor();
  SetData(nullptr);
}

}  // namespace tervak
