// Rewrites the escapes in universal SQL into a provider's dialect:
//   {fn UPPER(name)}                                    a function
//   {date '2024-01-31'} {time '...'} {timestamp '...'}  literals
//   {NAME} {NAME text}                                  a macro, followed by the text
//   {if NAME} ... {else} ... {endif}                    kept when the macro is defined; an empty name is
// A brace that no name follows is text.
#pragma once

#include <span>

#include "tervak/common/keyed_list.h"
#include "tervak/common/sql_parser.h"

namespace tervak {

class TUniSqlFormatter {
 public:
  struct TEntry {
    StringView Name, Text;
  };

  virtual ~TUniSqlFormatter() = default;

  void Expand(String& sql) const;
  bool IsMacroDefined(StringView name) const;

  TStrValueStringList UserMacros;  // names in upper case; they win over the provider's

 protected:
  // Functions are templates for Format; "__date", "__time" and "__timestamp" are those of the literals.
  TUniSqlFormatter(std::span<const TEntry> functions, std::span<const TEntry> macros, TSQLParserClass parser)
      : FFunctions(functions), FMacros(macros), FParserClass(parser) {}

  // For a name that is not in the table.
  virtual String ProcessUnmappedFunction(const String& name, std::span<const String> args) const;
  [[noreturn]] static void RaiseArgumentCount(StringView name);

 private:
  static const TEntry* Find(std::span<const TEntry> entries, StringView name);
  using TExpanding = std::vector<String>;  // the macros whose text is being rewritten

  String ParseText(const String& text, TExpanding& expanding) const;
  String Parse(TParser& parser, StringView end, bool enabled, TExpanding& expanding) const;
  String ProcessEscape(const String& name, const String& text, TExpanding& expanding) const;
  String ProcessFunction(const String& text) const;
  String ProcessLiteral(StringView kind, const String& text) const;
  String ProcessMacro(const String& name, const String& text, TExpanding& expanding) const;

  std::span<const TEntry> FFunctions, FMacros;
  TSQLParserClass FParserClass;
};

}  // namespace tervak
