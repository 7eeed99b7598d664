// Boolean expressions over the fields of a record store: filters and constraints.
#pragma once

#include <unordered_set>

#include "tervak/recordstore/field_desc.h"
#include "tervak/runtime/variant.h"

namespace tervak {

class TData;

enum TNodeType : uint8_t {
  ntEqual,
  ntMore,
  ntLess,
  ntMoreEqual,
  ntLessEqual,
  ntNoEqual,
  ntAnd,
  ntOr,
  ntNot,
  ntField,
  ntValue,
  ntTrue,
  ntFalse,
  ntLike,
  ntNotLike,
  ntIn,
  ntNotIn,
  ntLower,  // marks the field or value whose Left it is
  ntUpper
};

// The constants of a comparison as they are compared: dates beside a date field, texts in the case that the
// filter, UPPER or LOWER ask for.
struct TComparedConstants {
  Variant Left, Right;
  bool CaseInsensitive = false;  // the option that they were made for
  // Of a list that texts are looked for in; empty until then.
  std::unordered_set<String> Texts;
  std::vector<String> Patterns;
};

struct TExpressionNode {
  TNodeType Type = ntValue;
  TExpressionNode* Left = nullptr;
  TExpressionNode* Right = nullptr;
  TFieldDesc* Field = nullptr;
  Variant Value;
  bool UseCalculated = false;  // at the root: names a field that lies behind the record
  mutable std::unique_ptr<TComparedConstants> Constants;  // of a comparison, from the first one on
};

class TCondition : public TObject {
 public:
  TCondition(TData* owner, String text) : FOwner(owner), FText(std::move(text)) {}
  ~TCondition() override;

  const String& Text() const { return FText; }
  void SetText(String text) { FText = std::move(text); }
  TExpressionNode* Root() const { return FRoot; }  // null: no condition, or not compiled
  virtual void Compile();                          // an empty text gives no condition
  virtual void Clear();                            // drops the compiled form

 protected:
  [[noreturn]] virtual void RaiseError() = 0;  // the text is no expression
  virtual TFieldDesc* FindField(const String& name);

  TData* FOwner;

 private:
  friend class ConditionCompiler;
  String FText;
  TExpressionNode* FRoot = nullptr;
  std::vector<std::unique_ptr<TExpressionNode>> FNodes;
};

class TFilter : public TCondition {
 public:
  using TCondition::TCondition;

 protected:
  [[noreturn]] void RaiseError() override;
};

class TConstraint : public TCondition {
 public:
  TConstraint(TData* owner, String expression, String errorMessage)
      : TCondition(owner, std::move(expression)), ErrorMessage(std::move(errorMessage)) {}
  String ErrorMessage;
  bool UsesOtherFields() const { return FUsesOtherFields; }
  void Compile() override;
  void Clear() override;

 protected:
  [[noreturn]] void RaiseError() override;
  bool FUsesOtherFields = false;
  String FAlias;
};

// The first unknown name in it stands for the field.
class TFieldConstraint : public TConstraint {
 public:
  TFieldConstraint(TData* owner, String expression, String errorMessage, TFieldDesc* field)
      : TConstraint(owner, std::move(expression), std::move(errorMessage)), FField(field) {}
  TFieldDesc* Field() const { return FField; }

 protected:
  TFieldDesc* FindField(const String& name) override;

 private:
  TFieldDesc* FField;
};

}  // namespace tervak
