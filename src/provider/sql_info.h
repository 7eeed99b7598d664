// A provider's rules for names in SQL text, and the tables and columns that a SELECT names.
#pragma once

#include "tervak/common/sql_parser.h"
#include "tervak/runtime/strings.h"

namespace tervak {

enum TIdentCase : uint8_t { icUpper, icLower, icMixed, icMixedCaseSensitive };

// The parts of a dotted name. Synonym and Flags are for the provider that follows the name.
struct TSQLObjectInfo {
  String Name, Schema, Catalog, DBLink, Synonym;
  uint8_t Flags = 0;
};
using TSQLObjectsInfo = std::vector<TSQLObjectInfo>;

struct TCRTableInfo {
  int Index = -1;     // in its list
  String TableName;   // may be qualified
  String TableAlias;  // or empty
};

// The tables of a SELECT in FROM order. Field descriptors point at the entries, which stay where they are
// until Clear.
class TCRTablesInfo {
 public:
  TCRTableInfo& Add(String name = {}, String alias = {});
  void Clear() {
    FItems.clear();
    FCountBeforeOthers = -1;
  }
  int Count() const { return static_cast<int>(FItems.size()); }
  TCRTableInfo& operator[](int index) const;  // "List index out of bounds (%d)"

  int IndexOf(StringView name) const;  // -1 = absent
  int IndexByAlias(StringView alias) const;
  TCRTableInfo* FindByNameAndAlias(StringView name, StringView alias) const;  // null when absent

  // FROM has something else, too: a query in brackets, a function. The first of them stands behind so many
  // tables.
  void AddOther() {
    if (!HasOthers()) FCountBeforeOthers = Count();
  }
  bool HasOthers() const { return FCountBeforeOthers >= 0; }
  int CountBeforeOthers() const { return FCountBeforeOthers; }

  void SetCaseSensitive(bool value) { FCaseSensitive = value; }

 private:
  bool Same(StringView a, StringView b) const { return FCaseSensitive ? a == b : AnsiSameText(a, b); }

  std::vector<std::unique_ptr<TCRTableInfo>> FItems;
  bool FCaseSensitive = false;
  int FCountBeforeOthers = -1;
};

// One item of a select list.
struct TCRColumnInfo {
  String Name;   // "*" for a star, empty for an expression
  String Table;  // what stood before the name
  String Expr;   // the text of an expression
  String Alias;
};
using TCRColumnsInfo = std::vector<TCRColumnInfo>;

// A column of a table, as the database knows it.
struct TCRTableColumn {
  String Name;
  String Default;        // the text of its default value
  bool IsInStar = true;  // "*" stands for it, too
};
using TCRTablesColumns = std::vector<std::vector<TCRTableColumn>>;  // of each table; none: nobody knows them

class TSQLInfo {
 public:
  // Without a parser class the two Parse operations fail an assertion.
  explicit TSQLInfo(TSQLParserClass parserClass = {}) : FParserClass(parserClass) {}
  virtual ~TSQLInfo() = default;

  virtual char16_t LeftQuote() const { return u'"'; }
  virtual char16_t RightQuote() const { return u'"'; }
  virtual TIdentCase IdentCase() const { return icMixed; }
  virtual bool ParamQuoteAllowed() const { return true; }  // generated parameter names may be quoted
  virtual bool IsParamNameAllowed(StringView /*name*/) const { return true; }  // be it in quotes
  virtual char16_t ParamMarker() const { return u':'; }
  virtual bool IsExecuteLexem(int /*code*/) const { return false; }  // starts a statement of kind 3
  virtual bool DetectReturning() const { return false; }             // INSERT and UPDATE may return values

  virtual String Quote(const String& name, char16_t left, char16_t right) const;
  String Quote(const String& name) const { return Quote(name, LeftQuote(), RightQuote()); }
  virtual String UnQuote(const String& name) const;
  virtual bool IsQuoted(StringView name) const;
  virtual bool QuotesNeeded(StringView name) const;
  String QuoteIfNeed(const String& name) const { return QuotesNeeded(name) ? Quote(name) : name; }

  // The form in which names compare and are written, each part of a dotted name alone. Both flags off: a
  // plain name gets the provider's case, one that needs quotes gets them, a quoted one stays.
  String NormalizeName(const String& value, bool quoteNames = false, bool unQuoteNames = false) const {
    return NormalizeName(value, LeftQuote(), RightQuote(), quoteNames, unQuoteNames);
  }
  virtual String NormalizeName(const String& value, char16_t left, char16_t right, bool quoteNames,
                               bool unQuoteNames) const;
  virtual void SplitObjectName(const String& name, TSQLObjectInfo& info) const;  // parts keep their quotes

  virtual void ParseTablesInfo(const String& sql, TCRTablesInfo& tables) const;  // adds to the list
  virtual void ParseColumnsInfo(const String& sql, TCRColumnsInfo& columns) const;

  String NamesFromList(const TStrings& list, bool normalize, StringView separator) const;
  void NamesToList(StringView text, TStrings& list, bool normalize) const;  // splits at "," and ";"

 protected:
  virtual bool FirstCharQuotesNeed(char16_t ch, TIdentCase identCase) const;
  virtual bool NextCharQuotesNeed(char16_t ch, TIdentCase identCase) const;
  virtual bool AliasAsAllowed() const { return true; }  // AS may stand before a table's alias
  // Called with the lexeme after a table's name, to take what else belongs to the name.
  virtual void ParseTableNameExtra(TSQLParser&, int& /*code*/, String& /*text*/, String& /*name*/) const {}

  Own<TSQLParser> MakeParser(const String& sql) const;
  TSQLParserClass FParserClass;

 private:
  void ParseTableList(TSQLParser& parser, int& code, String& text, bool nested, TCRTablesInfo& tables) const;
};

const TSQLInfo& DefaultSQLInfo();  // the base rules, without a parser class

}  // namespace tervak
