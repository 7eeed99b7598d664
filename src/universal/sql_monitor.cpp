#include "tervak/universal/sql_monitor.h"

namespace tervak {

static std::atomic<TUniSQLMonitor*> ActiveMonitor = nullptr;

TCustomDASQLMonitor* TUniSQLMonitor::GetActiveMonitor() { return ActiveMonitor; }

void TUniSQLMonitor::AfterConstruction() {
  TCustomDASQLMonitor::AfterConstruction();
  TUniSQLMonitor* none = nullptr;
  ActiveMonitor.compare_exchange_strong(none, this);
}

void TUniSQLMonitor::BeforeDestruction() noexcept {
  {
    TLock lock(Lock());  // a pool's thread may be telling it something
    TUniSQLMonitor* self = this;
    ActiveMonitor.compare_exchange_strong(self, nullptr);
  }
  TCustomDASQLMonitor::BeforeDestruction();
}

}  // namespace tervak
