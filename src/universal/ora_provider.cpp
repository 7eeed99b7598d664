#include "tervak/universal/ora_provider.h"

#include <algorithm>

#include "tervak/components/dataset.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_loader.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/oci_transaction.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oranet/ora_parser.h"
#include "tervak/runtime/timestamp_offset.h"
#include "tervak/universal/connection.h"
#include "tervak/universal/ora_connection_string.h"
#include "tervak/universal/ora_data_set_service.h"
#include "tervak/universal/ora_options.h"
#include "tervak/universal/ora_pool.h"
#include "tervak/universal/ora_script_processor.h"
#include "tervak/universal/ora_server_enumerator.h"
#include "tervak/universal/ora_sql_formatter.h"
#include "tervak/universal/params.h"

namespace tervak {

// --- Classes

TCRConnectionClass TOracleUniProvider::GetConnectionClass() const { return &TOCIConnection::Class; }

TCRConnectionPoolManager* TOracleUniProvider::GetConnectionPoolManager() const {
  return &TOraConnectionPoolManager::Get();
}

std::shared_ptr<TCRConnectionParameters> TOracleUniProvider::CreateConnectionParameters() const {
  return New<TOraConnectionParameters>();
}

Own<TCRServerEnumerator> TOracleUniProvider::CreateServerEnumerator() const {
  return New<TOraServerEnumerator>();
}

TConnectionStringBuilderClass TOracleUniProvider::GetConnectionStringClass() const {
  return &TOraConnectionStringBuilder::Class;
}

TSQLParserClass TOracleUniProvider::GetParserClass() const { return &TOraParser::Class; }

TDataSetServiceClass TOracleUniProvider::GetDataSetServiceClass() const { return &TOraDataSetService::Class; }

TDAScriptProcessorClass TOracleUniProvider::GetScriptProcessorClass() const {
  return &TOraScriptProcessor::Class;
}

const TFieldTypeMap& TOracleUniProvider::GetFieldTypeMap() const {
  static const auto& map = *new TOraFieldTypeMap;
  return map;
}

std::unique_ptr<TUniSqlFormatter> TOracleUniProvider::CreateSqlFormatter() const {
  return std::make_unique<TOraSqlFormatter>();
}

namespace {

struct TTimeColumn {
  TOCIRecordSet* Data = nullptr;  // null: there is no such column in a record now
  const TFieldDesc* Desc = nullptr;
  uint8_t* Record = nullptr;
};

TTimeColumn TimeColumnOf(const TField& field) {
  auto* const dataSet = field.FieldNo() > 0 ? dynamic_cast<TCustomDADataSet*>(field.DataSet()) : nullptr;
  if (!dataSet) return {};
  const TFieldDesc* const desc = dataSet->GetFieldDescByNo(field.FieldNo());
  uint8_t* const record = dataSet->GetActiveRecBuf();
  if (!desc || !record) return {};
  return {dynamic_cast<TOCIRecordSet*>(dataSet->RecordSet()), desc, record};
}

// Takes every digit, and gives it to other fields, though it shows milliseconds. Where it shows no offset it takes
// one for a column WITH TIME ZONE, and its values have it, so that copies are the same instant.
template <class TShown>
class TOraTimeField : public TShown {
 public:
  Variant Value() override {
    const Variant shown = TShown::Value();
    const TTimeColumn column = TimeColumnOf(*this);
    if (shown.IsNull() || !column.Data) return shown;
    const std::optional<int> offset = column.Data->GetUtcOffset(column.Desc, column.Record);
    return offset ? Variant(WithOffset(shown.ToSQLTimeStamp(), *offset)) : shown;
  }

  void Assign(const TPersistent& source) override {
    TShown::Assign(source);
    auto* const field = dynamic_cast<const TField*>(&source);
    if (!field || (field->DataType() != ftTimeStamp && field->DataType() != ftTimeStampTZ)) return;
    if (const TTimeColumn from = TimeColumnOf(*field); from.Data && !this->IsNull())
      PutDetails({}, from.Data->GetNanosecondsBelowMs(from.Desc, from.Record));
  }

 protected:
  void SetVarValue(const Variant& value) override {
    const String text = value.IsStr() ? value.ToString() : String();
    StringView local = text;
    std::optional<int> offset = TakeUtcOffset(local);
    if (value.Type() == varSQLTimeStampOffset) offset = value.ToSQLTimeStampOffset().Offset();
    TShown::SetVarValue(value.IsStr() && this->DataType() == ftTimeStamp ? Variant(String(local)) : value);
    const uint32_t finer = ParseTimeFractions(local, FormatSettings, 9) % 1000000;
    if (offset || finer) PutDetails(offset, finer);
  }

