#pragma once

#include "tervak/components/connection.h"
#include "tervak/provider/metadata.h"
#include "tervak/recordstore/mem_data_set.h"

namespace tervak {

// What is in a database, as rows: tables, columns, procedures, indexes...
//
//   Made<TDAMetaData> columns;
//   columns.SetConnection(&connection);
//   columns.SetMetaDataKind(u"Columns");
//   columns.Restrictions().SetValue(u"TABLE_NAME", u"EMP");
//   columns.Open();
//
// Without a kind it lists the kinds; the kind "Restrictions" lists what each can be restricted by. All rows
// are fetched at open, and a change of kind or restrictions closes.
class TDAMetaData : public TMemDataSet {
 public:
  explicit TDAMetaData(TComponent* owner = nullptr);

  TCustomDAConnection* Connection() const { return FConnection; }
  void SetConnection(TCustomDAConnection* connection);
  TDATransaction* Transaction() const { return FTransaction; }
  void SetTransaction(TDATransaction* transaction);
  const String& MetaDataKind() const { return FMetaDataKind; }
  void SetMetaDataKind(const String& value);
  TStrings& Restrictions() { return FRestrictions; }  // name=value lines

  const TFieldTypeMap& GetFieldTypeMap() const override;

 protected:
  void BeforeDestruction() noexcept override;
  void Notification(TComponent* component, TOperation operation) override;
  void OpenCursor(bool infoOnly) override;
  void CloseCursor() override;
  bool GetCanModify() override { return false; }

 private:
  void ConnectionChanged(bool connecting);

  TCustomDAConnection* FConnection = nullptr;
  TDATransaction* FTransaction = nullptr;
  String FMetaDataKind;
  TStrings FRestrictions;
};

}  // namespace tervak
