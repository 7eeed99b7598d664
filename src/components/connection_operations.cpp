// TCustomDAConnection: statements, procedures, names of objects, and the cached updates of several datasets.
#include <algorithm>

#include "tervak/components/dataset.h"
#include "tervak/components/metadata_dataset.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- Statements and procedures

// The connection's own statement, for one call. A handler that makes another call meanwhile gets another one.
class TCustomDAConnection::InternalSQL {
 public:
  explicit InternalSQL(TCustomDAConnection& connection)
      : FConnection(connection),
        FHeld(connection),
        FStatement(connection.FInternalSQL ? std::move(connection.FInternalSQL) : connection.CreateSQL()) {
    FStatement->Debug = connection.Debug;
    FStatement->SetSQL({});
  }
  ~InternalSQL() { FConnection.FInternalSQL = std::move(FStatement); }
  InternalSQL(const InternalSQL&) = delete;
  InternalSQL& operator=(const InternalSQL&) = delete;

  TCustomDASQL* operator->() const { return FStatement.get(); }
  TDAParams& DescribeProcedure(const String& name);
  Variant Execute();

 private:
  TCustomDAConnection& FConnection;
  const InUse FHeld;
  Own<TCustomDASQL> FStatement;
};

// The parameters that get no value keep their defaults.
TDAParams& TCustomDAConnection::InternalSQL::DescribeProcedure(const String& name) {
  FStatement->InternalCreateProcCall(name, true);
  TDAParams& params = FStatement->Params();
  for (int i = 0; i < static_cast<int>(params.Count()); ++i)
    if (params[i].ParamType <= ptInput) params[i].Bound = false;
  return params;
}

Variant TCustomDAConnection::InternalSQL::Execute() {
  if (TDAParam* const named = FStatement->FindParam(u"Result"); named && named->DataType() == ftUnknown)
    named->SetDataType(ftString);  // which holds any value
  TDAParam* const result = FStatement->FindResultParam();
  if (result && result->ParamType == ptUnknown) result->ParamType = ptOutput;
  FStatement->Execute();
  if (!result) return {};
  if (result->IsObject() && !result->IsBlob()) return Ref(result->GetParamObject());
  return result->Value();
}

Variant TCustomDAConnection::ExecuteSQL(const String& text, const std::vector<Variant>& values) {
  InternalSQL statement(*this);
  statement->SetSQL(text);
  for (size_t i = 0; i < std::min(values.size(), statement->Params().Count()); ++i)
    statement->Params()[static_cast<int>(i)].SetValue(values[i]);
  return statement.Execute();
}

Variant TCustomDAConnection::ExecuteSQLNamed(const String& text, const TNamedValues& values) {
  InternalSQL statement(*this);
  statement->SetSQL(text);
  for (const auto& [name, value] : values) statement->ParamByName(name).SetValue(value);
  return statement.Execute();
}

Variant TCustomDAConnection::ExecuteStoredProc(const String& name, const std::vector<Variant>& values) {
  InternalSQL statement(*this);
  TDAParams& params = statement.DescribeProcedure(name);
  auto value = values.begin();
  for (int i = 0; i < static_cast<int>(params.Count()) && value != values.end(); ++i)
    if (params[i].ParamType != ptResult) params[i].SetValue(*value++);
  return statement.Execute();
}

Variant TCustomDAConnection::ExecuteStoredProcNamed(const String& name, const TNamedValues& values) {
  InternalSQL statement(*this);
  TDAParams& params = statement.DescribeProcedure(name);
  for (const auto& [param, value] : values) params.ParamByName(param).SetValue(value);
  return statement.Execute();
}

// --- Names

// Calls `add` for every row of a kind of metadata. It gets a function that reads a column: "" when there is
// none.
template <class Add>
void TCustomDAConnection::ListMetaData(const String& kind, const TStrings& restrictions, Add&& add) {
  Made<TDAMetaData> rows;
  rows.SetConnection(this);
  rows.SetMetaDataKind(kind);
  rows.Restrictions().Assign(restrictions);
  const auto read = [&](const char16_t* column) {
    TField* const field = rows.FindField(column);
    return field ? field->AsString() : String();
  };
  const auto name = [&](const char16_t* column) {
    const String text = read(column);
    return text.empty() ? text : InternalConnection()->GetSQLInfo().QuoteIfNeed(text);
  };
  for (rows.Open(); !rows.Eof(); rows.Next()) add(read, name);
}

