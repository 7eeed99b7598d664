// CREATE, DROP, ALTER and their like.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "server/engine/engine.h"
#include "server/language/parser.h"

namespace tervak::standin {

// One statement. It changes the tables at once, and the catalogue in a copy that the engine publishes with the commit.
//
// ddl.cpp finds out what the statement is for, ddl_tables.cpp and ddl_alter.cpp make and change tables, ddl_objects.cpp
// everything else.
class Ddl {
 public:
  Ddl(Engine& engine, const std::string& text)
      : FEngine(engine), FParser(text), FNext(std::make_shared<Catalogue>(*engine.database().Current())) {}

  void Run();
  std::shared_ptr<Catalogue> FinishedCatalogue() { return FNext; }

 private:
  // What the next words of a statement ask for. They are taken first; FVerb is the last one that had alternatives.
  struct Choice {
    std::string_view words;
    void (Ddl::*run)();
  };
  void Choose(std::span<const Choice> choices, int error);

  // --- Objects by their names
  ObjectPtr Existing();                                 // whatever it is, also by a synonym
  ObjectPtr Table();                                    // one that may be changed
  ObjectPtr Named(const std::string& kind, int error);  // as named, without looking elsewhere
  std::shared_ptr<Object> Make(const std::string& kind);
  std::shared_ptr<Object> NewObject(const std::string& owner, const std::string& name,
                                    const std::string& kind);
  const Column& ExistingColumn(const Object& table);
  // One item, or several in parentheses.
  void Items(const std::function<void()>& item);

  // --- Tables
  void CreateTable();
  void TableOptions(Object& table);
  void TableOfQuery(const std::shared_ptr<Object>& table);
  void ParseColumn(Object& table);
  void FinishColumn(Object& table, const std::string& name);
  bool ParseGenerated(Object& table, const std::string& name);  // [GENERATED ...] AS
  void ParseIdentity(const Object& table, Column& column);
  static std::string NumbersOf(const Object& table,
                               const std::string& column);  // the sequence of an identity
  Type ColumnType();                                        // a built-in type, or one that was created
  // False when there is none. `column`: the one that it stands behind, or nothing.
  bool ParseConstraint(Object& table, const std::string& column);
  void ParseKey(Constraint& key, Object& table);
  void ParseReference(Constraint& key, const Object& table);
  std::vector<std::string> KeyColumns(const Object& table);
  void CreateStorage(const Object& table, const std::string& name);
  std::string ConstraintText(const Constraint& constraint, const Object& table);
  void Truncate();
  void RenameObject();
  void Analyze() { Table(); }
  void DropTable();

  void AlterTable();
  void AddItem(Object& table);
  void ModifyColumn(Object& table);
  void DropColumn(Object& table);
  void DropConstraint(Object& table);
  void EnableConstraint(Object& table, bool enable);
  void CheckParents(const Object& table, const Constraint& key);
  void RenameColumn(const std::shared_ptr<Object>& table);
  void Rename(const std::shared_ptr<Object>& table, const std::string& name);
  // The table with other columns: copied row by row, ROWIDs kept. `renamed` has the old names by the new ones.
  void Rebuild(const std::shared_ptr<Object>& table, const std::map<std::string, std::string>& renamed = {});

  // --- Everything else
  void Create();
  void Drop();
  void Alter();
  void CreateType();
  void CreateView();
  template <bool unique>
  void CreateIndex();
  void CreateIndexStorage(const Object& index);
  void CreateSequence();
  void CreateSynonym();
  void CreatePublicSynonym();
  void FinishSynonym(const std::shared_ptr<Object>& synonym);
  void CreateUser();
  void CreateSource();  // PROCEDURE, FUNCTION, PACKAGE
  void DropIndex();
  void DropPublicSynonym();
  void DropUser();
  void DropObject();
  void AlterUser();
  void AlterNothing() { Existing(); }  // sequences and indexes: what changes there shows nowhere
  void Compile() { Named(FVerb.text, 4043); }
  void Comment();
  void Grant();
  void SetPassword(const std::string& user);

  Engine& FEngine;
  Parser FParser;
  std::shared_ptr<Catalogue> FNext;
  Token FVerb;
  bool FReplace = false;  // CREATE OR REPLACE
};

// Where no placeholders may be.
struct NoBinds : Names {
  Type TypeOfBind(int) const override {
    throw OraError(1027, "bind variables not allowed for data definition operations");
  }
};

}  // namespace tervak::standin
