#include "recordstore/object_type.h"

#include "runtime/text.h"

namespace tervak {

namespace {

bool HasAttributes(TDataTypeCode type) {
  return type == dtObject || type == dtReference || type == dtArray || type == dtTable;
}

}  // namespace

TAttribute::~TAttribute() = default;

void TAttribute::SetObjectType(TObjectType* type) {
  if (type != FObjectType.Get()) FObjectType = Ref<TObjectType>(type);
}

TAttribute* TObjectType::AddAttribute(Own<TAttribute> attribute) {
  FAttributes.push_back(std::move(attribute));
  return FAttributes.back().get();
}

TAttributeChain TObjectType::FindAttributeChain(StringView path) const {
  TAttributeChain chain;
  const TObjectType* type = this;
  String rest(path);
  size_t dot, bracket;
  do {
    rest = TrimLeft(rest);
    dot = Pos(u".", rest);
    bracket = Pos(u"[", rest);
    String name = rest;
    TAttributeStep step{};
    if (bracket == 1) {
      const size_t end = Pos(u"]", rest);
      const auto index = end ? TryStrToInt(Copy(rest, 2, end - 2)) : std::nullopt;
      if (!index || *index < 0) return {};
      step.Index = *index;
      name = u"ELEMENT";
      rest = Copy(rest, end + 1);
      if (rest.starts_with(u'.')) rest.erase(0, 1);
    } else if (dot && (!bracket || dot < bracket)) {
      name = Copy(rest, 1, dot - 1);
      rest.erase(0, dot);
    } else if (bracket) {
      name = Copy(rest, 1, bracket - 1);
      rest.erase(0, bracket - 1);
    } else {
      rest.clear();
    }
    if (!type) return {};
    for (const auto& attribute : type->FAttributes)
      if (!step.Attribute && AnsiSameText(attribute->GetName(), name)) step.Attribute = attribute.get();
    if (!step.Attribute || (dot && !HasAttributes(step.Attribute->DataType))) return {};
    chain.push_back(step);
    type = step.Attribute->ObjectType();
  } while (dot || (bracket && !rest.empty()));
  return chain;
}

TAttributeChain TObjectType::GetAttributeChain(StringView path) const {
  TAttributeChain chain = FindAttributeChain(path);
  if (chain.empty()) throw Exception(Format(u"Attribute %s not found", path));
  return chain;
}

TAttribute* TObjectType::FindAttribute(StringView path) const {
  const TAttributeChain chain = FindAttributeChain(path);
  return chain.empty() ? nullptr : chain.back().Attribute;
}

void TDBObject::SetObjectType(TObjectType* type) {
  if (type != FObjectType.Get()) FObjectType = Ref<TObjectType>(type);
}

void TDBObject::GetAttributeValue(StringView, TFieldValue& value) {
  value.Data = nullptr;
  value.Len = 0;
  value.IsNull = true;
}
void TDBObject::SetAttributeValue(StringView, const TFieldValue&) {}
bool TDBObject::GetAttrIsNull(StringView) { return true; }

}  // namespace tervak
