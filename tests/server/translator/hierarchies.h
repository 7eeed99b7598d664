// CONNECT BY: the rows come from a recursive query that walks down from the first ones.
#pragma once

#include "server/translator/translator.h"

namespace tervak::standin {

struct Translator::Hierarchy {
  Translator& t;
  const Select& select;
  Scope& scope;            // of the query; gets what LEVEL stands for
  std::string order = {};  // parents before their children

  // What the query reads instead of `from`.
  std::string Emit(const std::string& from);

 private:
  std::string Counted(const std::string& from, const std::string& name);
  std::string Walked(const std::string& from, const std::string& name);
};

}  // namespace tervak::standin
