#include "tervak/components/script_processor.h"

#include "tervak/components/script.h"

namespace tervak {

namespace {

// Whether the line, or the text, ends behind the last lexeme. The line break is read then.
bool TakeLineEnd(TSQLParser& parser) {
  String next;
  const int code = parser.GetNext(next);
  if (code == lcEnd || (code == lcBlank && next.find_first_of(u"\r\n") != String::npos)) return true;
  parser.Back();
  return false;
}

// The place of a statement with further text at its end.
void Extend(TStatementPlace& place, StringView text) {
  place.EndPos += static_cast<int64_t>(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    ++place.EndOffset;
    if (text[i] != u'\n' && (text[i] != u'\r' || text.substr(i + 1).starts_with(u'\n'))) continue;
    ++place.EndLine;
    place.EndOffset = -1;
  }
}

}  // namespace

// --- Splitting

Own<TSQLParser> TDAScriptProcessor::CreateParser(TParserInput script) const {
  while (!script.Text.empty() && script.Text.back() <= u' ') script.Text.pop_back();
  Own<TSQLParser> parser = GetParserClass().Make(std::move(script));
  parser->OmitBlank = false;
  parser->Uppered = false;
  parser->QuotedString = true;
  parser->TrackLinesInQuotes = true;
  return parser;
}

bool TDAScriptProcessor::ScanNext(TSQLParser& parser, TScriptStatement& statement) {
  for (bool more = true; more;) {
    more = ScanStatement(parser, statement);
    if (statement.Type != stEmpty && statement.Place.EndPos >= statement.Place.StartPos) return true;
  }
  return false;
}

// False when the text ended. What ended the statement is read and belongs to none.
bool TDAScriptProcessor::ScanStatement(TSQLParser& parser, TScriptStatement& statement) {
  const String& delimiter = FOwner.Delimiter();
  statement = {};
  BeforeScan();
  parser.KeepFrom(parser.CurrPos());
  TStatementPlace& place = statement.Place;
  bool atLineStart = true;
  char16_t previous = 0;  // the lexeme right before, when it is a single character
  for (String lexem;;) {
    const int code = ReadLexem(parser, lexem);
    if (code == lcEnd) return false;
    const TStatementPlace at{parser.PrevPos(),  parser.CurrPos() - 1, parser.PrevLine(),
                             parser.CurrLine(), parser.PrevCol(),     parser.CurrCol() - 1};

    const TEnding ending = EndsStatement(code, lexem);
    if (ending == seBefore) return true;
    if (ending == seNone && code != lcString && !IsBlockStatement(statement.Type)) {
      if (lexem == delimiter) return true;
      if (delimiter.size() == 2 && previous == delimiter[0] && lexem == StringView(delimiter).substr(1)) {
        --place.EndPos;
        --place.EndOffset;
        return true;
      }
    }
    const bool beginsLine = SlashAfterBlanks() ? atLineStart : at.StartOffset == 0;
    if (code == lxSlash && beginsLine && TakeLineEnd(parser)) return true;

    const bool begins = statement.Type == stEmpty;
    GetStatementType(code, statement.Type);
    if (code != lcBlank && code != lcComment)
      atLineStart = false;
    else if (at.EndLine > at.StartLine)
      atLineStart = true;
    previous = code != lcBlank && lexem.size() == 1 ? lexem[0] : u'\0';

    if (ending == seWith) {
      Extend(place, lexem);
      return true;
    }
    if (begins) {
      place = at;
      parser.KeepFrom(at.StartPos);
    } else {
      place.EndPos = at.EndPos;
      place.EndLine = at.EndLine;
      place.EndOffset = at.EndOffset;
    }
  }
}

void TDAScriptProcessor::GetStatementType(int code, int& statementType) {
  if (code == lcBlank) return;
  if (statementType == stEmpty)
    statementType = code == lcComment ? stComment : stOther;
  else if (statementType == stComment && code != lcComment)
    statementType = stOther;
}

void TDAScriptProcessor::Parse(TDAStatements& statements) {
  const Own<TSQLParser> parser = CreateParser(statements.Text());
  statements.BeginUpdate();
  for (TScriptStatement statement; ScanNext(*parser, statement);) {
    auto& item = static_cast<TDAStatement&>(*statements.Add());
    item.StatementType = statement.Type;
    item.Place = statement.Place;
  }
  statements.EndUpdate();
}

// --- Running

void TDAScriptProcessor::Reset() {
  FParser = nullptr;
  FNextStatement = 0;
}

void TDAScriptProcessor::Open(TParserInput script) {
  const TLock lock(FOwner.FLock);
  FParser = CreateParser(std::move(script));
}

bool TDAScriptProcessor::ReadNext(TScriptStatement& statement) {
  const TLock lock(FOwner.FLock);
  if (!FParser) FParser = CreateParser(FOwner.FSQL.Text());
  if (!ScanNext(*FParser, statement)) {
    Reset();
    return false;
  }
  statement.SQL = FParser->CopyText(statement.Place.StartPos, statement.Place.EndPos + 1);
  return true;
}

bool TDAScriptProcessor::ExecuteNext() {
  const TLock lock(FOwner.FLock);
  if (!FParser && FOwner.FStatements && FOwner.FStatements->Count()) return ExecuteParsed();
  TScriptStatement statement;
  if (!ReadNext(statement)) return false;
  FOwner.GoTo(statement.Place);
  if (!ExecuteSQL(std::move(statement.SQL), statement.Type, false, nullptr)) Reset();
  return FParser != nullptr;  // a handler may have changed the script, too
}

bool TDAScriptProcessor::ExecuteParsed() {
  const int index = FNextStatement;
  if (index >= static_cast<int>(FOwner.FStatements->Count())) {
    FNextStatement = 0;
    return false;
  }
  FNextStatement = index + 1;
  const TDAStatement& statement = FOwner.FStatements->GetItem(index);
  FOwner.GoTo(statement.Place);
  const std::shared_ptr<TDAParams> params = statement.Params;  // the statement may go while it runs
  if (!ExecuteSQL(statement.GetSQL(), statement.StatementType, statement.Omit, params.get())) Reset();
  return FNextStatement == index + 1;
}

bool TDAScriptProcessor::ExecuteSQL(String sql, int statementType, bool omit, const TDAParams* params) {
  if (sql.empty()) return true;
  sql = FOwner.FMacros.Expand(sql);
  if (FOwner.BeforeExecute) FOwner.BeforeExecute(FOwner, sql, omit);
  if (omit) return true;
  if (FOwner.Destroying()) return false;
  const bool goOn = FOwner.Guard(sql, [&] {
    CheckStatement(sql, statementType, omit);
    if (omit) return;
    FOwner.CheckSession();
    FOwner.ExecuteStatement(sql, params);
  });
  if (!omit && FOwner.AfterExecute) FOwner.AfterExecute(FOwner, sql);
  return goOn;
}

void TDAScriptProcessor::CheckStatement(String&, int statementType, bool& omit) {
  if (statementType == stComment) omit = true;
}

}  // namespace tervak
