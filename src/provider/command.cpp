#include "tervak/provider/command.h"

#include "tervak/provider/connection.h"

namespace tervak {

const TSQLInfo& TCRCommand::GetSQLInfo() const {
  if (FConnection) return FConnection->GetSQLInfo();
  if (!FOwnSQLInfo) FOwnSQLInfo = CreateSQLInfo();
  return *FOwnSQLInfo;
}

void TCRCommand::Unprepare() {
  SetCursorState(csInactive);
  if (FBatchCommand && FBatchCommand->GetPrepared()) FBatchCommand->Unprepare();
}

void TCRCommand::FreedInUse() noexcept {
  static_cast<TCommandHooks&>(*this) = {};
  Component = nullptr;
  Quietly([&] { SetConnection(nullptr); });
}

void TCRCommand::RaiseLate(EDAError& error, TCRConnection* session) const {
  if (!session || session != FConnection) error.Raise();
  session->RaiseError(error);
}

TParamDesc& TCRCommand::AddParam() {
  TParamDesc& param = Params.Add(CreateParamDesc());
  param.Command = this;
  return param;
}

bool TCRCommand::SetProp(int propId, const Variant& value) {
  switch (propId) {
    case prAutoCommit:
      FAutoCommit = value.ToBoolean();
      return true;
    case prParamCheck: {
      const bool parse = value.ToBoolean() && !FParamCheck && !FSQL.empty();
      FParamCheck = value.ToBoolean();
      if (parse) FinalSQL = ParseSQL(FSQL, &Params);
      return true;
    }
    case prCompressBlobMode:
      FCompressBlobMode = static_cast<uint8_t>(value.ToInt32());
      return true;
    case prQuoteNames:
      FQuoteNames = value.ToBoolean();
      return true;
    case prEnableBCD:
      FEnableBCD = value.ToBoolean();
      return true;
    case prEnableFMTBCD:
      FEnableFMTBCD = value.ToBoolean();
      return true;
    case prIsStoredProc:  // these are for providers that have them
    case prCommandTimeout:
    case prNonBlocking:
      return true;
  }
  UnknownProperty(propId);
}

bool TCRCommand::GetProp(int propId, Variant& value) {
  switch (propId) {
    case prParamCheck:
      value = FParamCheck;
      return true;
    case prQuoteNames:
      value = FQuoteNames;
      return true;
    case prCommandTimeout:
      value = 0;
      return true;
    case prNonBlocking:
      value = false;
      return true;
  }
  UnknownProperty(propId);
}

// --- Parsing

void TCRCommand::SetSQL(const String& sql) {
  SQLType = stUndetected;
  FSQL = sql;
  FinalSQL = ParseSQL(sql, &Params);
}

void TCRCommand::SetParsedSQL(const String& sql) {
  SQLType = stUndetected;
  FSQL = FinalSQL = sql;
}

String TCRCommand::ParseSQL(const String& sql, TParamDescs* params, const String& renamePrefix) {
  ParamsInfo.clear();
  if (params && FParamCheck) params->Clear();
  if (sql.find(u':') == String::npos) return sql;

  SQLType = stOther;
  const TSQLInfo& sqlInfo = GetSQLInfo();
  const Own<TSQLParser> parser = GetParserClass().Make(sql);
  parser->OmitBlank = false;
  parser->OmitComment = true;
  parser->QuotedString = true;
  String text, lexem;
  text.reserve(sql.size() + sql.size() / 2);
  size_t copied = 0;
  for (int code; (code = parser->GetNext(lexem)) != lcEnd;) {
    if (code == lxColon) {
      text.append(sql, copied, parser->CurrPos() - 1 - copied);
      ParseParam(text, *parser, params, renamePrefix);
      copied = parser->CurrPos();
    } else if (SQLType == stOther) {
      switch (code) {
        case lxSELECT:
        case lxWITH:
          SQLType = stSelect;
          break;
        case lxINSERT:
          SQLType = stInsert;
          break;
        case lxUPDATE:
          SQLType = stUpdate;
          break;
        case lxDELETE:
          SQLType = stDelete;
          break;
        default:
          if (sqlInfo.IsExecuteLexem(code)) SQLType = stExecute;
      }
    } else if (code == lxRETURNING && sqlInfo.DetectReturning()) {
      if (SQLType == stInsert) SQLType = stInsertReturning;
      if (SQLType == stUpdate) SQLType = stUpdateReturning;
    }
  }
  return text.append(sql, copied);
}

// The lexer stands behind the ":".
void TCRCommand::ParseParam(String& text, TSQLParser& parser, TParamDescs* params,
                            const String& renamePrefix) {
  const int64_t colon = parser.CurrPos() - 1;
  String name, lexem;
  int code = parser.GetNext(lexem);
  if (code == lxAt) {
    name = u"@";
    code = parser.GetNext(lexem);
  }
  if (code != lcIdent && code != lcNumber && code < lxALL) {
    text += parser.CopyText(colon, parser.CurrPos());
    return;
  }
  name += lexem;
  if (code == lcNumber) {  // "1a" comes in two
    if (parser.GetNext(lexem) == lcIdent)
      name += lexem;
    else
      parser.Back();
  }
  name = GetSQLInfo().UnQuote(name);
  if (!params) {
    text += renamePrefix + name;
    return;
  }

  TParamDesc* param = nullptr;
  if (FParamCheck) {
    param = &AddParam();
    param->SetName(name);
  } else if (static_cast<int>(ParamsInfo.size()) < params->Count()) {
    param = &params->ParamByName(name);
  }
  TDAParamInfo info;
  info.ParamName = name;
  info.ParamRef = param;
  info.StartPosition = static_cast<int>(text.size()) + 1;
  text += u'?';
  info.EndPosition = static_cast<int>(text.size()) + 1;
  ParamsInfo.push_back(std::move(info));
}

void TCRCommand::DetectSQLType(const String& sql) {
  SQLType = stOther;
  const TSQLInfo& sqlInfo = GetSQLInfo();
  const Own<TSQLParser> parser = GetParserClass().Make(sql);
  parser->OmitBlank = true;
  parser->OmitComment = true;
  parser->QuotedString = true;
  const auto returns = [&] { return sqlInfo.DetectReturning() && parser->ToLexem(lxRETURNING) != lcEnd; };
  const int code = parser->GetNextCode();
  switch (code) {
    case lxDELETE:
      SQLType = stDelete;
      break;
    case lxINSERT:
      SQLType = returns() ? stInsertReturning : stInsert;
      break;
    case lxUPDATE:
      SQLType = returns() ? stUpdateReturning : stUpdate;
      break;
    case lxWITH:
      SQLType = stSelect;
      break;
    case lxSELECT:
      switch (parser->ToLexem({lxFROM, lxINTO})) {
        case lxINTO:
          SQLType = stSelectInto;
          break;
        case lxFROM:
          SQLType = parser->ToLexem(lxINTO, true) == lxINTO ? stSelectInto : stSelect;
          break;
        default:
          SQLType = stSelectWithoutFrom;
      }
      break;
    default:
      if (sqlInfo.IsExecuteLexem(code)) SQLType = stExecute;
  }
}

// --- Batches

bool TCRCommand::IsValidBatchSQL() {
  if (SQLType == stUndetected) ParseSQLType();
  return SQLType >= stInsert && SQLType <= stUpdateReturning;
}

void TCRCommand::CreateBatchCommand() {
  if (FBatchCommand) return;
  Own<TCRCommand> command = FConnection->GetCommandClass().Make();
  command->FOwnerCommand = this;
  command->SetConnection(FConnection);
  command->TrimFixedChar = TrimFixedChar;
  FBatchCommand = std::move(command);
}

void TCRCommand::InternalExecuteBatch(int iters, int offset) {
  Assert(FBatchCommand != nullptr);
  FBatchCommand->SetParsedSQL(FinalSQL);
  FBatchCommand->Execute(iters, offset);
}

namespace {

// Brackets the work of a batch: inside a transaction that is open already with a savepoint, otherwise with a
// transaction of its own. Without Commit() everything is undone.
class TBatchBracket {
 public:
  TBatchBracket(TCRTransaction& transaction, bool needTransaction, const String& savepoint)
      : FTransaction(transaction), FWasActive(transaction.GetInTransaction()) {
    if (!FWasActive) {
      if (needTransaction) FTransaction.StartTransaction();
      return;
    }
    FTransaction.Lock();
    if (savepoint.empty()) return;
    try {
      FTransaction.Savepoint(savepoint);
      FSavepoint = savepoint;
    } catch (...) {
      FTransaction.Unlock();
      throw;
    }
  }
  ~TBatchBracket() {
    if (!FDone) {
      Quietly([&] {
        if (!FSavepoint.empty())
          FTransaction.RollbackToSavepoint(FSavepoint);
        else if (!FWasActive && FTransaction.GetInTransaction())
          FTransaction.Rollback();
      });
    }
    if (FWasActive) FTransaction.Unlock();
  }
  TBatchBracket(const TBatchBracket&) = delete;
  TBatchBracket& operator=(const TBatchBracket&) = delete;

