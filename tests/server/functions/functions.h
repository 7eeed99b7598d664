// The functions that SQL may call, and the ones that translated statements need; all registered with SQLite.
#pragma once

#include <sqlite3.h>
#include <atomic>

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "server/values/values.h"

namespace tervak::standin {

// LOB values, kept by the session. An id is 8 bytes; a column holds the id of its value.
struct Lobs {
  virtual ~Lobs() = default;
  virtual std::string Create(Kind kind, std::string_view data, bool temporary) = 0;  // CLOB data is UTF-16
  virtual std::string Copy(std::string_view id) = 0;                                 // for a column
  virtual int64_t Size(std::string_view id) = 0;                                     // bytes
  virtual std::string Read(std::string_view id, int64_t offset, int64_t count) = 0;
  virtual void Write(std::string_view id, int64_t offset, std::string_view data) = 0;
  virtual void Trim(std::string_view id, int64_t size) = 0;
  virtual void Free(std::string_view id) = 0;  // temporary ones only
};

// What functions know of the session they run in.
struct Context {
  std::string user, schema;
  std::map<std::string, std::string> nls;
  int sid = 0;
  Lobs* lobs = nullptr;
  std::string module, action, clientIdentifier;
  std::string transactionId;
  void NeedTransactionId() {
    static std::atomic<int> last = 1000;
    if (transactionId.empty()) transactionId = "6.12." + std::to_string(++last);
  }
  std::vector<std::string> output;  // DBMS_OUTPUT
  std::string outputLine;           // that is not at its end yet
  std::string Nls(const std::string& name) const {
    auto found = nls.find(name);
    return found == nls.end() ? std::string() : found->second;
  }
  virtual ~Context() = default;
  virtual int64_t Sequence(const std::string& name, bool next) = 0;
  virtual Datum CallStored(const std::string& owner, const std::string& name,
                           const std::vector<Typed>& args) = 0;  // a function written in PL/SQL
  // An object whose LOBs are copies of its own, for a table.
  virtual std::string KeepLobs(std::string_view object, int type) = 0;
};

struct FunctionInfo {
  const char* name;
  const char* args;  // one letter each: n number, t text, d date, r raw, a any; upper case: may be missing;
                     // *: repeats
  char result;       // n t d r s, l CLOB, f BFILE, b condition, i INTERVAL DAY TO SECOND
  int chars;         // of a text result: its length, 0 that of the first argument
};
const FunctionInfo* FindFunction(const std::string& name);
std::string RegisteredName(const FunctionInfo& function);  // as SQLite knows it

void RegisterFunctions(sqlite3* db, Context* context);
void RegisterAggregates(sqlite3* db);
void RegisterGeneratedRows(sqlite3* db);  // the table function generated_rows(n)

// A value of one type as another; text uses the session's formats.
std::string ConvertValue(std::string_view value, Kind from, Kind to, Context& context);

}  // namespace tervak::standin
