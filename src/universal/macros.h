// Macros of a connection: "{NAME}" in its statements becomes the value. A macro with a condition counts while
// the macro that the condition names is defined; the provider defines its own name.
#pragma once

#include "tervak/runtime/component.h"
#include "tervak/universal/sql_formatter.h"

namespace tervak {

class TUniMacro : public TCollectionItem {
 public:
  using TCollectionItem::TCollectionItem;
  const String& Name() const { return FName; }
  void SetName(const String& value) { Set(FName, value); }
  const String& Value() const { return FValue; }
  void SetValue(const String& value) { Set(FValue, value); }
  const String& Condition() const { return FCondition; }
  void SetCondition(const String& value) { Set(FCondition, value); }

 protected:
  void AssignTo(TPersistent& target) const override;

 private:
  void Set(String& field, const String& value);
  String FName, FValue, FCondition;
};

class TUniMacros : public TCollection {
 public:
  TUniMacros();
  TUniMacro& GetItem(size_t index) const { return static_cast<TUniMacro&>(*Item(index)); }
  TUniMacro& Add(const String& name, const String& value, const String& condition = {});

  int Version() const { return FVersion; }  // grows with every change
  // Makes the macros that count those of the formatter. For one name, the first one gives the value, and the
  // next one with a condition replaces the value of one without.
  void Resolve(TUniSqlFormatter& formatter) const;

 protected:
  void Update(TCollectionItem*) override { ++FVersion; }

 private:
  bool Holds(const String& condition, size_t depth, const TUniSqlFormatter& formatter) const;
  int FVersion = 1;
};

}  // namespace tervak
