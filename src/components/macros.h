// Macros: named pieces of text that a statement refers to with "&name". References inside strings and
// comments are none.
#pragma once

#include <functional>

#include "tervak/common/sql_parser.h"
#include "tervak/runtime/component.h"

namespace tervak {

class TMacro : public TCollectionItem {
 public:
  using TCollectionItem::TCollectionItem;

  String Name;
  const String& Value() const { return FValue; }
  void SetValue(const String& value);
  bool Active() const { return FActive; }  // off: a reference gives nothing
  void SetActive(bool value);

  bool IsEqual(const TMacro& other) const;
  String GetDisplayName() const override { return Name; }

 protected:
  void AssignTo(TPersistent& target) const override;

 private:
  String FValue;
  bool FActive = true;
};

class TMacros : public TCollection {
 public:
  // `changed` hears of new values, and of a new list with null; `owner` is named in errors.
  explicit TMacros(TComponent* owner = nullptr, std::function<void(TMacro*)> changed = {});

  TMacro& GetItem(int index) const { return static_cast<TMacro&>(*Item(index)); }
  TMacro* FindMacro(StringView name) const;  // in any case; null when absent
  TMacro& MacroByName(StringView name) const;
  bool IsEqual(const TMacros& other) const;

  void SetParserClass(TSQLParserClass parserClass) { FParserClass = parserClass; }
  void Scan(const String& sql);  // the list of the macros in the text; those that stay keep their values
  String Expand(const String& sql) const;
  // Whether the text refers to the macro, in any case.
  static bool HasReference(StringView sql, StringView name);

  static constexpr char16_t MacroChar = u'&';

 protected:
  virtual String GetMacroText(const TMacro& macro) const { return macro.Active() ? macro.Value() : String(); }
  void Update(TCollectionItem* item) override;

 private:
  TComponent* FOwner;
  std::function<void(TMacro*)> FChanged;
  TSQLParserClass FParserClass = &TSQLParser::Class;
};

}  // namespace tervak
