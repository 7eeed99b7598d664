// The PL/SQL interpreter: walks a block's tree; every expression is a small query.
//
// plsql.cpp runs statements and subprograms, plsql_values.cpp has variables and cursors, plsql_packages.cpp
// the packages of the server.
#pragma once

#include <functional>

#include "server/engine.h"
#include "server/subprograms.h"

namespace tervak::standin {

struct Slot {
  Type type;
  Datum value;
  std::map<std::string, std::shared_ptr<Slot>> fields;  // of a record
  std::map<int64_t, std::shared_ptr<Slot>> items;       // of a table
  Type element;
  bool record = false;
  std::shared_ptr<Rows> rows;  // of a cursor
  bool found = false;
  bool fetched = false;
  SelectPtr query;
  std::vector<Variable> parameters;
};
using SlotPtr = std::shared_ptr<Slot>;

struct Frame {
  Frame* outer = nullptr;
  std::map<std::string, SlotPtr> slots;
  std::map<std::string, std::pair<const Variable*, CodePtr>> subprograms;
  std::map<std::string, const Variable*> types;
};

enum class Flow { Next, Exit, Continue, Return };

struct UserException {
  std::string name;
};

// Names are looked up in `frame` first, until the end of the scope.
class InFrame {
 public:
  InFrame(Frame*& current, Frame& frame) : FCurrent(current), FOuter(current) {
    frame.outer = current;
    current = &frame;
  }
  ~InFrame() { FCurrent = FOuter; }
  InFrame(const InFrame&) = delete;
  InFrame& operator=(const InFrame&) = delete;

 private:
  Frame*& FCurrent;
  Frame* FOuter;
};

class Interpreter final : public Names {
 public:
  Interpreter(Engine& engine, std::vector<BindValue>& binds, std::vector<std::shared_ptr<Rows>>& results)
      : FEngine(engine), FBinds(binds), FResults(results) {}
  Flow RunBlock(const Code& block);

  // --- Names
  Type TypeOfBind(int index) const override;
  bool TypeOfVariable(const std::string& name, Type& type) const override;
  bool TypeOfFunction(const Expr& e, Type& type) const override;

 private:
  SlotPtr Find(const std::string& name) const;
  Datum ValueOfParam(const Translated::Param& p);
  ValueOf Values();
  Datum Evaluate(const Expr& e, Type* type = nullptr) { return FEngine.Evaluate(e, *this, Values(), type); }
  bool True(const Expr& e);
  int64_t Integer(const Expr& e);
  std::string Text(const Expr& e);
  void Declare(const Variable& v);
  // %TYPE, %ROWTYPE and declared types.
  void Like(Slot& s, const Variable& v);
  void Put(Slot& s, const Datum& v, const Type& from);
  // The element of a table that t(i) names; made when missing and `make`.
  SlotPtr Element(const Expr& e, bool make);
  void Assign(const Expr& target, const Datum& v, const Type& from);
  // Tables and records as a whole; false when it is none of them.
  bool AssignWhole(const Expr& target, const Expr& value);

  // --- Cursors
  std::shared_ptr<Rows>* CursorOf(const Expr& e, SlotPtr* slot = nullptr);
  std::shared_ptr<Rows> OpenQuery(const Select& query);
  std::shared_ptr<Rows> OpenDeclared(const Slot& cursor, const std::vector<ExprPtr>& args);
  std::shared_ptr<Rows> OpenText(const std::string& text, const std::vector<ExprPtr>& usings);
  void Store(Rows& rows, const std::vector<ExprPtr>& into);
  void Record(Slot& record, Rows& rows);
  void Collect(Rows& rows, const std::vector<ExprPtr>& into, int64_t most);

  // --- Subprograms
  bool FindSubprogram(const Expr& e, const Variable*& header, Code& body,
                      std::vector<std::shared_ptr<Variable>>& hold) const;
  Datum CallSubprogram(const Expr& e, Type* type);
  Datum CallFunction(const Expr& e);
  // GETTYPENAME, ACCESS..., GETOBJECT and GETCOLLECTION of an ANYDATA value.
  Datum CallAny(const Expr& e, const Datum& any);
  // Waits until `take` has something; false when the time is over. A time without limit is cut.
  bool Wait(int64_t seconds, const std::function<bool()>& take);
  Datum CallPipe(const Expr& e);
  // True when it was one of theirs.
  bool CallEvents(const std::string& name, const Expr& e);
  // DBMS_DESCRIBE.DESCRIBE_PROCEDURE: the parameters of a stored subprogram as twelve arrays.
  void Describe(const Expr& e);
  void ResolveName(const Expr& e);  // DBMS_UTILITY.NAME_RESOLVE, of subprograms
  // Of PROCEDURE or PACKAGE.PROCEDURE, with or without the owner: the subprogram, or the package and the member's
  // name. Null when there is none.
  std::pair<ObjectPtr, std::string> FindSubprogram(const Catalogue& catalogue, const std::string& name) const;
  void CallProcedure(const Expr& e);
  void CallLobs(const std::string& name, const Expr& e);  // DBMS_LOB

  // --- Statements
  const std::vector<CodePtr>* Handler(const Code& block, int code, const std::string& name);
  Flow RunList(const std::vector<CodePtr>& list);
  // Runs a loop's body once; false when the loop ends.
  bool Turn(const Code& c, Flow& result);
  Flow Run(const Code& c);
  Flow RunRange(const Code& c);
  Flow RunRows(const Code& c);
  void RunForall(const Code& c);
  void RunChange(const Code& c);
  void ExecuteText(const Code& c);
  [[noreturn]] void RaiseNamed(const std::string& name) const;  // "": the error that is being handled

 public:
  int FPosition = 0;  // in the text, of the statement that runs

 private:
  Engine& FEngine;
  std::vector<BindValue>& FBinds;
  std::vector<std::shared_ptr<Rows>>& FResults;
  Frame* FFrame = nullptr;
  std::vector<OraError> FErrors;
  Datum FReturned;
  Type FReturnType, FType;
  int64_t FCount = 0;
  int FDepth = 0;
  mutable std::vector<std::shared_ptr<Variable>> FHold;
};

}  // namespace tervak::standin
