#include "tervak/runtime/field_defs.h"

#include "tervak/runtime/dataset.h"

namespace tervak {

TFieldDefs::TFieldDefs(TDataSet* dataSet, TFieldDef* parent) : FDataSet(dataSet), FParent(parent) {}

TFieldDef& TFieldDefs::Add(String name, TFieldType type, int size, bool required, int fieldNo) {
  TFieldDef& def = *FItems.emplace_back(std::make_unique<TFieldDef>(FDataSet, FParent));
  def.Name = std::move(name);
  def.DataType = type;
  def.Size = size;
  def.Required = required;
  def.FieldNo = fieldNo;
  return def;
}

void TFieldDefs::Clear() {
  FItems.clear();
  Updated = false;
}

TFieldDef* TFieldDefs::FindDef(StringView name) const {
  for (auto& def : FItems)
    if (AnsiSameText(FParent ? def->FullName() : def->Name, name)) return def.get();
  for (auto& def : FItems)
    if (TFieldDef* child = def->ChildDefs.FindDef(name)) return child;
  return nullptr;
}

TFieldDef& TFieldDefs::Find(StringView name) const {
  TFieldDef* def = FindDef(name);
  if (!def) DatabaseError(Format(u"Field '%s' not found", name), FDataSet);
  return *def;
}

void TFieldDefs::Update() {
  if (Updated || FDataSet->Active()) return;
  try {
    FDataSet->OpenCursor(true);
  } catch (...) {
    Quietly([&] { FDataSet->CloseCursor(); });
    throw;
  }
  FDataSet->CloseCursor();
  Updated = true;
}

String JoinFieldNames(const String& parent, bool isElement, const String& name) {
  if (!isElement) return parent + u"." + name;
  return name.ends_with(u']') ? name : parent + u"[" + name + u"]";
}

String TFieldDef::FullName() const {
  if (!ParentDef) return Name;
  return JoinFieldNames(ParentDef->FullName(), ParentDef->DataType == ftArray, Name);
}

}  // namespace tervak
