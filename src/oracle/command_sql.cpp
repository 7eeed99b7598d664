// The parameters that a statement names, and the text that calls a stored procedure.
#include "tervak/common/keyed_list.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oranet/ora_parser.h"
#include "tervak/runtime/text.h"

namespace tervak {

static uint8_t KindOf(int keyword) {
  switch (keyword) {
    case lxSELECT:
    case lxWITH:
      return stSelect;
    case lxINSERT:
      return stInsert;
    case lxUPDATE:
      return stUpdate;
    case lxDELETE:
      return stDelete;
    default:
      return stOther;
  }
}

static Own<TSQLParser> MakeParser(const String& sql) {
  auto parser = std::make_unique<TOraParser>(sql);
  parser->OmitBlank = true;
  parser->OmitComment = true;
  parser->QuotedString = true;
  parser->DecimalSeparator = u'.';
  return parser;
}

// The text stays as it is: Oracle takes named placeholders.
String TOCICommand::ParseSQL(const String& sql, TParamDescs* params, const String& renamePrefix) {
  if (!renamePrefix.empty()) return TCRCommand::ParseSQL(sql, nullptr, renamePrefix);
  ParamsInfo.clear();
  if (!params || !FParamCheck) return sql;
  params->Clear();
  SQLType = stOther;

  const Own<TSQLParser> parser = MakeParser(sql);
  bool kindKnown = false, returning = false, wantsInto = false, returningInto = false;
  const auto isChange = [&] { return SQLType == stInsert || SQLType == stUpdate || SQLType == stDelete; };
  TNameMap<TOraParamDesc*> known;
  String lexem;
  for (int code; (code = parser->GetNext(lexem)) != lcEnd;) {
    if (code == lxColon) {
      code = parser->GetNext(lexem);
      if (code != lcIdent && code != lcNumber && code < lxALL) {
        parser->Back();
        continue;
      }
      const String name = OracleSQLInfo().UnQuote(lexem);
      const bool isInputPlace = isChange() && !returning;
      if (const auto seen = known.find(name); seen != known.end()) {
        if (returning) seen->second->CanBeOutput = true;
        continue;
      }
      auto& param = static_cast<TOraParamDesc&>(AddParam());
      param.SetName(name);
      param.CanBeOutput = !isInputPlace;
      param.IsReturned = returningInto;
      known.emplace(param.GetName(), &param);
      continue;
    }
    if (code < lxALL) {
      kindKnown = kindKnown || code != lxLeftBracket;
      if (code == lxSemicolon) wantsInto = returningInto = false;  // of a block
      continue;
    }
    if (code == lxCREATE || code == lxTRIGGER) break;  // :new and :old in there are no parameters
    returningInto = returningInto || (code == lxINTO && wantsInto);
    wantsInto = wantsInto || code == lxRETURNING;
    if (!kindKnown) {  // the first word tells: GRANT SELECT is no query
      SQLType = KindOf(code);
      kindKnown = true;
    } else if (code == lxRETURNING) {
      returning = isChange();
    } else if (code == lxFROM || code == lxSET || code == lxWHERE) {
      returning = false;
    }
  }
  return sql;
}

void TOCICommand::ParseSQLType() {
  if (SQLType != stUndetected) return;
  const Own<TSQLParser> parser = MakeParser(FinalSQL);
  int code;
  do code = parser->GetNextCode();
  while (code == lxLeftBracket);
  SQLType = KindOf(code);
}

String TOCICommand::CreateProcCall(const String& name, bool needDescribe, bool /*isQuery*/) {
  String procedure;
  int overload;
  TOCISQLInfo::ParseSPName(name, procedure, overload);
  if (needDescribe) DescribeProcParams(procedure, overload);

  // With a parameter left out, those behind it need their names.
  bool named = FOptions.ProcNamedParams, hasLater = false;
  const TOraParamDesc* result = nullptr;
  for (int i = Params.Count() - 1; i >= 0; --i) {
    const TOraParamDesc& param = Param(i);
    if (param.GetParamType() == pdResult) {
      result = &param;
    } else if (NeedBindParam(param)) {
      hasLater = true;
    } else if (hasLater) {
      named = true;
    }
  }

  // SQL has no type for PL/SQL's booleans: they travel as numbers.
  String declare, after;
  const auto argument = [&](const TOraParamDesc& param) {
    const String& paramName = param.GetName();
    const TParamDirection direction = param.GetParamType();
    String text = u":" + paramName;
    if (param.GetDataType() == dtBoolean) {
      text = u"v_" + paramName;
      declare += u"  " + text + u" boolean";
      if (direction <= pdInput || direction == pdInputOutput)
        declare += u" := sys.DIUTIL.INT_TO_BOOL(:" + paramName + u")";
      declare += u";\r";
      if (direction != pdInput) after += u"  :" + paramName + u" := sys.DIUTIL.BOOL_TO_INT(" + text + u");\r";
    }
    return named && direction != pdResult ? paramName + u" => " + text : text;
  };

  String call = u"begin\r  ";
  if (result) call += argument(*result) + u" := ";
  call += procedure;
  bool any = false;
  for (int i = 0; i < Params.Count(); ++i) {
    const TOraParamDesc& param = Param(i);
    if (&param == result || !NeedBindParam(param)) continue;
    call += std::exchange(any, true) ? u", " : u"(";
    call += argument(param);
  }
  if (any) call += u")";
  call += u";\r";
  if (!declare.empty()) call = u"declare\r" + declare + call;
  call += after + u"end;";
  return FSQL = FinalSQL = call;
}

}  // namespace tervak
