#include "tervak/common/sql_text.h"

#include "tervak/runtime/text.h"

namespace tervak {

namespace {

bool IsBlank(char16_t c) { return c <= ' '; }

// Behind a keyword, and behind one blank when there is one.
int64_t BehindKeyword(const String& sql, int64_t position) {
  const auto index = static_cast<size_t>(position);
  return index < sql.size() && IsBlank(sql[index]) ? position + 1 : position;
}

// Behind these a word is an operand, even one that otherwise begins a clause.
bool WantsOperand(int code, StringView lexem) {
  switch (code) {
    case lcSymbol:
      return lexem != u"}";  // which ends a macro, that is an operand itself
    case lxComma:
    case lxDot:
    case lxEqual:
    case lxSlash:
    case lxAsterisk:
    case lxColon:
    case lxAND:
    case lxBY:
    case lxCASE:
    case lxELSE:
    case lxHAVING:
    case lxNOT:
    case lxON:
    case lxOR:
    case lxTHEN:
    case lxWHEN:
    case lxWHERE:
      return true;
  }
  return false;
}

// Reads lexemes and knows for each whether it stands outside brackets, and whether it names a macro.
struct TReader {
  TSQLParser& Parser;
  StringView Macro;
  String Lexem;
  int Code = lcBlank, PrevCode = lcBlank;
  bool IsOperand = false;
  int Depth = 0;  // before this lexeme
  bool NamesMacro = false;

