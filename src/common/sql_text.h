// Reads and rewrites the clauses of the first SELECT in a text (behind WITH: the main SELECT). A text
// without a SELECT gives "" or stays as it is. The result of a set query is a table to what is added: the
// whole query moves into brackets.
//
// `macro` is the lexeme that begins a macro, such as "&": a keyword right behind it names a macro, not a
// clause. Conditions and lists are SQL by design and go into the text as they are.
#pragma once

#include "tervak/common/sql_parser.h"

namespace tervak {

// Whether a query is made of others: with UNION and the like, or in brackets as a whole.
bool IsSetQuery(const String& sql, TSQLParserClass parser);

// "SELECT * FROM (query)"
String AsTable(const String& sql, TSQLParserClass parser);

String GetClause(const String& sql, TSQLParserClass parser, bool omitComment, int clause, StringView macro);
inline String GetFrom(const String& sql, TSQLParserClass parser, bool omitComment, StringView macro) {
  return GetClause(sql, parser, omitComment, lxFROM, macro);
}
inline String GetWhere(const String& sql, TSQLParserClass parser, bool omitComment, StringView macro) {
  return GetClause(sql, parser, omitComment, lxWHERE, macro);
}
String GetOrderBy(const String& sql, TSQLParserClass parser);

// Adds to the WHERE clause with AND, or makes one.
String AddWhere(const String& sql, const String& condition, TSQLParserClass parser, bool omitComment,
                StringView macro);
// Replace the clause; an empty text removes it. The fields are separated by "," or ";".
String SetWhere(const String& sql, const String& condition, TSQLParserClass parser, bool omitComment);
String SetOrderBy(const String& sql, const String& fields, TSQLParserClass parser);

}  // namespace tervak
