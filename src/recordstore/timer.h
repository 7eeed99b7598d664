#pragma once

#include "tervak/runtime/component.h"
#include "tervak/runtime/handler.h"

namespace tervak {

// Calls OnTimer at a fixed interval, from ProcessMainQueue.
class TCRTimer : public TComponent {
 public:
  using TComponent::TComponent;

  uint32_t Interval() const { return FInterval; }  // ms; 0 = stopped
  void SetInterval(uint32_t value);
  bool Enabled() const { return FEnabled; }
  void SetEnabled(bool value);
  void SetOnTimer(THandler<void()> handler);  // starts the interval anew

 protected:
  void BeforeDestruction() noexcept override;

 private:
  void UpdateTimer();
  void Tick();

  uint32_t FInterval = 1000;
  bool FEnabled = true;
  THandler<void()> FOnTimer;
};

}  // namespace tervak
