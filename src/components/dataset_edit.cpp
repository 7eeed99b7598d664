// TCustomDADataSet: edits, cached updates on their way to the database, values of new records.
#include "tervak/common/variant_equal.h"
#include "tervak/components/dataset.h"
#include "tervak/components/update_sql.h"
#include "tervak/components/updater.h"
#include "tervak/recordstore/data_set_settings.h"
#include "tervak/runtime/format_settings.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

TDADataSetUpdater& TCustomDADataSet::Updater() {
  CheckDataSetService();
  return static_cast<TDADataSetUpdater&>(*Service()->Updater());
}

// --- The user's statements

void TCustomDADataSet::SetUpdateObject(TCustomDAUpdateSQL* object) {
  if (object) object->CheckObjects(*this);
  if (object == FUpdateObject) return;
  if (FUpdateObject) {
    RemoveFreeNotification(FUpdateObject);
    std::exchange(FUpdateObject, nullptr)->SetDataSet(nullptr);
  }
  if (!object) return;
  if (TCustomDADataSet* other = object->DataSet(); other && other != this) other->SetUpdateObject(nullptr);
  FUpdateObject = object;
  FreeNotification(object);
  object->SetDataSet(this);
}

// --- Edits. Where the updater wants it, the connection stays in use from the beginning of an edit to its
// end.

// When the step fails, there is no edit that the lock could be for.
template <class F>
void TCustomDADataSet::WhileLocked(F step) {
  try {
    step();
  } catch (...) {
    Quietly([&] { Updater().UnlockOnCancel(); });
    throw;
  }
}

void TCustomDADataSet::InternalEdit() {
  Service()->SettleOrigins();
  TImplicitUse use;
  const StillOpen open(*this);
  if (Updater().KeepConnectionOnEdit()) use = BeginUse();
  Updater().PrepareEdit();
  WhileLocked([&] {
    open.Check();
    TMemDataSet::InternalEdit();
  });
  FEditUse = std::move(use);
}

void TCustomDADataSet::InternalInsert() {
  Service()->SettleOrigins();
  TImplicitUse use;
  const StillOpen open(*this);
  if (Updater().KeepConnectionOnInsert()) use = BeginUse();
  open.Check();
  TMemDataSet::InternalInsert();
  FEditUse = std::move(use);
}

void TCustomDADataSet::InternalDelete() {
  const StillOpen open(*this);
  Updater().PrepareDelete();
  WhileLocked([&] {
    open.Check();
    TMemDataSet::InternalDelete();
    Updater().EditEnded();
  });
}

void TCustomDADataSet::InternalCancel() {
  const auto use = std::move(FEditUse);
  const StillOpen open(*this);
  try {
    Updater().UnlockOnCancel();
  } catch (...) {  // what others have done in the lock's transaction is lost: they must hear of it
    if (open) {
      TMemDataSet::InternalCancel();
      SetState(dsBrowse);
      Quietly([&] { Resync(); });
    }
    throw;
  }
  open.Check();
  TMemDataSet::InternalCancel();
}

void TCustomDADataSet::InternalPost() {
  if (State() == dsBrowse) return;
  if (CachedUpdates()) Assert(BelongsToMaster(), "Can not use Master/Detail with CachedUpdates");
  Updater().TakeHasLeft();  // of a post that failed
  TMemDataSet::InternalPost();
  Updater().EditEnded();
  const auto use = std::move(FEditUse);
  if (Updater().TakeHasLeft() || !BelongsToMaster()) FIRecordSet->RemoveRecord();
}

// Whether the record that was posted still has the master's values.
bool TCustomDADataSet::BelongsToMaster() {
  if (!HasLocalMDFields() || Options.LocalMasterDetail() || !IsMasterActive()) return true;
  size_t m = 0, d = 0;
  while (m < MasterFields().size() && d < DetailFields().size()) {
    TField* const master = MasterSource()->DataSet()->FindField(ExtractFieldName(MasterFields(), m));
    TField* const detail = FindField(ExtractFieldName(DetailFields(), d));
    if (master && detail && !VarEqual(master->Value(), detail->Value())) return false;
  }
  return true;
}

void TCustomDADataSet::RefreshRecord() {
  CheckActive();
  if (IsEmpty()) return;
  CheckBrowseMode();
  Updater().RefreshRecord();
  DataEvent(deRecordChange);
}

void TCustomDADataSet::Lock() {
  CheckActive();
  Updater().LockRecord();
}

void TCustomDADataSet::RefreshQuick(bool checkDeleted) {
  CheckActive();
  CheckNothingWaits();
  Updater().RefreshQuick(checkDeleted);
}

