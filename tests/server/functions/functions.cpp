#include "server/functions/functions.h"

#include <algorithm>

#include "server/functions/function_call.h"

namespace tervak::standin {

namespace {

struct Binding {
  Context* context;
  void (*run)(Call&);
  unsigned flags;
};

void Run(sqlite3_context* c, int count, sqlite3_value** values) {
  auto* b = static_cast<Binding*>(sqlite3_user_data(c));
  Call call(c, count, values, b->context);
  if (!(b->flags & kTakesNulls) && call.AnyNull()) return call.PutNull();
  try {
    b->run(call);
  } catch (const std::exception& e) {
    sqlite3_result_error(c, e.what(), -1);
  }
}

const std::map<std::string_view, const NamedFunction*>& NamedFunctions() {
  static const auto all = [] {
    std::map<std::string_view, const NamedFunction*> functions;
    for (auto some : {TextFunctions(), NumberFunctions(), DateFunctions(), SessionFunctions()})
      for (auto& f : some) functions[f.info.name] = &f;
    return functions;
  }();
  return all;
}

}  // namespace

const FunctionInfo* FindFunction(const std::string& name) {
  auto found = NamedFunctions().find(name);
  return found == NamedFunctions().end() ? nullptr : &found->second->info;
}

std::string RegisteredName(const FunctionInfo& function) {
  std::string name = "o_" + std::string(function.name);
  std::replace(name.begin(), name.end(), '.', '_');
  return name;
}

void RegisterFunctions(sqlite3* db, Context* context) {
  auto add = [&](const std::string& name, int args, void (*run)(Call&), unsigned flags) {
    sqlite3_create_function_v2(db, name.c_str(), args,
                               SQLITE_UTF8 | (flags & kVaries ? 0 : SQLITE_DETERMINISTIC),
                               new Binding{context, run, flags}, Run, nullptr, nullptr,
                               [](void* b) { delete static_cast<Binding*>(b); });
  };
  for (auto some : {OperatorFunctions(), ColumnFunctions()})
    for (auto& f : some) add(f.name, f.args, f.run, f.flags);
  for (auto& [name, f] : NamedFunctions()) add(RegisteredName(f->info), -1, f->run, f->flags);
  RegisterAggregates(db);
  RegisterGeneratedRows(db);
}

}  // namespace tervak::standin
