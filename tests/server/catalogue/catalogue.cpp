#include "server/catalogue/catalogue.h"

namespace tervak::standin {

const ObjectPtr& Catalogue::ById(int id) const {
  auto found = byId.find(id);
  if (found == byId.end()) throw OraError(22303, "type not found");
  return found->second;
}

ObjectPtr Catalogue::Find(const std::string& owner, const std::string& name,
                          const std::string& schema) const {
  ObjectPtr o = Exact(owner.empty() ? schema : owner, name);
  if (!o && owner.empty()) o = Exact("PUBLIC", name);
  if (!o && owner.empty()) o = Exact("SYS", name);
  for (int i = 0; o && o->kind == "SYNONYM"; ++i) {
    if (i == 10) throw OraError(1775, "looping chain of synonyms");
    o = Exact(o->targetOwner, o->targetName);
  }
  return o;
}

ObjectPtr Catalogue::Find(const std::string& name, const std::string& schema) const {
  const size_t dot = name.find('.');
  return dot == std::string::npos ? Find("", name, schema)
                                  : Find(name.substr(0, dot), name.substr(dot + 1), schema);
}

bool Catalogue::Resolve(const std::string& name, const std::string& schema, Type& type) const {
  ObjectPtr o = Find(name, schema);
  if (!o || o->kind != "TYPE" || o->owner == "SYS") return false;
  if (type.kind != Kind::Ref) type = TypeOf(Kind::Object);
  type.object = o->id;
  return true;
}

}  // namespace tervak::standin
