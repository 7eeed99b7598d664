// Components own one another and tell one another of their end; collections make and hold their items.
//
// owner.Make<T>(args...) makes a component that the owner frees, last made first; everybody else keeps a
// plain pointer and asks for notice with FreeNotification. A component held in an Own or as a member
// (Made<T>) has no owner. Constructors take the owner first: TMine(TComponent* owner, ...).
#pragma once

#include <functional>

#include "tervak/runtime/held_object.h"
#include "tervak/runtime/text.h"

namespace tervak {

// Objects that can be copied into one another: target.Assign(source) asks the source to AssignTo the target.
class TPersistent : public THeldObject {
 public:
  virtual void Assign(const TPersistent& source) { source.AssignTo(*this); }

 protected:
  virtual void AssignTo(TPersistent& target) const;  // raises "Cannot assign a %s to a %s"
};

enum class TOperation { Insert, Remove };

class TComponent : public TPersistent {
 public:
  explicit TComponent(TComponent* owner = nullptr) : FOwner(owner) {}  // only Make passes an owner

  template <class T, class... A>
  T* Make(A&&... args) {
    auto component = New<T>(this, std::forward<A>(args)...);
    T* plain = component.get();
    InsertComponent(std::move(component));
    return plain;
  }
  void Free(TComponent* owned);  // ends one owned component before its time

  TComponent* Owner() const { return FOwner; }
  const String& Name() const { return FName; }
  void SetName(const String& name);  // an identifier or empty, unique within the owner; raises otherwise
  TComponent* FindComponent(StringView name) const;
  bool Destroying() const { return FDestroying; }

  void FreeNotification(TComponent* component);  // both are told of the other's end
  void RemoveFreeNotification(TComponent* component);

 protected:
  // Points `reference` at another component or none, with notice of its end.
  template <class T>
  void Refer(T*& reference, T* component) {
    if (component == reference) return;
    RemoveFreeNotification(reference);
    reference = component;
    FreeNotification(component);
  }
  // `component` is about to end (Remove) or was made by this owner (Insert). Drop every pointer to it.
  virtual void Notification(TComponent* component, TOperation operation);
  void FreedInUse() noexcept override;
  void BeforeDestruction() noexcept override;

 private:
  void InsertComponent(Own<TComponent> component);

  TComponent* FOwner;
  String FName;
  std::vector<Own<TComponent>> FComponents;
  std::vector<TComponent*> FNotify;
  bool FDestroying = false;
};

class TCollection;

class TCollectionItem : public TPersistent {
 public:
  explicit TCollectionItem(TCollection* collection) : FCollection(collection) {}
  TCollection* Collection() const { return FCollection; }
  int Index() const;
  virtual String GetDisplayName() const { return {}; }

 protected:
  void Changed(bool allItems = false);

 private:
  TCollection* FCollection;
};

class TCollection : public TPersistent {
 public:
  using Maker = std::function<Own<TCollectionItem>(TCollection*)>;
  explicit TCollection(Maker maker) : FMaker(std::move(maker)) {}

  TCollectionItem* Add();
  TCollectionItem* Insert(size_t index);
  void Delete(size_t index);
  void Clear();
  size_t Count() const { return FItems.size(); }
  TCollectionItem* Item(size_t index) const;        // "List index out of bounds (%d)"
  void Assign(const TPersistent& source) override;  // clears, then adds and assigns every item in one bracket

  void BeginUpdate() { ++FUpdateCount; }
  void EndUpdate();

 protected:
  friend class TCollectionItem;
  virtual void Update(TCollectionItem*) {}  // outside a bracket: the changed item, or null for several
  void Changed(TCollectionItem* item);
  void BeforeDestruction() noexcept override;

 private:
  Maker FMaker;
  std::vector<Own<TCollectionItem>> FItems;
  int FUpdateCount = 0;
};

}  // namespace tervak
