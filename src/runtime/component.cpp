#include "tervak/runtime/component.h"

#include <algorithm>

namespace tervak {

void TPersistent::AssignTo(TPersistent& target) const {
  throw EConvertError(Format(u"Cannot assign a %s to a %s", ClassName(*this), ClassName(target)));
}

// --- TComponent

namespace {

bool IsIdentifier(StringView name) {
  const auto letter = [](char16_t c) { return c == '_' || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
  return !name.empty() && letter(name[0]) && std::all_of(name.begin(), name.end(), [&](char16_t c) {
    return letter(c) || (c >= '0' && c <= '9');
  });
}

}  // namespace

void TComponent::InsertComponent(Own<TComponent> component) {
  TComponent* plain = component.get();
  FComponents.push_back(std::move(component));
  Notification(plain, TOperation::Insert);
}

void TComponent::Free(TComponent* owned) {
  auto it = std::find_if(FComponents.begin(), FComponents.end(), [&](auto& c) { return c.get() == owned; });
  Assert(it != FComponents.end(), "Free: not an owned component");
  Own<TComponent> component = std::move(*it);  // ends after it has left the list
  FComponents.erase(it);
}

void TComponent::SetName(const String& name) {
  if (name == FName) return;
  if (!name.empty()) {
    if (!IsIdentifier(name)) throw Exception(Format(u"'%s' is not a valid component name", name));
    TComponent* other = FOwner ? FOwner->FindComponent(name) : nullptr;
    if (other && other != this) throw Exception(Format(u"A component named %s already exists", name));
  }
  FName = name;
}

TComponent* TComponent::FindComponent(StringView name) const {
  for (auto& component : FComponents)
    if (!name.empty() && SameText(component->FName, name)) return component.get();
  return nullptr;
}

void TComponent::FreeNotification(TComponent* component) {
  if (!component || component == this) return;
  if (std::find(FNotify.begin(), FNotify.end(), component) != FNotify.end()) return;
  FNotify.push_back(component);
  component->FNotify.push_back(this);
}

void TComponent::RemoveFreeNotification(TComponent* component) {
  if (!component) return;
  std::erase(FNotify, component);
  std::erase(component->FNotify, this);
}

void TComponent::Notification(TComponent*, TOperation) {}

void TComponent::FreedInUse() noexcept {
  FDestroying = true;
  if (TComponent* owner = std::exchange(FOwner, nullptr))
    Quietly([&] { owner->Notification(this, TOperation::Remove); });
}

void TComponent::BeforeDestruction() noexcept {
  FDestroying = true;
  while (!FNotify.empty()) {
    TComponent* other = FNotify.back();
    RemoveFreeNotification(other);
    Quietly([&] { other->Notification(this, TOperation::Remove); });
  }
  if (FOwner) Quietly([&] { FOwner->Notification(this, TOperation::Remove); });
  while (!FComponents.empty()) {
    Own<TComponent> last = std::move(FComponents.back());
    FComponents.pop_back();
  }
  TPersistent::BeforeDestruction();
}

// --- TCollection

int TCollectionItem::Index() const {
  if (FCollection)
    for (size_t i = 0; i < FCollection->Count(); ++i)
      if (FCollection->FItems[i].get() == this) return static_cast<int>(i);
  return -1;
}

void TCollectionItem::Changed(bool allItems) {
  if (FCollection) FCollection->Changed(allItems ? nullptr : this);
}

TCollectionItem* TCollection::Add() { return Insert(FItems.size()); }

TCollectionItem* TCollection::Insert(size_t index) {
  Assert(index <= FItems.size(), "Collection index out of bounds");
  Own<TCollectionItem> item = FMaker(this);
  TCollectionItem* plain = item.get();
  FItems.insert(FItems.begin() + static_cast<ptrdiff_t>(index), std::move(item));
  Changed(nullptr);
  return plain;
}

void TCollection::Delete(size_t index) {
  Item(index);
  Own<TCollectionItem> item = std::move(FItems[index]);
  FItems.erase(FItems.begin() + static_cast<ptrdiff_t>(index));
  item.reset();
  Changed(nullptr);
}

void TCollection::Clear() {
  if (FItems.empty()) return;
  while (!FItems.empty()) {
    Own<TCollectionItem> last = std::move(FItems.back());
    FItems.pop_back();
  }
  Changed(nullptr);
}

TCollectionItem* TCollection::Item(size_t index) const {
  if (index >= FItems.size()) throw EListError(Format(u"List index out of bounds (%d)", index));
  return FItems[index].get();
}

void TCollection::Assign(const TPersistent& source) {
  auto* other = dynamic_cast<const TCollection*>(&source);
  if (!other) return TPersistent::Assign(source);
  if (other == this) return;
  BeginUpdate();
  try {
    Clear();
    for (auto& item : other->FItems) Add()->Assign(*item);
  } catch (...) {
    EndUpdate();
    throw;
  }
  EndUpdate();
}

void TCollection::EndUpdate() {
  Assert(FUpdateCount > 0, "EndUpdate without BeginUpdate");
  if (--FUpdateCount == 0) Update(nullptr);
}

void TCollection::Changed(TCollectionItem* item) {
  if (FUpdateCount == 0) Update(item);
}

void TCollection::BeforeDestruction() noexcept {
  ++FUpdateCount;  // nobody hears of the items that end now
  while (!FItems.empty()) {
    Own<TCollectionItem> last = std::move(FItems.back());
    FItems.pop_back();
  }
  TPersistent::BeforeDestruction();
}

}  // namespace tervak
