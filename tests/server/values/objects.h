// Values of object types as the tables keep them: the number of parts (4 bytes; with bit 80000000 the type's id
// follows, for values of a type under the column's), then each part's length plus
// one (4 bytes; 0: null) and its bytes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "server/values/values.h"

namespace tervak::standin {

std::string Pack(const std::vector<Datum>& parts, int subtype = 0);
std::vector<Datum> Unpack(std::string_view value);
// The type of a value whose column has another one; 0 when it is the column's own.
int SubtypeOf(std::string_view value);

std::string MakeRef(int table, int64_t row);
// The row in this table; -1 when the REF leads elsewhere.
int64_t RowOfRef(std::string_view ref, int table);

// The 16 bytes by which clients know a type; 0 is XMLTYPE, -1 ANYDATA.
std::string TypeId(int type);
int TypeOfId(std::string_view id);  // raises when it is none

// The type of a value as ANYDATA reports it, by the end of CONVERT... or ACCESS...
std::string AnyTypeName(const std::string& function);

}  // namespace tervak::standin
