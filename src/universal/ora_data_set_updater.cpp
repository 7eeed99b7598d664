#include "tervak/universal/ora_data_set_updater.h"

#include "tervak/components/access_utils.h"
#include "tervak/components/update_sql.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_properties.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

using T = TStatementType;

// --- Keys from a sequence

void TOraDataSetUpdater::FetchSequenceValue() {
  const TFieldDesc* const key = RecordSet().FirstKeyField();
  if (!key) return;
  const ScopedValue returning(FDADataSet.Options.ReturnParams, true);
  const String param =
      FDADataSet.GetSQLInfo().QuotesNeeded(key->Name()) ? IntToStr(key->FieldNo) : key->Name();
  PerformSQL(u"begin\r  SELECT " + FDADataSet.Service()->KeySequence() + u".NEXTVAL INTO :" + param +
                 u" FROM Sys.Dual;\rend;",
             T::stCustom);
}

void TOraDataSetUpdater::PrepareAppend() {
  if (KeyAtInsert) FetchSequenceValue();
}

bool TOraDataSetUpdater::PerformAppend() {
  TCustomDAUpdateSQL* const object = FDADataSet.UpdateObject();
  const bool hasOwnText =
      FDADataSet.UpdateSQL(T::stInsert)->Count() > 0 || (object && object->SQL(T::stInsert).Count() > 0);
  if (hasOwnText && !KeyAtInsert) FetchSequenceValue();  // the generated text does it itself
  return TDADataSetUpdater::PerformAppend();
}

// --- Statements

bool TOraDataSetUpdater::KeepConnectionOnEdit() const {
  if (!FDADataSet.CachedUpdates() && FDADataSet.LockMode == lmPessimistic) return true;
  Variant hasObjects;  // whose values need the session
  return RecordSet().GetProp(prHasObjectFields, hasObjects) && hasObjects.ToBoolean();
}

std::optional<Variant> TOraDataSetUpdater::GetDefaultExpressionValue(const String& expression) {
  const String text = Trim(expression);
  if (SameText(text, u"EMPTY_BLOB()") || SameText(text, u"EMPTY_CLOB()")) return Variant(String());
  return std::nullopt;
}

void TOraDataSetUpdater::SetStatementOptions(TCustomDADataSet& statement, bool isGenerated) {
  TCRCommand& from = *FDADataSet.Command();
  TCRCommand& to = *statement.Command();
  for (const int propId :
       {int{prCacheLobs}, int{prFieldsAsString}, int{prRawAsString}, int{prTemporaryLobUpdate}}) {
    Variant value;
    from.GetProp(propId, value);
    to.SetProp(propId, value);
  }
  // Generated texts return the locators of the LOBs that they write.
  if (isGenerated || IsBatchUpdate()) to.SetProp(prTemporaryLobUpdate, IsBatchUpdate());
  to.SetProp(prStoreRowId, true);
}

void TOraDataSetUpdater::SetDefaultParamType(TDAParam& param) const {
  const bool isLob = param.DataType() == ftOraBlob || param.DataType() == ftOraClob;
  param.ParamType = NeedReturnParams() && !isLob ? ptInputOutput : ptInput;
}

void TOraDataSetUpdater::Execute(TRequest& request) {
  TCRCommand* const command = TDBAccessUtils::GetCommand(*request.Statement);
  TDAParams& params = TDBAccessUtils::GetParams(*request.Statement);
  for (int i = 0; i < static_cast<int>(params.Count()); ++i) {
    TDAParam& param = params[i];
    const int desc = command ? command->Params.IndexOf(param.Name, i) : -1;
    if (param.ParamType == ptInputOutput && desc >= 0 && !command->Params[desc].CanBeOutput)
      param.ParamType = ptInput;
    if (!param.IsObject() || !request.IsOwn) continue;
    if (param.SubDataType == dtXML) {  // a memo in the record, a value of its own kind for the server
      param.SetDataType(ftWideString);
      param.SubDataType = dtXML;
      param.Size = 0;
      continue;
    }
    // A LOB that was not read yet is about to be emptied on the server.
    if (auto* const lob = dynamic_cast<TOraLob*>(param.GetParamObject()); lob && lob->NeedsRead()) {
      lob->SetCached(true);
      lob->CheckValue();
    }
  }
  if (auto* const block =
          request.Types.Has(TStatementType::stBatchUpdate) ? dynamic_cast<TOCICommand*>(command) : nullptr)
    block->OnlyChangesRows = BatchOnlyChangesRows();
  TDADataSetUpdater::Execute(request);
}

// An error takes back all that the block has done.
String TOraDataSetUpdater::GetBatchSQL(const String& text) const {
  static constexpr const char16_t* check =
      u"DECLARE\r\n"
      u"  PROCEDURE CHECK_ROWS(N NUMBER) IS\r\n"
      u"  BEGIN\r\n"
      u"    IF N <> 1 THEN\r\n"
      u"      RAISE_APPLICATION_ERROR(-20000, 'Update failed. Found ' || N || ' records');\r\n"
      u"    END IF;\r\n"
      u"  END;\r\n";
  return (FDADataSet.Options.StrictUpdate ? check : u"") + (u"BEGIN\r\n" + text + u"\r\nEND;");
}

std::optional<Variant> TOraDataSetUpdater::GetIdentityValue(TRequest& request) {
  auto* const command = dynamic_cast<TOCICommand*>(TDBAccessUtils::GetCommand(*request.Statement));
  const String rowId = command ? command->GetRowId() : String();
  if (rowId.empty()) return std::nullopt;
  // An update only changes a logical one, which follows the key.
  uint8_t* const record = ChangedRecord();
  const TFieldDesc* const field = RecordSet().IdentityField();
  const bool isKnown = record && field && !RecordSet().GetNull(field, record);
  return request.Types.Has(T::stUpdate) && isKnown && !rowId.starts_with(u'*')
             ? std::nullopt
             : std::optional<Variant>(rowId);
}

}  // namespace tervak
