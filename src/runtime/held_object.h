#pragma once

#include <atomic>
#include <new>

#include "tervak/runtime/object.h"

namespace tervak {

// An object that calls handlers, which may free it while its own operations still run.
class THeldObject : public TObject {
 public:
  // Stands around whatever may free the object: `delete` then only ends what the object does (FreedInUse), and
  // its memory goes when the operations that are under way have returned.
  class InUse {
   public:
    explicit InUse(THeldObject& object) : InUse(&object) {}
    explicit InUse(THeldObject* object) : FObject(object) {  // null: holds nothing
      if (FObject) FObject->FUses.fetch_add(1, std::memory_order_relaxed);
    }
    ~InUse() {
      if (FObject && FObject->FUses.fetch_sub(1, std::memory_order_acq_rel) == kFreed + 1)
        FObject->DeleteLater();
    }
    InUse(const InUse&) = delete;
    InUse& operator=(const InUse&) = delete;

   private:
    THeldObject* const FObject;
  };
  static void operator delete(THeldObject* object, std::destroying_delete_t);
  bool Freed() const { return FUses >= kFreed; }  // while it was in use

 protected:
  // Operations that are under way see to it that they end.
  virtual void FreedInUse() noexcept {}
  bool IsInUse() const { return FUses % kFreed > 0; }

 private:
  void DeleteLater();

  static constexpr int kFreed = 1 << 30;
  std::atomic<int> FUses = 0;        // of all threads; and kFreed
  std::atomic<bool> FWaits = false;  // DeleteLater has seen to it
};

}  // namespace tervak
