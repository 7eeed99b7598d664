#include "tervak/runtime/component.h"

#include <gtest/gtest.h>

#include <thread>

namespace tervak {
namespace {

std::vector<String> Ended;

class TPart : public TComponent {
 public:
  explicit TPart(TComponent* owner, TPart* other = nullptr) : TComponent(owner), Other(other) {
    FreeNotification(other);
  }
  TPart* Other;

 protected:
  void Notification(TComponent* component, TOperation operation) override {
    TComponent::Notification(component, operation);
    if (operation == TOperation::Remove && component == Other) Other = nullptr;
  }
  void BeforeDestruction() noexcept override {
    Ended.push_back(Name());
    TComponent::BeforeDestruction();
  }
};

TEST(Component, OwnerFreesLastMadeFirstAndOthersHearOfTheEnd) {
  Ended.clear();
  Made<TPart> outside(nullptr);
  {
    Made<TComponent> owner;
    auto* first = owner.Make<TPart>(&outside);
    first->SetName(u"first");
    auto* second = owner.Make<TPart>(first);
    second->SetName(u"second");
    auto* third = owner.Make<TPart>();
    third->SetName(u"third");
    third->Other = second;
    third->FreeNotification(second);
    outside.Other = first;

    EXPECT_EQ(owner.FindComponent(u"SECOND"), second);
    EXPECT_THROW(third->SetName(u"First"), Exception);
    EXPECT_THROW(third->SetName(u"a b"), Exception);

    owner.Free(second);
    EXPECT_EQ(third->Other, nullptr);
  }
  EXPECT_EQ(outside.Other, nullptr);
  EXPECT_EQ(Ended, (std::vector<String>{u"second", u"third", u"first"}));
}

class TEntry : public TCollectionItem {
 public:
  using TCollectionItem::TCollectionItem;
  void Assign(const TPersistent& source) override {
    auto* entry = dynamic_cast<const TEntry*>(&source);
    if (!entry) return TCollectionItem::Assign(source);
    Value = entry->Value;
    Changed();
  }
  int Value = 0;
};

class TEntries : public TCollection {
 public:
  TEntries() : TCollection([](TCollection* owner) -> Own<TCollectionItem> { return New<TEntry>(owner); }) {}
  int Updates = 0;

 protected:
  void Update(TCollectionItem*) override { ++Updates; }
};

TEST(Collection, AssignCopiesEveryItemInOneBracket) {
  Made<TEntries> source, target;
  for (int i = 0; i < 3; ++i) static_cast<TEntry*>(source.Add())->Value = i;
  target.Add();
  target.Updates = 0;
  target.Assign(source);
  EXPECT_EQ(target.Updates, 1);
  ASSERT_EQ(target.Count(), 3u);
  EXPECT_EQ(static_cast<TEntry*>(target.Item(2))->Value, 2);
  EXPECT_EQ(target.Item(2)->Index(), 2);
  EXPECT_THROW(target.Item(3), EListError);
  try {
    target.Assign(Made<TComponent>());
    FAIL();
  } catch (EConvertError& e) {
    EXPECT_EQ(e.Message(), u"Cannot assign a TComponent to a TEntries");
  }
}

TEST(Components, ThreadsMayUseOneAtTheSameTime) {
  bool isGone = false;
  struct TShared : TComponent {
    explicit TShared(bool& gone) : Gone(gone) {}
    ~TShared() override { Gone = true; }
    bool& Gone;
  };
  auto shared = New<TShared>(isGone);
  const auto use = [&] {
    for (int i = 0; i < 200000; ++i) const THeldObject::InUse use(*shared);
  };
  std::thread other(use);
  use();
  other.join();
  shared.reset();
  EXPECT_TRUE(isGone);
}

}  // namespace
}  // namespace tervak
