#include "tervak/components/encryption.h"

#include <algorithm>

#include "tervak/components/dataset.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

TDAEncryption& TDAEncryption::operator=(const TDAEncryption& other) {
  SetEncryptor(other.FEncryptor);
  SetFields(other.FFields);
  return *this;
}

void TDAEncryption::SetEncryptor(TCREncryptor* encryptor) {
  if (encryptor == FEncryptor) return;
  if (FEncryptor) FDataSet.RemoveFreeNotification(FEncryptor);
  FDataSet.ConnectChange(true);
  FEncryptor = encryptor;
  if (encryptor) FDataSet.FreeNotification(encryptor);
  if (FDataSet.RecordSet()) FDataSet.RecordSet()->SetEncryptor(encryptor);
}

void TDAEncryption::SetFields(const String& names) {
  if (names == FFields) return;
  FDataSet.CheckInactive();
  FFields = names;
  if (FDataSet.RecordSet()) FDataSet.RecordSet()->SetProp(prEncryptedFields, names);
}

void TDAEncryption::PushAll() {
  FDataSet.RecordSet()->SetEncryptor(FEncryptor);
  FDataSet.RecordSet()->SetProp(prEncryptedFields, FFields);
}

void TDAEncryption::EncryptData(bool commit) {
  FDataSet.CheckActive();
  if (FDataSet.State() != dsBrowse)
    DatabaseError(Format(u"DataSet must be in the %s state", u"dsBrowse"), &FDataSet);
  if (FDataSet.UpdatesPending()) DatabaseError(u"DataSet must not have pending updates", &FDataSet);
  if (!FEncryptor) DatabaseError(u"Encryptor is not defined", &FDataSet);
  if (FFields.empty()) DatabaseError(u"Fields for encryption are not defined", &FDataSet);
  // A misspelt name, or one of another table, would leave its column in the clear.
  TCRRecordSet& data = *FDataSet.RecordSet();
  const TFieldDescArray written = data.GetDataFieldDescs();
  TStringList names;
  FDataSet.GetSQLInfo().NamesToList(FFields, names, true);
  for (size_t i = 0; i < names.Count(); ++i)
    if (const TFieldDesc* const field = data.FieldByName(names[i]);
        std::find(written.begin(), written.end(), field) == written.end())
      DatabaseError(Format(u"Field '%s' cannot be modified", field->Name()), &FDataSet);

  const TBookmark place = FDataSet.GetBookmark();
  FDataSet.DisableControls();
  const Finally restore([&] {
    Quietly([&] {
      if (!place.empty()) FDataSet.GotoBookmark(place);
    });
    FDataSet.EnableControls();
  });
  const ScopedValue encrypting(FEncrypting, true);
  TDATransaction* const transaction = FDataSet.GetUsedUpdateTransaction();
  if (!transaction) DatabaseError(u"Transaction not assigned", &FDataSet);
  const bool started = !transaction->Active();
  const bool severalTransactions = FDataSet.UsedConnection()->IsMultipleTransactionsSupported();
  const bool cached = FDataSet.CachedUpdates();
  if (started) transaction->StartTransaction();
  try {
    for (FDataSet.First(); !FDataSet.Eof(); FDataSet.Next()) {
      FDataSet.Edit();
      FDataSet.Post();  // the generator takes the encrypted fields for changed
    }
    if (cached) FDataSet.ApplyUpdates();
    if (started || commit) severalTransactions ? transaction->CommitRetaining() : transaction->Commit();
    if (cached) FDataSet.CommitUpdates();
  } catch (...) {
    Quietly([&] { FDataSet.Cancel(); });
    Quietly([&] {
      severalTransactions && !started ? transaction->RollbackRetaining() : transaction->Rollback();
    });
    if (cached) Quietly([&] { FDataSet.CancelUpdates(); });
    throw;
  }
}

void TCustomDAConnection::EncryptTable(const String& tableName, TCREncryptor& encryptor,
                                       const String& fields) {
  const Own<TCustomDADataSet> table = CreateDataSet();
  table->Encryption.SetEncryptor(&encryptor);
  table->Encryption.SetFields(fields);
  const TImplicitUse use = table->BeginUse();
  table->SetSQL(table->Service()->SQLGenerator().GenerateTableSQL(tableName, {}));
  table->Open();
  table->Encryption.EncryptData(true);
}

}  // namespace tervak
