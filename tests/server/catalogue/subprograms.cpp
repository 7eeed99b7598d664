#include "server/catalogue/subprograms.h"
#include "server/language/parser.h"

#include <map>

namespace tervak::standin {

namespace {

// T.C%TYPE and created types; others stay without a type.
void Resolve(const Catalogue& c, const std::string& schema, Variable& v) {
  if (v.like.empty() || v.type.kind == Kind::Table) return;
  if (v.like.back() != '%') {
    c.Resolve(v.like, schema, v.type);
    return;
  }
  const std::string name = v.like.substr(0, v.like.size() - 1);
  const size_t dot = name.rfind('.');
  if (dot == std::string::npos) return;
  const std::string table = name.substr(0, dot);
  const size_t owner = table.find('.');
  ObjectPtr o = owner == std::string::npos ? c.Find("", table, schema)
                                           : c.Find(table.substr(0, owner), table.substr(owner + 1), schema);
  if (const Column* column = o ? o->Find(name.substr(dot + 1)) : nullptr) v.type = column->type;
}

}  // namespace

// Those of one name are told apart by numbers.
static void NumberOverloads(std::vector<Subprogram>& all) {
  std::map<std::string, std::vector<Subprogram*>> byName;
  for (auto& s : all) byName[s.header.name].push_back(&s);
  for (auto& [name, same] : byName)
    for (size_t i = 0; same.size() > 1 && i < same.size(); ++i) same[i]->overload = static_cast<int>(i) + 1;
}

using Tables = std::map<std::string, Type>;  // elements of the table types that a package declares

static void AddTable(Parser& p, Tables& tables) {
  const Variable t = p.ParseTypeDeclaration();
  tables[t.name] = t.element;
}

// PACKAGE.TYPE, also with a schema.
static void ResolveTable(const Catalogue& catalogue, const std::string& schema, Variable& v) {
  const size_t dot = v.like.rfind('.');
  if (dot == std::string::npos) return;
  const ObjectPtr o = catalogue.Find(v.like.substr(0, dot), schema);
  if (!o || o->kind != "PACKAGE") return;
  Tables tables;
  Parser p(o->text);
  p.FPlsql = true;
  while (!p.AtEnd())
    if (p.Accept("TYPE"))
      AddTable(p, tables);
    else
      p.Take();
  if (const auto t = tables.find(v.like.substr(dot + 1)); t != tables.end())
    v.type = TypeOf(Kind::Table), v.element = t->second;
}

std::vector<Subprogram> SubprogramsOf(const Catalogue& catalogue, const Object& o) {
  std::vector<Subprogram> found;
  const bool package = o.kind == "PACKAGE", type = o.kind == "TYPE";
  if (!package && !type && o.kind != "PROCEDURE" && o.kind != "FUNCTION") return found;
  Parser p(o.text);
  p.FPlsql = true;
  Tables tables;
  auto addHead = [&] {
    Subprogram s{p.ParseHead()};
    for (auto& v : s.header.parameters) {
      if (auto t = tables.find(v.like); t != tables.end())
        v.type = TypeOf(Kind::Table), v.element = t->second;
      Resolve(catalogue, o.owner, v);
      if (v.type.kind == Kind::Null) ResolveTable(catalogue, o.owner, v);
    }
    Resolve(catalogue, o.owner, s.header);
    found.push_back(std::move(s));
  };
  while (type && !p.AtEnd()) {
    const bool member = p.Take().text == "MEMBER";
    addHead();
    p.Expect(";");
    if (!member) continue;
    Variable self;
    self.name = "SELF";
    self.type = TypeOf(Kind::Object);
    self.type.object = o.id;
    auto& parameters = found.back().header.parameters;
    parameters.insert(parameters.begin(), self);
  }
  if (!package) {
    if (!type) addHead();
    return found;
  }
  p.Take();
  p.ParseTableName();
  if (!p.Accept("IS")) p.Expect("AS");
  while (!p.Is("END")) {
    if (p.Accept("TYPE")) {
      AddTable(p, tables);
    } else {
      addHead();
    }
    p.Expect(";");
  }
  NumberOverloads(found);
  return found;
}

std::vector<Argument> ArgumentsOf(const std::vector<Subprogram>& subprograms) {
  std::vector<Argument> rows;
  for (auto& [header, overload] : subprograms) {
    if (header.type.kind != Kind::Null) {
      Variable result = header;
      result.name.clear();
      result.mode = 1;
      rows.push_back({result, overload, 0, 0});
    }
    int position = 0;
    for (auto& p : header.parameters) {
      rows.push_back({p, overload, ++position, 0});
      if (p.type.kind != Kind::Table) continue;
      Variable element;
      element.type = p.element;
      rows.push_back({element, overload, 1, 1});
    }
    if (header.type.kind == Kind::Null && header.parameters.empty()) rows.push_back({{}, overload, 1, 0});
  }
  return rows;
}

int DescribedType(const Catalogue& catalogue, const Type& type) {
  static const std::map<Kind, int> codes = {
      {Kind::Varchar, 1},      {Kind::Number, 2},         {Kind::Long, 8},          {Kind::Rowid, 11},
      {Kind::Date, 12},        {Kind::Raw, 23},           {Kind::LongRaw, 24},      {Kind::Xml, 58},
      {Kind::Any, 58},         {Kind::Char, 96},          {Kind::BinaryFloat, 100}, {Kind::BinaryDouble, 101},
      {Kind::Cursor, 102},     {Kind::Ref, 110},          {Kind::Clob, 112},        {Kind::Blob, 113},
      {Kind::Bfile, 114},      {Kind::Timestamp, 180},    {Kind::TimestampTz, 181}, {Kind::IntervalYm, 182},
      {Kind::IntervalDs, 183}, {Kind::TimestampLtz, 231}, {Kind::Table, 251},       {Kind::Boolean, 252}};
  if (type.kind == Kind::Object) {
    const int limit = catalogue.ById(type.object)->limit;
    return limit < 0 ? 121 : limit == 0 ? 122 : 123;  // object, nested table, VARRAY
  }
  auto code = codes.find(type.kind);
  return code == codes.end() ? 0 : code->second;
}

}  // namespace tervak::standin