static String Qualified(const String& qualifier, const String& name) {
  return qualifier.empty() ? name : qualifier + u"." + name;
}

TStrings TCustomDAConnection::GetTableNames(bool allTables, bool onlyTables) {
  TStrings restrictions, list;
  if (!allTables) restrictions.Add(u"SCOPE=LOCAL");
  if (onlyTables) restrictions.Add(u"TABLE_TYPE=TABLE");
  ListMetaData(u"Tables", restrictions, [&](auto&, auto& name) {
    String table = name(u"TABLE_NAME");
    if (allTables) table = Qualified(name(u"TABLE_CATALOG"), Qualified(name(u"TABLE_SCHEMA"), table));
    list.Add(table);
  });
  return list;
}

TStrings TCustomDAConnection::GetStoredProcNames(bool allProcs) {
  TStrings restrictions, list;
  if (!allProcs) restrictions.Add(u"SCOPE=LOCAL");
  ListMetaData(u"Procedures", restrictions, [&](auto& read, auto& name) {
    String procedure = Qualified(name(u"PROCEDURE_PACKAGE"), name(u"PROCEDURE_NAME"));
    if (allProcs)
      procedure = Qualified(name(u"PROCEDURE_CATALOG"), Qualified(name(u"PROCEDURE_SCHEMA"), procedure));
    if (const String overload = read(u"OVERLOAD"); !overload.empty()) procedure += u":" + overload;
    list.Add(procedure);
  });
  return list;
}

TStrings TCustomDAConnection::GetDatabaseNames() {
  TStrings list;
  ListMetaData(u"Databases", {}, [&](auto& read, auto&) { list.Add(read(u"DATABASE_NAME")); });
  return list;
}

TStrings TCustomDAConnection::GetFieldNames(const String& tableName) {
  TStrings list;
  ListMetaData(u"Columns", TStrings{u"SCOPE=LOCAL", u"TABLE_NAME=" + tableName},
               [&](auto&, auto& name) { list.Add(name(u"COLUMN_NAME")); });
  return list;
}

TStrings TCustomDAConnection::GetKeyFieldNames(const String& tableName) {
  TStrings restrictions{u"SCOPE=LOCAL", u"TABLE_NAME=" + tableName}, list;
  String constraint;
  ListMetaData(u"Constraints", restrictions, [&](auto& read, auto&) {
    if (read(u"CONSTRAINT_TYPE") == u"PRIMARY KEY") constraint = read(u"CONSTRAINT_NAME");
  });
  if (constraint.empty()) return list;
  ListMetaData(u"ConstraintColumns", restrictions, [&](auto& read, auto& name) {
    if (read(u"CONSTRAINT_NAME") == constraint) list.Add(name(u"COLUMN_NAME"));
  });
  return list;
}

// --- Cached updates

TCustomDAConnection::TSending::TSending(TCustomDAConnection& connection) : FConnection(connection) {
  FConnection.SettleSentWork();
  if (TCRConnection* const provider = FConnection.InternalConnection()) provider->BeginSending();
}

TCustomDAConnection::TSending::~TSending() {
  if (TCRConnection* const provider = FConnection.InternalConnection()) provider->EndSending();
  Quietly([&] { FConnection.SettleSentWork(); });
}

void TCustomDAConnection::SettleSentWork() {
  if (!FIConnection) return;
  const TCRConnection::TSentWork state = FIConnection->TakeSentWork();
  if (state != TCRConnection::swCommitted && state != TCRConnection::swUndone) return;
  TCRConnection& session = *FIConnection;
  const InUse inUse(session);  // handlers may close it
  const bool mayBeStored = session.SentWorkMayBeStored.exchange(false) && !FDisconnecting;
  ForEachClient<TCustomDADataSet>([&](TCustomDADataSet& dataSet) {
    const auto isConcerned = [&] { return dataSet.Active() && dataSet.CachedUpdates(); };
    if (!isConcerned()) return;
    if (state == TCRConnection::swCommitted) return dataSet.RecordSet()->UpdatesCommitted();
    if (mayBeStored && FIConnection.get() == &session)
      Quietly([&] {
        const ScopedValue wait(session.ErrorsWait, true);  // a lost session is the next call's matter
        dataSet.SettleStoredInserts();
      });
    if (isConcerned()) dataSet.RecordSet()->RestoreUpdates();
  });
}