  bool Next() {
    PrevCode = Code;
    if (Code != lcComment) IsOperand = WantsOperand(Code, Lexem);
    if (Code == lxLeftBracket) ++Depth;
    if (Code == lxRightBracket) --Depth;
    NamesMacro = !Macro.empty() && Code != lcString && Lexem == Macro;
    Code = Parser.GetNext(Lexem);
    return Code != lcEnd;
  }
  bool IsClause() const { return Depth == 0 && !IsOperand && Parser.IsClauseLexem(Code); }
};

struct TWhereClause {
  int64_t Before = -1;   // behind the lexeme before WHERE
  int64_t Keyword = -1;  // behind WHERE; -1 = there is none
  int64_t End = -1;      // behind the last lexeme of the condition, or of what a WHERE would follow
  bool AfterComment = false;
};

// False without a SELECT.
bool FindWhere(const String& sql, TSQLParserClass parserClass, bool omitComment, StringView macro,
               TWhereClause& where) {
  const auto parser = parserClass.Make(sql);
  parser->OmitComment = omitComment;
  if (!parser->ToSelect()) return false;
  bool fromSeen = false;
  TReader reader{*parser, macro, {}};
  while (reader.Next()) {
    if (reader.Depth != 0) continue;
    if (reader.Code == lxWHERE && !reader.NamesMacro) {
      where.Before = parser->PrevPos();
      where.Keyword = parser->CurrPos();
    } else if (reader.Code == lxFROM && !reader.NamesMacro) {
      fromSeen = true;
    } else if (fromSeen && reader.Code != lxWHERE && reader.IsClause()) {
      break;
    }
  }
  where.AfterComment = reader.PrevCode == lcComment;
  const bool beforeSemicolon = reader.Code == lcEnd && reader.PrevCode == lxSemicolon;
  where.End = beforeSemicolon ? parser->PrevPrevPos() : parser->PrevPos();
  return true;
}

bool HasOr(const String& condition, TSQLParserClass parserClass) {
  const auto parser = parserClass.Make(condition);
  return parser->ToLexem({lxOR}) == lxOR;
}

// So that a line comment at its end, if there is one, does not reach into what follows.
String Closed(const String& condition) {
  return condition.find(u"--") == String::npos ? condition : condition + u"\r\n";
}

// Where a condition goes: `Insert` is the position (from 0) to put `Text` at, and `Open`, when it is not -1,
// the one to put a "(" at afterwards.
struct TWhereInsert {
  int64_t Open = -1;
  int64_t Insert = -1;  // -1 = no SELECT
  String Text;
};

TWhereInsert GetWhereInsertPos(const String& sql, const String& condition, TSQLParserClass parser,
                               bool omitComment, StringView macro) {
  TWhereClause where;
  if (!FindWhere(sql, parser, omitComment, macro, where)) return {};
  TWhereInsert result{-1, where.End, {}};
  if (where.Keyword < 0) {
    result.Text = u"\r\nWHERE " + Closed(condition) + u" ";
    return result;
  }
  const int64_t start = BehindKeyword(sql, where.Keyword);
  if (where.End <= start) {
    result.Text = u" " + Closed(condition);
    return result;
  }
  result.Open = start;
  result.Text = where.AfterComment ? u"\r\n) AND " : u") AND ";
  result.Text += HasOr(condition, parser) ? u"(" + Closed(condition) + u")" : Closed(condition);
  result.Text += u" ";
  return result;
}

// Behind ORDER: reads BY or SIBLINGS BY.
bool PassOrderBy(TSQLParser& parser) {
  int code = parser.GetNextCode();
  if (SameText(parser.Lexem(), u"SIBLINGS")) code = parser.GetNextCode();
  return code == lxBY;
}

// Puts `text` in the place of [from, to) and keeps it apart from what follows.
String Replaced(const String& sql, int64_t from, int64_t to, StringView text) {
  String result = sql.substr(0, static_cast<size_t>(from));
  result += text;
  const auto rest = static_cast<size_t>(to);
  if (rest < sql.size() && !IsBlank(sql[rest]) && sql[rest] != ';' && sql[rest] != ')') result += u' ';
  return result.append(sql, rest);
}

// In front of a clause that is added: a line of its own in a text of several lines.
String NewClauseBreak(const String& sql, int64_t position) {
  return StringView(sql).substr(0, static_cast<size_t>(position)).find(u'\r') != StringView::npos ? u"\r\n "
                                                                                                  : u"";
}

}  // namespace

String AsTable(const String& sql, TSQLParserClass parserClass) {
  const auto parser = parserClass.Make(sql);
  parser->OmitComment = true;
  size_t end = 0;
  for (int code; (code = parser->GetNextCode()) != lcEnd;)
    if (code != lxSemicolon) end = static_cast<size_t>(parser->CurrPos());
  return u"SELECT * FROM (\r\n" + sql.substr(0, end) + u"\r\n)";
}

bool IsSetQuery(const String& sql, TSQLParserClass parserClass) {
  const auto parser = parserClass.Make(sql);
  parser->OmitComment = true;
  TReader reader{*parser, {}, {}};
  if (!reader.Next() || reader.Code == lxLeftBracket) return reader.Code == lxLeftBracket;
  if (reader.Code != lxSELECT && reader.Code != lxWITH) return false;
  while (reader.Next())
    if (reader.IsClause() && TSQLParser::IsSetOperator(reader.Code)) return true;
  return false;
}

String GetClause(const String& sql, TSQLParserClass parserClass, bool omitComment, int clause,
                 StringView macro) {
  const auto parser = parserClass.Make(sql);
  parser->OmitComment = omitComment;
  if (!parser->ToSelect()) return {};
  int64_t start = -1;
  bool fromSeen = false;  // before it a clause's word is a column, or belongs to WITHIN GROUP
  TReader reader{*parser, macro, {}};
  while (reader.Next()) {
    fromSeen |= reader.Depth == 0 && reader.Code == lxFROM && !reader.NamesMacro;
    if (reader.Depth == 0 && reader.Code == clause) {
      if (!reader.NamesMacro) start = BehindKeyword(sql, parser->CurrPos());
    } else if (fromSeen && reader.IsClause()) {
      parser->Back();
      break;
    }
  }
  return start < 0 ? String() : parser->CopyText(start, parser->CurrPos());
}

String GetOrderBy(const String& sql, TSQLParserClass parserClass) {
  const auto parser = parserClass.Make(sql);
  parser->OmitComment = true;
  if (!parser->ToSelect() || parser->ToLexem(lxORDER, true) != lxORDER || !PassOrderBy(*parser)) return {};
  const int64_t start = parser->CurrPos();
  TReader reader{*parser, {}, {}};
  while (reader.Next()) {
    if (!reader.IsClause()) continue;
    parser->Back();
    break;
  }
  return Trim(parser->CopyText(start, parser->CurrPos()));
}

String AddWhere(const String& sql, const String& condition, TSQLParserClass parser, bool omitComment,
                StringView macro) {
  if (Trim(condition).empty()) return sql;
  if (IsSetQuery(sql, parser)) return AddWhere(AsTable(sql, parser), condition, parser, omitComment, macro);
  const TWhereInsert where = GetWhereInsertPos(sql, condition, parser, omitComment, macro);
  if (where.Insert < 0) return sql;
  String result = sql;
  result.insert(static_cast<size_t>(where.Insert), where.Text);
  if (where.Open >= 0) result.insert(static_cast<size_t>(where.Open), 1, u'(');
  return result;
}

String SetWhere(const String& sql, const String& condition, TSQLParserClass parser, bool omitComment) {
  const bool remove = Trim(condition).empty();
  if (IsSetQuery(sql, parser))
    return remove ? sql : SetWhere(AsTable(sql, parser), condition, parser, omitComment);
  TWhereClause where;
  if (!FindWhere(sql, parser, omitComment, {}, where)) return sql;
  if (where.Keyword >= 0)
    return remove ? Replaced(sql, where.Before, where.End, u"")
                  : Replaced(sql, where.Keyword, where.End, u" " + Closed(condition));
  if (remove) return sql;
  const String lineBreak = where.AfterComment ? u"\r\n" : NewClauseBreak(sql, where.End);
  return Replaced(sql, where.End, where.End, lineBreak + u" WHERE " + Closed(condition));
}

String SetOrderBy(const String& sql, const String& fields, TSQLParserClass parserClass) {
  const String list = StringReplace(fields, u";", u",");
  const bool remove = Trim(list).empty();
  const auto parser = parserClass.Make(sql);
  parser->OmitComment = true;
  if (!parser->ToSelect())  // or all of it in brackets
    return remove || !IsSetQuery(sql, parserClass)
               ? sql
               : SetOrderBy(AsTable(sql, parserClass), fields, parserClass);

  int64_t before = -1, start = -1;  // behind the lexeme before ORDER, and behind BY
  TReader reader{*parser, {}, {}};
  while (reader.Next()) {
    if (start < 0 && reader.IsClause() && reader.Code == lxORDER) {
      before = parser->PrevPos();
      if (!PassOrderBy(*parser)) return sql;
      start = parser->CurrPos();
      reader.Code = lxBY;
    } else if (reader.IsClause() && parser->CompareClauses(reader.Code, lxORDER) == 1) {
      break;
    } else if (start >= 0 && reader.Depth == 0 && reader.Code == lxFOR) {
      break;
    }
  }
  const bool beforeSemicolon = reader.Code == lcEnd && reader.PrevCode == lxSemicolon;
  const int64_t end = beforeSemicolon ? parser->PrevPrevPos() : parser->PrevPos();
  if (start >= 0) return remove ? Replaced(sql, before, end, u"") : Replaced(sql, start, end, u" " + list);
  return remove ? sql : Replaced(sql, end, end, NewClauseBreak(sql, end) + u" ORDER BY " + list);
}

}  // namespace tervak
