// TCustomDADataSet: what components ask of it that work with datasets of any kind.
#include "tervak/components/dataset.h"
#include "tervak/components/update_sql.h"
#include "tervak/recordstore/bool_parser.h"

namespace tervak {

// "?" becomes ":1", ":2" and so on.
static String WithNumberedParams(const String& sql, TSQLParserClass parserClass) {
  const Own<TSQLParser> parser = parserClass.Make(sql);
  parser->OmitComment = true;
  String text;
  size_t copied = 0;
  for (int number = 1; parser->ToLexem(lxQuestion) == lxQuestion; ++number) {
    const auto end = static_cast<size_t>(parser->CurrPos());
    text.append(sql, copied, end - 1 - copied);
    text += u":" + IntToStr(number);
    copied = end;
  }
  return text.append(sql, copied);
}

int TCustomDADataSet::ExecuteStatement(const String& sql, const TDAParams& params,
                                       Own<TCustomDADataSet>* rows) {
  TCustomDAConnection* const connection = UsedConnection();
  if (!connection) DatabaseError(u"Connection is not defined");
  Own<TCustomDADataSet> made;
  if (rows) made = connection->CreateDataSet();
  TCustomDADataSet& statement = rows ? *made : Updater().GetStatement(TStatementType::stCustom);
  statement.MonitorSuppressed = false;
  statement.Debug = Debug;
  statement.SetSQL(WithNumberedParams(sql, GetParserClass()));
  for (int i = 0; i < static_cast<int>(params.Count()); ++i) {
    TDAParam& param = statement.ParamByName(IntToStr(i + 1));
    const String name = param.Name;
    param.Assign(params[i]);
    param.Name = name;
    if (param.ParamType == ptUnknown) param.ParamType = ptInput;
  }
  statement.Execute();
  if (rows) *rows = std::move(made);
  return statement.RowsAffected();
}

void TCustomDADataSet::TakeParams(const TDAParams& params) {
  if (params.Count() >= Params().Count() && params.Count() > 0) return Params().Assign(params);
  for (int i = 0; i < static_cast<int>(params.Count()); ++i) {
    TDAParam* const param = FindParam(params[i].Name);
    (param ? *param : Params()[i]).Assign(params[i]);
  }
}

TCustomDADataSet::TOrder TCustomDADataSet::DefaultOrder() {
  TOrder order;
  TBoolParser parser(GetOrderBy(Trim(SQL().Text())));
  parser.DecimalSeparator = u'.';
  String lexem, last;
  for (int code; (code = parser.GetNext(lexem)) != lcEnd;) {
    if (SameText(lexem, u"DESC")) {
      if (!last.empty()) Separated(order.DescFields, u";") += last;
      continue;
    }
    if (code == lcNumber) {
      const std::optional<int> number = TryStrToInt(lexem);
      if (!number || *number < 1 || static_cast<size_t>(*number) > FieldDefs.Count()) continue;
      last = FieldDefs[static_cast<size_t>(*number) - 1].Name;
    } else if (code == lcIdent || code == lcString) {
      last = GetSQLInfo().UnQuote(lexem);
      if (!FindField(last)) continue;
    } else {
      continue;
    }
    Separated(order.Fields, u";") += last;
  }
  return order;
}

bool TCustomDADataSet::UpdateRecord(TUpdateKind kind, TDataSet& delta) {
  if (OnUpdateRecord) {
    TUpdateAction action = uaFail;
    OnUpdateRecord(*this, kind, action);
    if (action == uaApplied) return true;
  }
  if (Updater().ExecuteUserSQL(StatementTypeOf(kind), delta)) return true;
  if (kind == ukInsert) return false;
  String keys = KeyFieldNames();
  if (keys.empty() && !Active()) {  // known once the query is open
    const Own<TCustomDADataSet> query = UsedConnection()->CreateDataSet();
    query->SetSQL(SQL().Text());
    query->Params().AssignValues(Params());
    query->SetUpdatingTable(FUpdatingTable);
    query->SetFetchRows(1);
    if (query->Command()) query->Command()->ParseSQLType();
    if (query->IsQuery()) {  // any other text would change data
      query->Open();
      keys = query->KeyFieldNames();
    }
  }
  for (size_t position = 0; position < keys.size();)
    if (TField* field = delta.FindField(ExtractFieldName(keys, position))) field->ProviderFlags |= pfInKey;
  return false;
}

void TCustomDADataSet::StartUpdates() {
  if (FAutoCommit && UsedConnection()->AutoCommit()) GetUsedUpdateTransaction()->StartTransaction();
}

void TCustomDADataSet::EndUpdates(bool commit) {
  TDATransaction& transaction = *GetUsedUpdateTransaction();
  if (!FAutoCommit || !UsedConnection()->AutoCommit()) return;
  if (commit)
    transaction.Commit();
  else
    transaction.Rollback();
}

}  // namespace tervak
