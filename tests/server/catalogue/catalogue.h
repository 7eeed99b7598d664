// What the schemas hold. A catalogue is never changed: DDL makes a new one, and sessions keep the one they
// use.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "server/values/values.h"

namespace tervak::standin {

// GENERATED ALWAYS, BY DEFAULT or BY DEFAULT ON NULL AS IDENTITY
enum class Identity { None, Always, ByDefault, OnNull };

struct Column {
  std::string name;
  Type type;
  std::string defaultText = {};
  std::string formula = {};  // of a virtual one
  Identity identity = Identity::None;
};

struct Constraint {
  std::string name;
  char type = 'C';  // P, U, R, C
  std::vector<std::string> columns;
  std::string refOwner, refTable, refName;
  std::vector<std::string> refColumns;
  std::string condition;
  std::string deleteRule;
  bool notNull = false;  // a C constraint that only says so
  bool generated = false;
  bool enabled = true, validated = true;
};

struct Object {
  std::string owner, name;
  std::string kind;  // as ALL_OBJECTS.OBJECT_TYPE has it
  int id = 0;
  Moment created, changed;
  std::vector<Column> columns;
  std::vector<Constraint> constraints;
  std::string text;                           // view: its query; procedures: their source
  std::string targetOwner, targetName, link;  // synonym; index: its table
  std::vector<std::string> indexColumns;
  bool unique = false;
  int limit = -1;     // type: of a VARRAY its most elements, 0 of a nested table, -1 of an object type
  int super = 0;      // type: the id of the one that it is UNDER
  bool final = true;  // type: none may be under it
  int rowType = 0;    // table: the type of its rows, when they are objects
  bool valid = true;
  std::string comment;
  std::map<std::string, std::string> columnComments;

  std::string Table() const { return owner + "." + name; }  // the name of its SQLite table
  const Column* Find(const std::string& column) const {
    for (auto& c : columns)
      if (c.name == column) return &c;
    return nullptr;
  }
};
using ObjectPtr = std::shared_ptr<const Object>;

struct Catalogue {
  std::map<std::pair<std::string, std::string>, ObjectPtr> objects;  // by owner and name; indexes as well
  std::map<int, ObjectPtr> byId;
  std::vector<std::string> users;
  uint64_t version = 0;

  ObjectPtr Exact(const std::string& owner, const std::string& name) const {
    auto found = objects.find({owner, name});
    return found == objects.end() ? nullptr : found->second;
  }
  const ObjectPtr& ById(int id) const;  // raises when it was dropped
  void Put(const ObjectPtr& object) {
    objects[{object->owner, object->name}] = object;
    byId[object->id] = object;
  }
  void Remove(const Object& object) {
    byId.erase(object.id);
    objects.erase({object.owner, object.name});
  }
  // True when the type is the other one or stands under it.
  bool IsA(int type, int base) const {
    while (type > 0 && type != base) type = ById(type)->super;
    return type == base;
  }
  // An object type, collection type or REF that only has a name yet; false when there is none of that name.
  bool Resolve(const std::string& name, const std::string& schema, Type& type) const;
  // Without an owner: the schema's own, then PUBLIC's, then what SYS shows to all. Synonyms are followed.
  ObjectPtr Find(const std::string& owner, const std::string& name, const std::string& schema) const;
  ObjectPtr Find(const std::string& name, const std::string& schema) const;  // [owner .] name
};
using CataloguePtr = std::shared_ptr<const Catalogue>;

}  // namespace tervak::standin