void TCustomDAConnection::ApplyUpdates() {
  std::vector<TCustomDADataSet*> dataSets;
  ForEachClient<TCustomDADataSet>([&](TCustomDADataSet& dataSet) { dataSets.push_back(&dataSet); });
  ApplyUpdates(dataSets);
}

void TCustomDAConnection::ApplyUpdates(const std::vector<TCustomDADataSet*>& dataSets) {
  struct TUsed {
    TDATransaction* Transaction;
    bool Started = false;       // here
    bool HasSavepoint = false;  // it is there for locks, and goes on with those of others
  };
  std::vector<TUsed> transactions;
  std::vector<TCustomDADataSet*> cached;
  for (TCustomDADataSet* dataSet : dataSets) {
    if (dataSet->UsedConnection() != this)
      DatabaseError(Format(u"Cannot update, %s is not owned by %s", dataSet->Name(), Name()));
    if (!dataSet->Active() || !dataSet->CachedUpdates()) continue;
    TDATransaction* const transaction = dataSet->GetUsedUpdateTransaction();
    if (!transaction) throw Exception(u"Transaction not assigned");
    cached.push_back(dataSet);
    if (std::none_of(transactions.begin(), transactions.end(),
                     [&](const TUsed& used) { return used.Transaction == transaction; }))
      transactions.push_back({transaction});
  }
  if (cached.empty()) return;

  const auto forEach = [&](bool commits, const auto& call) {
    for (TCustomDADataSet* dataSet : cached) {
      const Finally autoCommit([dataSet, old = dataSet->AutoCommit()] { dataSet->SetAutoCommit(old); });
      dataSet->SetAutoCommit(commits);
      call(*dataSet);
    }
  };
  static constexpr const char16_t* kBefore = u"TVK_BEFORE_UPDATES";
  const auto end = [&](void (TDATransaction::*wholly)(), void (TDATransaction::*retaining)()) {
    for (const TUsed& used : transactions)
      if (used.Transaction->Active() && !used.HasSavepoint)
        (used.Transaction->*(used.Started || !IsMultipleTransactionsSupported() ? wholly : retaining))();
  };
  try {
    RunWithFailOver(this, clConnectionApply, CanReconnect(), false, [&] {
      for (TUsed& used : transactions) {
        if (used.Transaction->Active()) {
          used.HasSavepoint = used.Transaction->IsForLocks() && !IsMultipleTransactionsSupported();
          if (used.HasSavepoint) used.Transaction->Savepoint(kBefore);
          continue;
        }
        used.Transaction->StartTransaction();
        used.Started = true;
      }
      const TSending sending(*this);
      forEach(false, [](TCustomDADataSet& dataSet) {
        dataSet.TMemDataSet::ApplyUpdates(UpdateKinds(ukModify, ukInsert, ukDelete));
      });
    });
    // This is never repeated: a commit that brought no answer may have happened.
    if (FAutoCommit) {
      end(&TDATransaction::Commit, &TDATransaction::CommitRetaining);
      forEach(true, [](TCustomDADataSet& dataSet) { dataSet.Service()->Updater()->PerformUnLock(); });
    }
  } catch (...) {
    Quietly([&] {
      for (const TUsed& used : transactions)
        if (used.Transaction->Active() && used.HasSavepoint) used.Transaction->RollbackToSavepoint(kBefore);
    });
    Quietly([&] { end(&TDATransaction::Rollback, &TDATransaction::RollbackRetaining); });
    throw;
  }
  if (!FAutoCommit) return;  // a rollback may still undo them
  for (TCustomDADataSet* dataSet : cached) dataSet->CommitUpdates();
}

}  // namespace tervak
