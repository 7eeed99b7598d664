#include "tervak/oracle/oci_loader.h"

#include <algorithm>

#include "tervak/oracle/oci_sql_info.h"
#include "tervak/provider/record_set.h"

namespace tervak {

constexpr int kBatchRows = 200;

const TCRLoaderClass::Record TOCILoader::Class{"TOCILoader", nullptr, MakerOf<TOCILoader, TCRLoader>};

void TOCILoader::AfterConstruction() {
  TCRLoader::AfterConstruction();
  SkipReadOnlyFields = false;
}

bool TOCILoader::SetProp(int propId, const Variant& value) {
  if (propId != prDirectPath) return TCRLoader::SetProp(propId, value);
  FDirectPath = value.ToBoolean();
  return true;
}

bool TOCILoader::GetProp(int propId, Variant& value) {
  if (propId != prDirectPath) return TCRLoader::GetProp(propId, value);
  value = FDirectPath;
  return true;
}

// REFs cannot be bound.
bool TOCILoader::CanLoad(const TCRFieldDesc& field) const { return field.SubDataType() != dtReference; }

// A column of times takes every kind of them, and has the fractions and zones that the others lack.
void TOCILoader::ChangeDataType(TCRLoaderColumn& column, TDataTypeCode type) const {
  const auto isTime = [](TDataTypeCode t) { return IsOraDate(t) || IsOraTime(t) || t == dtSQLTimeStamp; };
  if (!isTime(column.DataType) || !isTime(type)) TCRLoader::ChangeDataType(column, type);
}

static bool TakesZones(const TCRLoaderColumn& column) {
  return column.DataType == dtSQLTimeStamp &&
         (column.SubDataType == dtTimeStampTZ || column.SubDataType == dtTimeStampLTZ);
}

static bool HasSize(TDataTypeCode type) {
  switch (type) {
    case dtBlob:
    case dtMemo:
    case dtWideMemo:
    case dtOraBlob:
    case dtOraClob:
    case dtWideOraClob:
    case dtNClob:
      return false;
    default:
      return true;
  }
}

void TOCILoader::DoPrepare() {
  FDirectLoad.reset();
  if (std::ranges::any_of(Columns, TakesZones)) FZone = TSessionZone::Read(*FConnection);
  if (FDirectPath)
    FDirectLoad = std::make_unique<TDirectPathLoad>(static_cast<TOCIConnection&>(*FConnection), TableName,
                                                    Columns, FQuoteNames);
  else
    PrepareInsert();
}

void TOCILoader::PrepareInsert() {
  String columns, values;
  int number = 0;
  for (const TCRLoaderColumn& column : Columns) {
    const TSQLInfo& names = OracleSQLInfo();
    columns += (columns.empty() ? u"" : u", ") +
               (column.IsExact ? FQuoteNames ? names.Quote(column.Name) : names.QuoteIfNeed(column.Name)
                               : names.NormalizeName(column.Name, FQuoteNames, false));
    values += (values.empty() ? u":" : u", :") + IntToStr(++number);  // no column has such a name
  }
  Own<TOCICommand> insert = New<TOCICommand>();
  insert->SetConnection(FConnection);
  insert->SetProp(prAutoCommit, FAutoCommit);
  insert->SetProp(prTemporaryLobUpdate, true);
  insert->SetSQL(u"INSERT INTO " + TableName + u"(" + columns + u") VALUES (" + values + u")");
  for (size_t i = 0; i < Columns.size(); ++i) {
    const TCRLoaderColumn& column = Columns[i];
    TOraParamDesc& param = insert->Param(static_cast<int>(i));
    param.SetDataType(TakesZones(column) ? TDataTypeCode{dtTimeStampTZ} : column.DataType);
    if (column.DataType == dtFloat) param.SetSubDataType(column.SubDataType);
    param.SetParamType(pdInput);
    param.SetNational(column.National);
    param.ObjectType = column.ObjectType;
    if (HasSize(column.DataType)) param.SetSize(column.Size > 0 ? column.Size : 20);
    param.SetArraySize(kBatchRows);
  }
  insert->Prepare();
  FInsert = std::move(insert);
}

int TOCILoader::BatchRows() const { return FDirectLoad ? FDirectLoad->MaxRows() : kBatchRows; }

void TOCILoader::DoPutColumnData(int column, int row, const Variant& given) {
  if (row > FLoadedRows + BatchRows()) DoLoad();
  const bool takesZones = TakesZones(Columns[static_cast<size_t>(column)]);
  const Variant zoned = takesZones ? FZone.ApplyTo(given) : Variant();
  const Variant& value = takesZones ? zoned : given;
  if (FDirectLoad) return FDirectLoad->Put(column, row - FLoadedRows - 1, value);
  FInsert->Param(column).SetItemValue(row - FLoadedRows - 1, value);
}

void TOCILoader::DoLoad() {
  const int rows = FLastRow - FLoadedRows;
  if (rows == 0) return;
  if (FDirectLoad) {
    FDirectLoad->Send(rows, OnError);
    FLoadedRows = FLastRow;
    return;
  }
  FInsert->ExecuteBatch(rows);
  FLoadedRows = FLastRow;
  // What the next rows leave out is null, and objects that were sent are not written to again.
  for (int i = 0; i < FInsert->Params.Count(); ++i) {
    TOraParamDesc& param = FInsert->Param(i);
    for (int row = 0; row < rows; ++row) {
      if (param.GetItemObject(row))
        param.SetItemObject(row, nullptr);
      else
        param.SetItemNull(row, true);
    }
  }
}

void TOCILoader::Finish() {
  FInsert.reset();
  if (const auto load = std::exchange(FDirectLoad, nullptr)) load->Finish();
  TCRLoader::Finish();
}

}  // namespace tervak
