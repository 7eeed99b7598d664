#include "tervak/components/macros.h"

#include "tervak/runtime/exceptions.h"

namespace tervak {

void TMacro::AssignTo(TPersistent& target) const {
  auto* const macro = dynamic_cast<TMacro*>(&target);
  if (!macro) return TCollectionItem::AssignTo(target);
  macro->Name = Name;
  macro->SetValue(FValue);
  macro->SetActive(FActive);
}

void TMacro::SetValue(const String& value) {
  if (value == FValue) return;
  FValue = value;
  Changed();
}

void TMacro::SetActive(bool value) {
  if (value == FActive) return;
  FActive = value;
  Changed();
}

bool TMacro::IsEqual(const TMacro& other) const {
  return Name == other.Name && FValue == other.FValue && FActive == other.FActive;
}

TMacros::TMacros(TComponent* owner, std::function<void(TMacro*)> changed)
    : TCollection([](TCollection* collection) { return New<TMacro>(collection); }),
      FOwner(owner),
      FChanged(std::move(changed)) {}

void TMacros::Update(TCollectionItem* item) {
  if (FChanged) FChanged(static_cast<TMacro*>(item));
}

TMacro* TMacros::FindMacro(StringView name) const {
  for (size_t i = 0; i < Count(); ++i)
    if (TMacro& macro = GetItem(static_cast<int>(i)); AnsiSameText(macro.Name, name)) return &macro;
  return nullptr;
}

TMacro& TMacros::MacroByName(StringView name) const {
  if (TMacro* const macro = FindMacro(name)) return *macro;
  const String message = Format(u"Macro %s not found", name);
  throw EDatabaseError(FOwner && !FOwner->Name().empty() ? FOwner->Name() + u": " + message : message);
}

bool TMacros::IsEqual(const TMacros& other) const {
  if (Count() != other.Count()) return false;
  for (int i = 0; i < static_cast<int>(Count()); ++i)
    if (!GetItem(i).IsEqual(other.GetItem(i))) return false;
  return true;
}

bool TMacros::HasReference(StringView sql, StringView name) {
  for (size_t at = sql.find(MacroChar); at != StringView::npos; at = sql.find(MacroChar, at + 1))
    if (AnsiSameText(sql.substr(at + 1, name.size()), name)) return true;
  return false;
}

// Calls `text` with every lexeme that is no part of a reference, and `reference` with every name.
template <class Text, class Reference>
static void WalkReferences(TSQLParser& parser, Text&& text, Reference&& reference) {
  parser.OmitBlank = false;
  parser.Uppered = false;
  parser.QuotedString = true;
  const auto isWord = [](int code) { return code == lcIdent || code >= lxALL; };
  String lexem;
  int code = parser.GetNext(lexem);
  while (code != lcEnd) {
    if (lexem.size() != 1 || lexem[0] != TMacros::MacroChar || !parser.IsMacroAllowed(code)) {
      text(lexem);
      code = parser.GetNext(lexem);
      continue;
    }
    code = parser.GetNext(lexem);
    if (isWord(code)) {
      reference(lexem);
    } else if (code == lcNumber && parser.IsNumericMacroNameAllowed()) {
      const String number = lexem;
      code = parser.GetNext(lexem);  // "1st" comes as two lexemes
      if (!isWord(code)) {
        reference(number);
        continue;
      }
      reference(number + lexem);
    } else {
      text(StringView(&TMacros::MacroChar, 1));
      text(lexem);  // empty at the end
    }
    code = parser.GetNext(lexem);
  }
}

void TMacros::Scan(const String& sql) {
  if (sql.find(MacroChar) == String::npos) return Clear();
  Made<TMacros> found;
  WalkReferences(
      *FParserClass.Make(sql), [](StringView) {},
      [&](const String& name) {
        if (found.FindMacro(name)) return;
        auto& macro = static_cast<TMacro&>(*found.Add());
        if (const TMacro* const present = FindMacro(name))
          macro.Assign(*present);
        else
          macro.Name = name;
      });
  if (!IsEqual(found)) Assign(found);
}

String TMacros::Expand(const String& sql) const {
  if (sql.find(MacroChar) == String::npos) return sql;
  String result;
  result.reserve(sql.size());
  WalkReferences(
      *FParserClass.Make(sql), [&](StringView text) { result += text; },
      [&](const String& name) {
        if (const TMacro* const macro = FindMacro(name)) result += GetMacroText(*macro);
      });
  return result;
}

}  // namespace tervak
