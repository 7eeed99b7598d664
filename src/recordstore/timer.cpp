#include "tervak/recordstore/timer.h"

#include "tervak/runtime/threads.h"

namespace tervak {

void TCRTimer::SetInterval(uint32_t value) {
  if (value == FInterval) return;
  FInterval = value;
  UpdateTimer();
}

void TCRTimer::SetEnabled(bool value) {
  if (value == FEnabled) return;
  FEnabled = value;
  UpdateTimer();
}

void TCRTimer::SetOnTimer(THandler<void()> handler) {
  FOnTimer = std::move(handler);
  UpdateTimer();
}

void TCRTimer::UpdateTimer() {
  RemoveFromMainQueue(this);
  if (FInterval > 0 && FEnabled && FOnTimer)
    PostToMain(
        this, [this] { Tick(); }, FInterval);
}

void TCRTimer::Tick() {
  UpdateTimer();  // first: the handler may stop or end the timer
  try {
    FOnTimer();
  } catch (...) {
    HandleException();
  }
}

void TCRTimer::BeforeDestruction() noexcept {
  RemoveFromMainQueue(this);
  TComponent::BeforeDestruction();
}

}  // namespace tervak