 private:
  void PutDetails(std::optional<int> offset, uint32_t nanosecondsBelowMs) {
    if (const TTimeColumn column = TimeColumnOf(*this); column.Data)
      column.Data->PutTimeDetails(column.Desc, column.Record, offset, nanosecondsBelowMs);
  }
};

}  // namespace

TFieldClass TOracleUniProvider::GetFieldClass(TFieldType type, TDataTypeCode dataType) const {
  static constexpr ClassRecord<TField> timeStampField{"TSQLTimeStampField", nullptr,
                                                      MakerOf<TOraTimeField<TSQLTimeStampField>, TField>};
  static constexpr ClassRecord<TField> timeStampOffsetField{
      "TSQLTimeStampOffsetField", nullptr, MakerOf<TOraTimeField<TSQLTimeStampOffsetField>, TField>};
  if (type == ftTimeStamp) return &timeStampField;
  if (type == ftTimeStampTZ) return &timeStampOffsetField;
  if (type != ftOraClob) return {};
  return DefaultFieldClass(dataType == dtWideOraClob ? ftWideMemo : ftMemo);
}

// --- Value objects of parameters

Ref<TSharedObject> TOracleUniProvider::CreateParamObject(const TDAParam& param, bool isUnicode) const {
  switch (param.DataType()) {
    case ftCursor:
      return NewShared<TOraCursor>();
    case ftOraBlob:
      return NewShared<TOraLob>(nullptr, ltBlob, false);
    case ftOraClob:
      return NewShared<TOraLob>(nullptr, param.National ? ltNClob : ltClob, isUnicode);
    default:
      return TUniProvider::CreateParamObject(param, isUnicode);
  }
}

bool TOracleUniProvider::IsParamObject(const TDAParam& param, const TSharedObject& object) const {
  switch (param.DataType()) {
    case ftCursor:
      return IsExactly<TOraCursor>(object);
    case ftOraBlob:
    case ftOraClob:
      return IsExactly<TOraLob>(object);
    default:
      return TUniProvider::IsParamObject(param, object);
  }
}

bool TOracleUniProvider::NeedBlobUnicode(TDAParam& param) const {
  if (param.DataType() != ftOraClob) return TUniProvider::NeedBlobUnicode(param);
  const TUniConnection* connection = static_cast<TUniParam&>(param).GetConnection();
  const auto* session =
      connection ? dynamic_cast<const TOCIConnection*>(connection->InternalConnection()) : nullptr;
  return session && session->SvcCtx() && session->SvcCtx()->UnicodeEnv();
}

// --- Options

void TOracleUniProvider::SetObjectProps(TObject& object, const TStrings& options) const {
  if (IsExactly<TOCIConnection>(object)) {
    auto& connection = static_cast<TOCIConnection&>(object);
    connection.SetProp(prEnableSQLTimeStamp, true);
    connection.SetProp(prIntervalAsString, true);
  } else if (IsExactly<TOCICommand>(object)) {
    static_cast<TOCICommand&>(object).SetProp(prCheckParamHasDefault, false);
  }
  TUniProvider::SetObjectProps(object, options);
  if (IsExactly<TOCIConnection>(object)) UseNamedChannels(static_cast<TOCIConnection&>(object));
}

static std::vector<TClassTest> ClassesOf(int receivers) {
  static constexpr std::pair<TOraReceiver, TClassTest> classes[] = {
      {orConnection, IsExactly<TOCIConnection>},
      {orPool, IsExactly<TOraConnectionParameters>},
      {orServerList, IsExactly<TOraServerEnumerator>},
      {orDialog, IsExactly<TOraConnectDialogService>},
      {orCommand, IsExactly<TOCICommand>},
      {orRecordSet, IsExactly<TOCIRecordSet>},
      {orService, IsExactly<TOraDataSetService>},
      {orTransaction, IsExactly<TOCITransaction>},
      {orLoader, IsExactly<TOCILoader>}};
  std::vector<TClassTest> result;
  for (const auto& [receiver, test] : classes)
    if (receivers & receiver) result.push_back(test);
  return result;
}

void TOracleUniProvider::CreateOptions(TOptionsKind kind, TOptionsList& options) {
  const auto add = [&]<class T>(std::type_identity<T>, const TOraOption& row, auto&&... rest) {
    auto option = std::make_unique<T>(String(row.Name), row.PropId, ClassesOf(row.Receivers), rest...);
    option->RepeatsProperty = row.RepeatsProperty;
    options.Add(std::move(option));
  };
  for (const TOraOption& row : OraOptions(kind)) {
    if (row.Name.empty()) continue;
    if (!row.Values.empty())
      add(std::type_identity<TEnumeratorOption>(), row, static_cast<uint8_t>(row.Default.ToInt32()),
          TEnumType{row.Values});
    else if (row.Default.Type() == varBoolean)
      add(std::type_identity<TBooleanOption>(), row, row.Default);
    else if (row.Default.IsStr())
      add(std::type_identity<TStringOption>(), row, row.Default);
    else
      add(std::type_identity<TIntegerOption>(), row, row.Default);
  }
}

}  // namespace tervak