  void Commit() {
    if (!FWasActive && FTransaction.GetInTransaction()) FTransaction.Commit();
    FDone = true;
  }

 private:
  TCRTransaction& FTransaction;
  const bool FWasActive;
  String FSavepoint;
  bool FDone = false;
};

}  // namespace

void TCRCommand::RunBatch(int iters, int offset) {
  if (!IsValidBatchSQL()) throw Exception(u"The SQL statement is not allowable for a bulk operation");
  if (Params.Count() > 0 && int64_t{iters} + offset > Params[0].GetArraySize())
    throw Exception(u"Invalid batch parameters count");
  CreateBatchCommand();
  String savepoint;
  if (NeedBatchSavepoint()) savepoint = u"SAVEPOINT_BU_" + IntToHex(reinterpret_cast<uintptr_t>(this), 16);
  TBatchBracket bracket(FConnection->GetInternalTransaction(), NeedBatchTransaction(), savepoint);
  InternalExecuteBatch(iters, offset);
  bracket.Commit();
}

void TCRCommand::ExecuteBatch(int iters, int offset) {
  try {
    RunBatch(iters, offset);
  } catch (...) {
    if (OnAfterExecute) OnAfterExecute(false);
    throw;
  }
  if (OnAfterExecute) OnAfterExecute(true);
}

void TCRCommand::ExecuteRows(int iters, int offset) {
  if (iters == 1 && offset == 0 && (Params.Count() == 0 || Params[0].GetArraySize() <= 1))
    Execute();
  else
    ExecuteBatch(iters, offset);
}

}  // namespace tervak
