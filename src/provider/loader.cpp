#include "tervak/provider/loader.h"

#include "tervak/provider/record_set.h"
#include "tervak/runtime/hex.h"

namespace tervak {

bool& TCRLoader::FindOption(int propId) {
  switch (propId) {
    case prAutoCommit:
      return FAutoCommit;
    case prQuoteNames:
      return FQuoteNames;
    case prResetValues:
      return FResetValues;
  }
  UnknownProperty(propId);
}

bool TCRLoader::SetProp(int propId, const Variant& value) {
  FindOption(propId) = value.ToBoolean();
  return true;
}

bool TCRLoader::GetProp(int propId, Variant& value) {
  value = FindOption(propId);
  return true;
}

// --- Columns

void TCRLoader::CheckTableName() {
  TableName = Trim(TableName);
  if (TableName.empty()) throw Exception(u"TableName must be defined");
}

void TCRLoader::CreateColumns() {
  CheckTableName();
  Columns.clear();
  const Own<TCRRecordSet> table = DescribeTable(*FConnection, TableName, FTransaction);
  for (const TFieldDesc* desc : table->Fields()) {
    const auto& field = static_cast<const TCRFieldDesc&>(*desc);
    if (field.HasParent() || (field.ReadOnly && SkipReadOnlyFields) || !CanLoad(field)) continue;
    Columns.push_back(ColumnOf(field));
  }
}

TCRLoaderColumn TCRLoader::ColumnOf(const TCRFieldDesc& field) {
  TCRLoaderColumn column;
  column.Name = field.Name();
  column.IsExact = true;
  column.DataType = field.DataType();
  column.SubDataType = field.SubDataType();
  column.National = field.National;
  if (column.DataType >= dtInt8 && column.DataType <= dtFMTBCD) {
    column.Precision = field.Length;
    column.Scale = field.Scale;
  } else {
    column.Size = field.Length;
  }
  column.ObjectType = Ref<TObjectType>(field.ObjectType());
  return column;
}

int TCRLoader::FindColumn(StringView name) const {
  int found = -1;
  for (size_t i = 0; i < Columns.size(); ++i) {
    if (Columns[i].Name == name) return static_cast<int>(i);
    if (found < 0 && AnsiSameText(Columns[i].Name, name)) found = static_cast<int>(i);
  }
  return found;
}

// --- Rows

void TCRLoader::Prepare() {
  CheckTableName();
  FLastRow = FLoadedRows = 0;
  DoPrepare();
  FPrepared = true;
}

void TCRLoader::PutColumnData(int column, int row, const Variant& value) {
  if (!FPrepared) throw Exception(u"The PutColumnData method must be called from the OnPutData event only");
  if (column < 0 || column >= static_cast<int>(Columns.size())) throw Exception(u"Invalid column number");
  if (row < 1 || row <= FLoadedRows || (row != FLastRow && row != FLastRow + 1))
    throw Exception(u"Invalid row number");
  const TCRLoaderColumn& target = Columns[static_cast<size_t>(column)];
  if (value.IsStr() && IsBytesType(target.DataType)) {  // as a field reads it
    const auto bytes = TryFromHex(value.ToString());
    if (!bytes) throw EConvertError(Format(u"Cannot convert data for %s column", target.Name));
    DoPutColumnData(column, row, bytes->empty() ? Variant::Null() : Variant(*bytes));
  } else {
    DoPutColumnData(column, row, value);
  }
  FLastRow = row;
}

void TCRLoader::DiscardRow() {
  if (FLastRow <= FLoadedRows) return;
  // The next row takes its place, and may leave columns out.
  for (size_t i = 0; i < Columns.size(); ++i) DoPutColumnData(static_cast<int>(i), FLastRow, Variant::Null());
  --FLastRow;
}

}  // namespace tervak
