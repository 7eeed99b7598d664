// The heads of stored procedures and functions, of their own or in a package, for whoever describes them.
#pragma once

#include <vector>

#include "server/catalogue/catalogue.h"
#include "server/language/syntax.h"

namespace tervak::standin {

struct Subprogram {
  Variable header;   // a function's type is its result
  int overload = 0;  // from 1; 0 for a single one
};
// Those that the object holds; none when it is no subprogram or package.
std::vector<Subprogram> SubprogramsOf(const Catalogue& catalogue, const Object& object);

struct Argument {
  Variable argument;  // without a name: the result, or the element of a table
  int overload, position, level;
};
// A function's result is the one at position 0, and the element of a table follows it one level up. A subprogram
// without any has one without a type.
std::vector<Argument> ArgumentsOf(const std::vector<Subprogram>& subprograms);

// As DBMS_DESCRIBE numbers data types.
int DescribedType(const Catalogue& catalogue, const Type& type);

}  // namespace tervak::standin
