// The PL/SQL interpreter: walks a block's tree; every expression is a small query.
//
// interpreter.cpp runs statements, calls.cpp subprograms and functions; values.cpp has variables, cursors.cpp
// cursors and packages.cpp the packages that every server has.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "server/engine/engine.h"

namespace tervak::standin {

// A variable.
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
  int error = 0;  // of an exception
};
using SlotPtr = std::shared_ptr<Slot>;

struct Frame {
  Frame* outer = nullptr;
  int calls = 0;  // of subprograms, one within the other
  std::map<std::string, SlotPtr> slots;
  std::map<std::string, RoutinePtr> subprograms;
  std::map<std::string, const Variable*> types;
};

enum class Flow { Next, Exit, Continue, Return };

struct UserException {
  std::string name;
};

[[noreturn]] inline void Undeclared(const std::string& name, int position = 0) {
  throw OraError(904, "identifier '" + name + "' must be declared", position);
}
[[noreturn]] inline void WrongArguments(const Expr& call) {
  throw OraError(6550, "PLS-00306: wrong number or types of arguments in call to '" + call.name + "'",
                 call.position);
}

// Names are looked up in `frame` first, then in those around it, until the end of the scope.
class InFrame {
 public:
  InFrame(Frame*& current, Frame& frame) : InFrame(current, frame, current) {}
  InFrame(Frame*& current, Frame& frame, Frame* outer) : FCurrent(current), FBefore(current) {
    frame.outer = outer;
    frame.calls += current ? current->calls : 0;
    current = &frame;
  }
  ~InFrame() { FCurrent = FBefore; }
  InFrame(const InFrame&) = delete;
  InFrame& operator=(const InFrame&) = delete;

 private:
  Frame*& FCurrent;
  Frame* FBefore;
};

class Interpreter final : public Names {
 public:
  Interpreter(Engine& engine, std::vector<BindValue>& binds, std::vector<std::shared_ptr<Rows>>& results)
      : FEngine(engine), FBinds(binds), FResults(results) {}
  Flow RunBlock(const Code& block);
  // A function's result; a procedure's is empty.
  Typed CallRoutine(const Expr& e);
  int Position() const { return FPosition; }  // in the text, of the statement that runs

  // --- Names
  Type TypeOfBind(int index) const override;
  bool TypeOfVariable(const std::string& name, Type& type) const override;
  bool TypeOfFunction(const Expr& e, Type& type) const override;

 private:
  // --- Values
  Datum ValueOfParam(const Translated::Param& p);
  ValueOf Values() {
    return [this](const Translated::Param& p) { return ValueOfParam(p); };
  }
  Typed Evaluate(const Expr& e) { return FEngine.Evaluate(e, *this, Values()); }
  bool True(const Expr& e);
  int64_t Integer(const Expr& e);
  std::string Text(const Expr& e);

  // --- Variables
  SlotPtr Find(const std::string& name) const;
  SlotPtr Find(const Expr& e) const { return Find(FullName(e)); }
  void Declare(const Variable& v);
  // The type that a declaration only names: %TYPE, %ROWTYPE, declared and created types.
  void Like(Slot& s, const Variable& v) const;
  void LikeColumn(Slot& s, const std::string& name) const;
  void LikeRow(Slot& s, const std::string& name) const;
  void LikeType(Slot& s, const std::string& name) const;
  void Put(Slot& s, const Typed& v) const;
  // The element of a table that t(i) names; made when missing and `make`.
  SlotPtr Element(const Expr& e, bool make);
  void Assign(const Expr& target, const Typed& v);
  void AssignBind(const Expr& target, const Typed& v);
  // Tables, records and cursors as a whole; false when it is none of them.
  bool AssignWhole(const Expr& target, const Expr& value);
  // A table that its type's name makes: t('a', 'b'); false when the name is no such type.
  bool AssignMade(const Expr& made, Slot& to);
  void AssignTable(const Slot& from, BindValue& to) const;
  Datum ForBind(const BindValue& b, const Typed& v) const;

  // --- Cursors
  std::shared_ptr<Rows>* CursorOf(const Expr& e, SlotPtr* slot = nullptr);
  std::shared_ptr<Rows> OpenQuery(const Select& query);
  std::shared_ptr<Rows> OpenDeclared(const Slot& cursor, const std::vector<ExprPtr>& args);
  std::shared_ptr<Rows> OpenText(const std::string& text, const std::vector<ExprPtr>& usings);
  void Store(Rows& rows, const std::vector<ExprPtr>& into);
  void Record(Slot& record, Rows& rows);
  void Collect(Rows& rows, const std::vector<ExprPtr>& into, int64_t most);

  // --- Subprograms and functions
  RoutinePtr FindRoutine(const Expr& e) const;  // null when there is none
  void PassArguments(const Variable& header, const std::vector<const Expr*>& args, Frame& frame);
  void TakeArguments(const Variable& header, const std::vector<const Expr*>& args, Frame& frame);
  Type ResultType(const Variable& header) const;
  bool TypeOfAttribute(const Expr& e, Type& type) const;
  Datum CallFunction(const Expr& e);
  Datum AttributeOf(const Expr& e);
  Datum CallTable(const Slot& table, const Expr& e);
  void CallProcedure(const Expr& e);

  // --- What servers have, and the methods of ANYDATA
  struct Packages;
  Datum CallPipe(const Expr& e);
  Datum CallAny(const Expr& e, const Datum& any);
  static Type TypeOfAny(const std::string& method);
  // Waits until `take` has something; false when the time is over. A time without limit is cut.
  bool Wait(int64_t seconds, const std::function<bool()>& take);

  // --- Statements
  int ErrorOf(const std::string& exception) const;  // 0: it has no number
  const CodeList* HandlerOf(const Code& block, int code, const std::string& name) const;
  Flow RunList(const CodeList& list);
  Flow Run(const Code& c);
  // Runs a loop's body once; false when the loop ends.
  bool Turn(const Code& c, Flow& result);
  Flow RunIf(const Code& c);
  Flow RunLoop(const Code& c);  // LOOP and WHILE
  Flow RunRange(const Code& c);
  Flow RunRows(const Code& c);
  void RunAssign(const Code& c);
  void RunQuery(const Code& c);
  void RunChange(const Code& c);
  void RunForall(const Code& c);
  void RunOpen(const Code& c);
  void RunFetch(const Code& c);
  void RunClose(const Code& c);
  void RunDynamic(const Code& c);                               // OPEN c FOR text, EXECUTE IMMEDIATE
  void RunText(const Code& c);                                  // EXECUTE IMMEDIATE
  [[noreturn]] void RaiseNamed(const std::string& name) const;  // "": the error that is being handled

  Engine& FEngine;
  std::vector<BindValue>& FBinds;
  std::vector<std::shared_ptr<Rows>>& FResults;
  Frame* FFrame = nullptr;
  std::vector<OraError> FErrors;  // that are being handled
  Typed FReturned;
  int64_t FCount = 0;  // SQL%ROWCOUNT
  int FPosition = 0;
};

}  // namespace tervak::standin
