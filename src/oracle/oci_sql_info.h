// Oracle's rules for names in SQL.
#pragma once

#include "tervak/provider/sql_info.h"

namespace tervak {

class TOCISQLInfo : public TSQLInfo {
 public:
  using TSQLInfo::NormalizeName;
  using TSQLInfo::TSQLInfo;

  TIdentCase IdentCase() const override { return icUpper; }
  bool QuotesNeeded(StringView name) const override;
  // Reserved words are refused (ORA-01745). Most get quotes; no column may have these two in quotes.
  bool IsParamNameAllowed(StringView name) const override;
  // Every part of schema.name@link is treated alone.
  String NormalizeName(const String& value, char16_t left, char16_t right, bool quoteNames,
                       bool unQuoteNames) const override;
  void SplitObjectName(const String& name, TSQLObjectInfo& info) const override;

  // "package.procedure:2" is the second of its overloads. False when the text behind the ":" is no number;
  // the name is then the whole text.
  static bool ParseSPName(const String& fullName, String& name, int& overload);

 protected:
  bool NextCharQuotesNeed(char16_t ch, TIdentCase identCase) const override;
  bool AliasAsAllowed() const override { return false; }
  void ParseTableNameExtra(TSQLParser& parser, int& code, String& text, String& name) const override;

 private:
  String NormalizePart(const String& part, char16_t left, char16_t right, bool quoteNames,
                       bool unQuoteNames) const;
};

const TOCISQLInfo& OracleSQLInfo();  // reads SQL with TOraParser

String AtLink(const String& link);  // what follows a name in SQL: "@" and the database link, or nothing

}  // namespace tervak