// --- Cached updates

void TCustomDADataSet::ApplyUpdates(int kinds) {
  CheckActive();
  TCustomDAConnection* const connection = UsedConnection();
  if (!connection) DatabaseError(u"Connection is not defined");
  TDATransaction& transaction = *GetUsedUpdateTransaction();
  const bool severalTransactions = connection->IsMultipleTransactionsSupported();
  const bool autoCommit = FAutoCommit;
  const bool allowFailOver =
      connection->Options.LocalFailover && connection->CanReconnect() && (!autoCommit || severalTransactions);
  bool started = false;
  RunWithFailOver(connection, clApply, allowFailOver, true, [&] {
    const Finally restore([&] { SetAutoCommit(autoCommit); });
    started = false;
    if (severalTransactions || (connection->Options.DisconnectedMode() && !autoCommit)) {
      started = !transaction.Active();
      if (started) transaction.StartTransaction();
      SetAutoCommit(false);
    }
    started = started || transaction.IsForLocks();
    const TCustomDAConnection::TSending sending(*connection);
    const Finally committed([&] {  // each by itself
      if (!transaction.HasOpenWork()) FIRecordSet->UpdatesCommitted();
    });
    try {
      TMemDataSet::ApplyUpdates(kinds);
    } catch (...) {  // those that were locked may all have been sent before
      if (Active()) Quietly([&] { Updater().PerformUnLock(); });
      throw;
    }
  });
  if (!severalTransactions || !autoCommit) return;
  if (started)
    transaction.Commit();
  else
    transaction.CommitRetaining();
}

void TCustomDADataSet::SettleStoredInserts() {
  constexpr int kMostValues = 20000;  // of a statement
  const int most = std::clamp(kMostValues / FIRecordSet->Fields().Count(), 1, 100);
  FIRecordSet->InsertsCommitted(static_cast<size_t>(most),
                                [this](auto& records) { return Updater().CountStored(records); });
}

// --- Default values

// The text of a default expression that is a literal, perhaps in brackets.
static std::optional<String> LiteralOf(const String& expression, TSQLParserClass parserClass) {
  const Own<TSQLParser> parser = parserClass.Make(expression);
  parser->OmitComment = true;
  parser->DecimalSeparator = u'.';
  String lexem;
  int code, depth = 0;
  while ((code = parser->GetNext(lexem)) == lxLeftBracket) ++depth;
  const bool isWord = code == lcIdent && (SameText(lexem, u"true") || SameText(lexem, u"false"));
  if (code != lcNumber && code != lcString && !isWord) return std::nullopt;
  const String value = lexem;
  while ((code = parser->GetNext(lexem)) == lxRightBracket) --depth;
  return code == lcEnd && depth == 0 ? std::optional(value) : std::nullopt;
}

void TCustomDADataSet::SetDefaultExpressionValues() {
  Updater().PrepareAppend();
  const ScopedValue setting(FSettingDefaults, true);
  String expressions;  // the database must be asked for these
  std::vector<TField*> fields;
  for (TField* field : Fields()) {
    String expression = field->DefaultExpression;
    if (Trim(expression).empty()) continue;
    if (DataSetSettings.ConvertDefaultValues) {
      const auto column = Service()->GetColumnDefault(*field);
      if (expression != column.Shown) {  // the application's own value
        field->SetAsString(expression);
        continue;
      }
      expression = column.Expression;
    }
    if (std::optional<String> literal = LiteralOf(expression, GetParserClass())) {
      const size_t point = dynamic_cast<TNumericField*>(field) ? literal->find(u'.') : String::npos;
      if (point != String::npos) (*literal)[point] = FormatSettings.DecimalSeparator;
      field->SetAsString(*literal);
    } else if (const auto value = Updater().GetDefaultExpressionValue(expression)) {
      field->SetValue(*value);
    } else {
      Separated(expressions) += expression;
      fields.push_back(field);
    }
  }
  if (fields.empty()) return;
  const TImplicitUse use = BeginUse();
  TCustomDADataSet& statement = Updater().GetStatement(TStatementType::stCustom);
  statement.Statement().SetSQLText(Service()->SQLGenerator().GenerateSelectValues(expressions), true, true);
  Monitored(
      Monitor(), TMonitorEvent::kExecute, *this, [&] { return statement.GetFinalSQL(); }, nullptr,
      u"Select default values", [&] { statement.Open(); });
  Assert(statement.Fields().Count() == fields.size(), "Other default values came than were asked for");
  for (size_t i = 0; i < fields.size(); ++i) fields[i]->SetValue(statement.Fields()[i]->Value());
  statement.Close();
}

}  // namespace tervak
