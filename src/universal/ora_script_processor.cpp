#include "tervak/universal/ora_script_processor.h"

#include <algorithm>
#include <span>

#include "tervak/oracle/connect_string.h"
#include "tervak/oranet/ora_parser.h"
#include "tervak/universal/connection.h"
#include "tervak/universal/script.h"

namespace tervak {

const TDAScriptProcessorClass::Record TOraScriptProcessor::Class{
    "TOraScriptProcessor", nullptr, &MakerOf<TOraScriptProcessor, TDAScriptProcessor, TDAScript&>};

TSQLParserClass TOraScriptProcessor::GetParserClass() const { return &TOraParser::Class; }

namespace {

constexpr StringView kBlanks = u" \t\r\n";

}  // namespace

// --- Splitting

void TOraScriptProcessor::BeforeScan() {
  FKind = {};
  FStatementType = stEmpty;
  FWords = FFirstCode = FLastCode = 0;
  FTakeLine = FMayHoldQuote = FIsClientCommand = false;
}

bool TOraScriptProcessor::IsClientCommand(StringView first, StringView second) {
  static constexpr StringView kCommands[] = {
      u"@",     u"BREAK", u"BTITLE", u"CLEAR", u"COL",  u"COLUMN",   u"COMPUTE",
      u"CONN",  u"DEF",   u"DISC",   u"HOST",  u"LIST", u"PRINT",    u"SHOW",
      u"SPOOL", u"START", u"TTITLE", u"UNDEF", u"VAR",  u"VARIABLE", u"WHENEVER"};
  static constexpr StringView kSetsOfSQL[] = {u"CONSTRAINT", u"CONSTRAINTS", u"ROLE", u"TRANSACTION"};
  const auto isAmong = [](StringView word, std::span<const StringView> words) {
    return std::any_of(words.begin(), words.end(), [&](StringView each) { return SameText(each, word); });
  };
  return SameText(first, u"SET") ? !second.empty() && !isAmong(second, kSetsOfSQL)
                                 : isAmong(first, kCommands);
}

static int CodeOfCommand(int code, StringView word) {
  static constexpr std::pair<StringView, int> kShort[] = {
      {u"CONN", lxCONNECT}, {u"DISC", lxDISCONNECT}, {u"DEF", lxDEFINE}, {u"UNDEF", lxUNDEFINE}};
  for (const auto& [text, full] : kShort)
    if (SameText(word, text)) return full;
  return code;
}

int TOraScriptProcessor::ReadLexem(TSQLParser& parser, String& lexem) {
  int code = 0;
  const bool takeLine = std::exchange(FTakeLine, false);
  if (std::exchange(FMayHoldQuote, false) || takeLine) {
    code = parser.GetRestOfLine(lexem);
    // An apostrophe in it opens no literal.
    if (!takeLine && std::ranges::count(lexem, u'\'') % 2 == 0) {
      parser.Back();
      code = parser.GetNext(lexem);
    }
  } else {
    code = parser.GetNext(lexem);
  }
  if (code == lcBlank || code == lcComment) return code;
  FKind.Add(lexem);
  if (++FWords == 1) {
    FFirstCode = CodeOfCommand(code, lexem);
    FIsClientCommand = IsClientCommand(lexem, {});
    FMayHoldQuote = FIsClientCommand || FFirstCode == lxCONNECT || FFirstCode == lxDEFINE;
  } else if (FWords == 2 && FFirstCode == lxSET) {
    FMayHoldQuote = FIsClientCommand = IsClientCommand(u"SET", lexem);
  }
  return code;
}

int TOraScriptProcessor::TypeByFirstWord(int code) {
  switch (code) {
    case lxEXECUTE:
    case lxEXEC:
      return stExec;
    case lxCONNECT:
      return stConnect;
    case lxDISCONNECT:
      return stDisconnect;
    case lxDEFINE:
      return stDefine;
    case lxREM:
    case lxREMARK:
    case lxPROMPT:
    case lxPAUSE:
      FTakeLine = true;
      return stSkipped;
    case lxEXIT:
    case lxQUIT:
    case lxUNDEFINE:
    case lxACCEPT:
      return stSkipped;
    default:
      return stSQL;
  }
}

void TOraScriptProcessor::GetStatementType(int code, int& statementType) {
  TDAScriptProcessor::GetStatementType(code, statementType);
  if (code == lcBlank || code == lcComment) return;
  if (FWords == 1)
    statementType = TypeByFirstWord(FFirstCode);
  else if (FWords == 2 && FFirstCode == lxSET && code == lxDEFINE)
    statementType = stSkipped;
  if (statementType == stSQL && FKind.HoldsDelimiters()) statementType = stBlock;
  FStatementType = statementType;
  FLastCode = code;
}

TDAScriptProcessor::TEnding TOraScriptProcessor::EndsStatement(int code, String& lexem) {
  if (FIsClientCommand || (FStatementType >= stSkipped && FStatementType != stBlock))
    return lexem.find_first_of(u"\r\n") == String::npos ? seNone : seBefore;
  // The body of a wrapped unit is one string. The line with "/" is its end, not a part of it.
  if (FStatementType != stBlock || FLastCode != lxWRAPPED || code != lcString) return seNone;
  const size_t last = lexem.find_last_not_of(kBlanks);
  if (last != String::npos && last > 0 && lexem[last] == u'/') {
    const size_t before = lexem.find_last_not_of(u" \t", last - 1);
    if (before != String::npos && (lexem[before] == u'\n' || lexem[before] == u'\r')) lexem.resize(before);
  }
  lexem.resize(lexem.find_last_not_of(kBlanks) + 1);
  return seWith;
}

// --- Commands

void TOraScriptProcessor::CheckStatement(String& sql, int statementType, bool& omit) {
  TDAScriptProcessor::CheckStatement(sql, statementType, omit);
  switch (statementType) {
    case stConnect:
      Connect(sql);
      break;
    case stDisconnect:
      if (TCustomDAConnection* connection = FOwner.UsedConnection()) connection->Disconnect();
      break;
    case stDefine:
      Define(sql);
      break;
    case stExec: {
      TOraParser parser(sql);
      parser.OmitComment = true;
      parser.GetNextCode();
      sql = sql.substr(static_cast<size_t>(parser.CurrPos()));
      if (!sql.ends_with(u';')) sql += u';';
      sql = u"BEGIN\r\n" + sql + u"\r\nEND;";
      return;
    }
  }
  if (statementType >= stSkipped && statementType != stBlock) omit = true;
}

void TOraScriptProcessor::Connect(const String& sql) {
  auto* connection = dynamic_cast<TUniConnection*>(FOwner.UsedConnection());
  if (!connection) throw EDatabaseError(u"Connection is not defined");
  FOwner.ChangeSession([&] {
    TOraParser parser(sql);
    parser.OmitComment = true;
    parser.GetNextCode();
    String logon = Trim(StringView(sql).substr(static_cast<size_t>(parser.CurrPos())));
    if (logon.ends_with(u';')) logon.pop_back();  // of a line that was taken as a whole
    const TConnectString arguments = ParseConnectString(logon);
    connection->SetUsername(arguments.User);
    connection->SetPassword(arguments.Password);
    if (!arguments.Server.empty()) connection->SetServer(arguments.Server);  // else another user there
    const TOption* mode = connection->GetProvider().GetOptions(okConnection).FindOption(u"ConnectMode");
    connection->SpecificOptions.SetValue(mode->Name, mode->ValueToStr(int{arguments.ConnectMode}));
    connection->Connect();
  });
}

// define NAME = value
void TOraScriptProcessor::Define(const String& sql) {
  TOraParser parser(sql);
  parser.OmitBlank = false;
  parser.OmitComment = true;
  parser.Uppered = false;
  parser.QuotedString = true;
  String lexem;
  int code;
  const auto next = [&] { return code = parser.GetNext(lexem); };
  const auto skipBlanks = [&] {
    while (code == lcBlank) next();
  };
  const auto check = [&](bool isRight) {
    if (!isRight)
      throw Exception(Format(u"Invalid lexem \"%s\" at position %d in statement:\r\n%s", lexem,
                             parser.CurrPos() - static_cast<int64_t>(lexem.size()) + 1, sql));
  };
  const auto isWord = [&] { return code == lcIdent || code >= lxALL; };

  next();
  skipBlanks();
  next();  // behind DEFINE
  skipBlanks();
  check(isWord() || code == lcNumber);
  String name = lexem;
  next();
  if (isWord()) {  // a name such as 1st
    name += lexem;
    next();
  }
  skipBlanks();
  check(code == lxEqual);
  next();
  skipBlanks();
  String value;
  if (code == lcIdent && lexem.size() > 1 && lexem.front() == u'"' && lexem.back() == u'"')
    value = lexem.substr(1, lexem.size() - 2);
  else
    for (; code != lcEnd && code != lcBlank; next()) value += lexem;

  TMacros& macros = FOwner.Macros();
  TMacro* macro = macros.FindMacro(name);
  if (!macro) {
    macro = &static_cast<TMacro&>(*macros.Add());
    macro->Name = name;
  }
  macro->SetValue(value);
}

}  // namespace tervak
