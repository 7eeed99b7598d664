#include "tervak/runtime/held_object.h"

#include <memory>
#include <vector>

#include "tervak/runtime/threads.h"

namespace tervak {

void THeldObject::operator delete(THeldObject* object, std::destroying_delete_t) {
  if (object->FUses == 0) {
    void* const memory = dynamic_cast<void*>(object);
    object->~THeldObject();
    ::operator delete(memory);
    return;
  }
  object->FWaits = false;
  object->FFreed = true;
  object->FreedInUse();
}

// The main thread's queue runs when its operations have returned. Of other threads only the end is sure.
void THeldObject::DeleteLater() {
  if (std::exchange(FWaits, true)) return;
  if (IsMainThread()) return PostToMain(nullptr, [this] { delete this; });
  static thread_local std::vector<std::unique_ptr<THeldObject>> waiting;
  waiting.emplace_back(this);
}

}  // namespace tervak
