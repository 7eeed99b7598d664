#pragma once

#include "tervak/universal/sql_formatter.h"

namespace tervak {

// The functions, literals and macros of universal SQL in Oracle's words.
class TOraSqlFormatter : public TUniSqlFormatter {
 public:
  TOraSqlFormatter();

 protected:
  String ProcessUnmappedFunction(const String& name, std::span<const String> args) const override;
};

}  // namespace tervak
