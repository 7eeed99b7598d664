// SQLite's errors as the server's own.
#include <algorithm>

#include "server/engine/engine.h"

namespace tervak::standin {

namespace {

// "OWNER.TABLE.COLUMN, OWNER.TABLE.COLUMN", as SQLite names what is not unique, to the constraint's or index's name.
std::string UniqueName(const Catalogue& catalogue, const std::string& what) {
  std::vector<std::string> columns;
  std::string owner, table;
  for (size_t at = 0; at < what.size();) {
    const size_t end = std::min(what.find(", ", at), what.size());
    const std::string one = what.substr(at, end - at);
    const size_t a = one.find('.'), b = one.find('.', a + 1);
    if (b == std::string::npos) return what;
    owner = one.substr(0, a);
    table = one.substr(a + 1, b - a - 1);
    columns.push_back(one.substr(b + 1));
    at = end + 2;
  }
  if (ObjectPtr o = catalogue.Exact(owner, table))
    for (auto& k : o->constraints)
      if ((k.type == 'P' || k.type == 'U') && k.columns == columns) return owner + "." + k.name;
  for (auto& [key, o] : catalogue.objects)
    if (o->kind == "INDEX" && o->unique && o->targetOwner == owner && o->targetName == table &&
        o->indexColumns == columns)
      return o->owner + "." + o->name;
  return what;
}

// SQLite does not tell which key it was: a child table lacks its parent, and others have children.
[[noreturn]] void RaiseForeign(const Catalogue& catalogue, const Object* table) {
  auto raise = [](int code, const Object& o, const Constraint& k, const char* what) {
    throw OraError(code, "integrity constraint (" + o.owner + "." + k.name + ") violated - " + what);
  };
  if (!table) Raise(2291);
  for (auto& k : table->constraints)
    if (k.type == 'R') raise(2291, *table, k, "parent key not found");
  for (auto& [key, o] : catalogue.objects)
    for (auto& k : o->constraints)
      if (k.type == 'R' && k.refOwner == table->owner && k.refTable == table->name)
        raise(2292, *o, k, "child record found");
  Raise(2291);
}

// "KIND constraint failed: what"
void RaiseConstraint(const std::string& message, const Catalogue& catalogue, const Object* table) {
  const size_t colon = message.find(": ");
  const std::string what = colon == std::string::npos ? "" : message.substr(colon + 2);
  if (message.starts_with("NOT NULL")) {
    std::string name = "\"";
    for (char c : what) name += c == '.' ? "\".\"" : std::string(1, c);
    throw OraError(1400, "cannot insert NULL into (" + name + "\")");
  }
  if (message.starts_with("CHECK")) throw OraError(2290, "check constraint (" + what + ") violated");
  if (message.starts_with("UNIQUE"))
    throw OraError(1, "unique constraint (" + UniqueName(catalogue, what) + ") violated");
  if (message.starts_with("FOREIGN")) RaiseForeign(catalogue, table);
}

}  // namespace

void Engine::Fail(const Object* table) {
  const std::string message = sqlite3_errmsg(FDb);
  const int code = sqlite3_errcode(FDb) & 0xff;
  if (code == SQLITE_INTERRUPT) Raise(1013);
  if (code == SQLITE_BUSY || code == SQLITE_LOCKED) Raise(Interrupted() ? 1013 : FNoWait ? 54 : 30006);
  if (message.starts_with("ORA-"))  // of one of our functions
    throw OraError(atoi(message.c_str() + 4),
                   message.substr(std::min(message.size(), message.find(": ") + 2)));
  if (code == SQLITE_CONSTRAINT) RaiseConstraint(message, *FDatabase->Current(), table);
  throw OraError(600, "internal error code, arguments: [" + message + "]");
}

}  // namespace tervak::standin
