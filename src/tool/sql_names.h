// Names and values in SQL, and tables as one types them: emp, scott.emp, "Mixed", hr."my table".
//
// Names go by the rules of SQL: one in double quotes stands for exactly itself, a plain one for its upper case.
// A name that SQL would not take as it stands (my table, _x) needs no quotes here.
#pragma once

#include "tervak/runtime/text.h"

namespace tervak {

struct TTableName {
  // `owner` is whose table it is when the text does not tell.
  TTableName(StringView typed, const String& owner);

  String Owner, Table;  // as typed

  String DictionaryOwner() const;
  String DictionaryTable() const;
  String Sql(const String& user = {}) const;  // owner.table; the table alone when `user` owns it
};

// For names of columns too.
String DictionaryName(const String& typed);    // as the dictionary spells it
String SqlNameOf(const String& typed);         // as typed, in quotes where SQL needs them
String SqlName(const String& dictionaryName);  // that names exactly this, whatever its case and words

String SqlLiteral(const String& text);  // in single quotes, inner ones doubled

}  // namespace tervak
