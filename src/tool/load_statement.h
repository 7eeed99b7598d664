// The statement that loads lines of text into a table: the columns that they fill, and how SQL makes a value of
// the text of each.
#pragma once

#include "tervak/components/params.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/task.h"
#include "tervak/universal/ora_dictionary.h"

namespace tervak {

// How the file writes the times of a column that has no format. Unload writes 2024-01-31[ 13:14:15[.123]], with
// " +02:00" behind it where the column has a zone; what does not look so is left to the server.
struct TTimeForm {
  bool Unloaded = false;  // else the server's
  bool HasSign = false;   // of a year before the first: -0044-03-15
  bool HasZone = false;
  bool HasFraction = false;  // in front of a zone, where the model must say so
  bool operator==(const TTimeForm&) const = default;
};
TTimeForm TimeFormOf(AnsiView text);

struct TLoadColumn {
  size_t Field;       // of the line
  String Name, Type;  // as in the dictionary; the type is "" when that does not tell
  String Sql, Bind;   // the column and its parameter in statements
  // Bytes that a value of a batch may have. A line with a longer one goes alone, and the parameter of that value
  // has then the type LongType; what is binary comes as hexadecimal text.
  size_t LongestInBatch;
  TFieldType LongType;
  bool GuessTimeForm;  // it holds times, and no format is given
  bool IsIdentity;     // the database numbers it, so that its values only find rows
  TTimeForm TimeForm = {};
  size_t Room = 32;  // bytes that its values have in the present batch

  // The statement and the batch are made for such a value.
  bool Takes(AnsiView field) const {
    return field.size() <= Room && (!GuessTimeForm || field.empty() || TimeFormOf(field) == TimeForm);
  }
  bool TakeTimeForm(AnsiView value);                // True: the statement changes
  void Put(AnsiView value, TDAParam& param) const;  // a line that goes alone
  bool IsFixed() const { return Type == u"CHAR" || Type == u"NCHAR"; }
  bool IsNational() const { return Type == u"NVARCHAR2" || Type == u"NCHAR" || Type == u"NCLOB"; }
};

class TLoadStatement {
 public:
  explicit TLoadStatement(const TTaskParams& params);

  // The columns with these names, or all of the table.
  void ChooseColumns(const std::vector<AnsiView>* names);
  std::vector<TLoadColumn> Columns;
  size_t FieldCount = 0;  // that a line has: those of columns that take no values are passed over

  // An insert; with an update key a block that inserts only where no row carries the line's key, and else gives
  // those rows the line's values.
  // `alone`: the fields of a line that is too long for a batch.
  String Sql(const std::vector<AnsiView>* alone = nullptr) const;
  String DeleteAllSql() const { return u"delete from " + FTableSql; }

  String Identity;  // the column GENERATED ALWAYS AS IDENTITY, if lines have a field for it
  String IdentitySql(StringView kind) const {  // see ora_dictionary.h
    return tervak::IdentitySql(FTableSql, Identity, kind);
  }

 private:
  String ValueSql(const TLoadColumn& column, bool isLong) const;
  String KeySql(const TLoadColumn& column, const String& value) const;  // the condition on the key

  TTableName FTable;
  String FTableSql, FUpdateKey, FDateFormat, FTimestampFormat;
};

}  // namespace tervak
