#include "tervak/recordstore/object_type.h"

#include "tervak/runtime/text.h"

namespace tervak {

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
  for (bool more = true; more;) {
    path.remove_prefix(std::min(path.find_first_not_of(u' '), path.size()));
    TAttributeStep step{};
    StringView name = u"ELEMENT";
    if (path.starts_with(u'[')) {
      const size_t end = path.find(u']');
      const auto index = end == StringView::npos ? std::nullopt : TryStrToInt(path.substr(1, end - 1));
      if (!index || *index < 0) return {};
      step.Index = *index;
      path.remove_prefix(end + 1);
      more = !path.empty();
    } else {
      const size_t end = std::min(path.find_first_of(u".["), path.size());
      name = path.substr(0, end);
      path.remove_prefix(end);
      more = !path.empty();
    }
    if (path.starts_with(u'.')) path.remove_prefix(1);
    if (!type) return {};
    for (const auto& attribute : type->FAttributes)
      if (!step.Attribute && AnsiSameText(attribute->Name, name)) step.Attribute = attribute.get();
    if (!step.Attribute) return {};
    chain.push_back(step);
    type = step.Attribute->ObjectType();
  }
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
