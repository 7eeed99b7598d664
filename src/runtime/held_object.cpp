#include "tervak/runtime/held_object.h"

#include <memory>
#include <vector>

#include "tervak/runtime/threads.h"

namespace tervak {

void THeldObject::operator delete(THeldObject* object, std::destroying_delete_t) {
  if (!object->IsInUse()) {
    void* const memory = dynamic_cast<void*>(object);
    object->~THeldObject();
    ::operator delete(memory);
    return;
  }
  const InUse held(*object);  // others may end meanwhile
  object->FWaits = false;
  object->FUses |= kFreed;
  object->FreedInUse();
}

// The main thread's queue runs when its operations have returned. Of other threads only the end is sure.
void THeldObject::DeleteLater() {
  if (FWaits.exchange(true)) return;
  if (IsMainThread()) return PostToMain(nullptr, [this] { delete this; });
  static thread_local std::vector<std::unique_ptr<THeldObject>> waiting;
  waiting.emplace_back(this);
}

}  // namespace tervak
