#pragma once

#include "tervak/provider/connection.h"
#include "tervak/recordstore/object_type.h"

namespace tervak {

class TCRFieldDesc;

struct TCRLoaderColumn {
  String Name;
  bool IsExact = false;  // the table's own spelling of it
  TDataTypeCode DataType = dtUnknown, SubDataType = 0;
  int Size = 0;  // characters or bytes
  int Precision = 0, Scale = 0;
  bool National = false;
  Ref<TObjectType> ObjectType = {};  // of a column of objects
};

// Loads many rows into one table. Its user gives it a connection, the table's name and its columns, then
//
//   Prepare()
//   PutColumnData(column, row, value)   columns count from 0, rows from 1, in order
//   DoLoad()                            what has not been sent yet
//   Finish()                            also after an error
//
// Values of a row that are not put are null. A provider writes DoPrepare, DoPutColumnData, DoLoad and
// Finish, and raises LoadedRows as it sends rows.
class TCRLoader : public THeldObject {
 public:
  virtual void SetConnection(TCRConnection* connection) { FConnection = connection; }
  virtual void SetTransaction(TCRTransaction* transaction) { FTransaction = transaction; }
  virtual bool SetProp(int propId, const Variant& value);
  virtual bool GetProp(int propId, Variant& value);

  void CreateColumns();                   // those of the table
  int FindColumn(StringView name) const;  // -1 when absent; the exact name comes before others in its case
  // To the type of the values that come. A provider may know better.
  virtual void ChangeDataType(TCRLoaderColumn& column, TDataTypeCode type) const {
    column = {.Name = column.Name, .IsExact = column.IsExact, .DataType = type};
  }

  void Prepare();
  void PutColumnData(int column, int row, const Variant& value);
  void DiscardRow();  // the last one, which is not complete
  virtual void DoLoad() = 0;
  virtual void Finish() { FPrepared = false; }

  String TableName;
  std::vector<TCRLoaderColumn> Columns;
  bool SkipReadOnlyFields = true;  // CreateColumns leaves out what cannot be written

 protected:
  void FreedInUse() noexcept override {
    Quietly([&] { Finish(); });
  }
  virtual bool CanLoad(const TCRFieldDesc&) const { return true; }
  virtual void DoPrepare() = 0;
  virtual void DoPutColumnData(int column, int row, const Variant& value) = 0;

  TCRConnection* FConnection = nullptr;
  TCRTransaction* FTransaction = nullptr;
  int FLastRow = 0;     // the last that was put
  int FLoadedRows = 0;  // that were sent
  bool FAutoCommit = true, FQuoteNames = false, FResetValues = true;

 private:
  static TCRLoaderColumn ColumnOf(const TCRFieldDesc& field);
  bool& FindOption(int propId);
  void CheckTableName();
  bool FPrepared = false;
};

}  // namespace tervak
