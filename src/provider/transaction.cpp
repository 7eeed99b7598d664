#include "tervak/provider/transaction.h"

#include <algorithm>

#include "tervak/provider/connection.h"

namespace tervak {

bool TCRTransaction::AddConnection(TCRConnection* connection) {
  if (std::find(FConnections.begin(), FConnections.end(), connection) != FConnections.end()) return false;
  FConnections.push_back(connection);
  return true;
}

bool TCRTransaction::RemoveConnection(TCRConnection* connection) {
  return std::erase(FConnections, connection) > 0;
}

bool TCRTransaction::SetProp(int propId, const Variant& value) {
  switch (propId) {
    case prIsolationLevel:
      FIsolationLevel = static_cast<TCRIsolationLevel>(value.ToInt32());
      return true;
    case prTransactionReadOnly:
      FReadOnly = value.ToBoolean();
      return true;
  }
  UnknownProperty(propId);
}

bool TCRTransaction::GetProp(int propId, Variant& value) {
  switch (propId) {
    case prIsolationLevel:
      value = int{FIsolationLevel};
      return true;
    case prTransactionReadOnly:
      value = FReadOnly;
      return true;
  }
  UnknownProperty(propId);
}

void TCRTransaction::AssignConnect(const TCRTransaction& source) {
  FActive = source.FActive;
  if (FActive) FNativeTransaction = false;
}

void TCRTransaction::CheckInactive() const {
  if (GetInTransaction()) throw Exception(u"Can't perform operation on active transaction");
}

void TCRTransaction::CheckActive() const {
  if (!GetInTransaction()) throw Exception(u"Can't perform operation on inactive transaction");
}

void TMTSTransaction::StartTransaction() {
  CheckInactive();
  for (const TCRConnection* connection : FConnections)
    if (!connection->GetConnected())
      throw Exception(u"One of the connections in the transaction is not active");
  throw Exception(u"Can not find xolehlp.dll");
}

void TMTSTransaction::Savepoint(const String& name) {
  for (TCRConnection* connection : FConnections) connection->GetInternalTransaction().Savepoint(name);
}

void TMTSTransaction::ReleaseSavepoint(const String& name) {
  for (TCRConnection* connection : FConnections) connection->GetInternalTransaction().ReleaseSavepoint(name);
}

void TMTSTransaction::RollbackToSavepoint(const String& name) {
  for (TCRConnection* connection : FConnections)
    connection->GetInternalTransaction().RollbackToSavepoint(name);
}

}  // namespace tervak
