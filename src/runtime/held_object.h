#pragma once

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
      if (FObject) ++FObject->FUses;
    }
    ~InUse() {
      if (FObject && --FObject->FUses == 0 && FObject->FFreed) FObject->DeleteLater();
    }
    InUse(const InUse&) = delete;
    InUse& operator=(const InUse&) = delete;

   private:
    THeldObject* const FObject;
  };
  static void operator delete(THeldObject* object, std::destroying_delete_t);
  bool Freed() const { return FFreed; }  // while it was in use

 protected:
  // Operations that are under way see to it that they end.
  virtual void FreedInUse() noexcept {}
  bool IsInUse() const { return FUses > 0; }

 private:
  void DeleteLater();

  int FUses = 0;
  bool FFreed = false, FWaits = false;  // FWaits: DeleteLater has seen to it
};

}  // namespace tervak
