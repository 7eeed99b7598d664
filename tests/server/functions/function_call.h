// What the files with SQL functions share.
#pragma once

#include <span>

#include "server/functions/functions.h"

namespace tervak::standin {

// The arguments and the result of one call.
class Call {
 public:
  Call(sqlite3_context* c, int count, sqlite3_value** values, Context* session)
      : context(*session), FContext(c), FCount(count), FValues(values) {}
  int Count() const { return FCount; }
  bool Null(int i) const { return i >= FCount || sqlite3_value_type(FValues[i]) == SQLITE_NULL; }
  bool AnyNull() const {
    for (int i = 0; i < FCount; ++i)
      if (Null(i)) return true;
    return false;
  }
  std::string_view Bytes(int i) const {
    if (Null(i)) return {};
    const void* p = sqlite3_value_blob(FValues[i]);
    return {static_cast<const char*>(p), static_cast<size_t>(sqlite3_value_bytes(FValues[i]))};
  }
  std::string Text(int i) const { return std::string(Bytes(i)); }
  Decimal Number(int i) const { return Decimal::FromWire(Bytes(i)); }
  int64_t Int(int i) const { return sqlite3_value_int64(FValues[i]); }
  Kind KindOf(int i) const { return static_cast<Kind>(Int(i)); }
  Moment Date(int i) const { return Moment::FromWire(Bytes(i)); }

  void Put(const Decimal& d) { PutBytes(d.Wire()); }
  void PutBytes(std::string_view b) { sqlite3_result_blob64(FContext, b.data(), b.size(), SQLITE_TRANSIENT); }
  void PutText(std::string_view t) {
    if (t.empty()) return sqlite3_result_null(FContext);
    sqlite3_result_text64(FContext, t.data(), t.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
  }
  void PutInt(int64_t v) { sqlite3_result_int64(FContext, v); }
  void PutArgument(int i) { sqlite3_result_value(FContext, FValues[i]); }
  void PutNull() { sqlite3_result_null(FContext); }

  Context& context;

 private:
  sqlite3_context* FContext;
  int FCount;
  sqlite3_value** FValues;
};

// How a function differs from most.
enum FunctionFlags : unsigned {
  kTakesNulls = 1,  // else its result is null when an argument is
  kVaries = 2       // the same arguments do not always give the same result
};

// One that statements may call by its name.
struct NamedFunction {
  FunctionInfo info;
  void (*run)(Call&);
  unsigned flags = 0;
};
std::span<const NamedFunction> TextFunctions();
std::span<const NamedFunction> NumberFunctions();
std::span<const NamedFunction> DateFunctions();
std::span<const NamedFunction> SessionFunctions();

// One that only translated statements call.
struct LocalFunction {
  const char* name;
  int args;  // -1: any number
  void (*run)(Call&);
  unsigned flags = 0;
};
std::span<const LocalFunction> OperatorFunctions();
std::span<const LocalFunction> ColumnFunctions();

Moment InSession(const Moment& utc, const Context& c);  // an instant in UTC, in the session's zone
std::string MomentWire(const Moment& m, Kind k);

}  // namespace tervak::standin
