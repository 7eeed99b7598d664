#include "components/sql_monitor.h"

namespace tervak {

TCustomDASQLMonitor& TCustomDASQLMonitor::None() {
  static TCustomDASQLMonitor none;
  return none;
}

}  // namespace tervak
