#pragma once

#include "tervak/components/sql_monitor.h"

namespace tervak {

// Hears of everything that the universal components do. The first one made is told, until it ends; others
// hear nothing, and do not take its place.
//
//   Made<TUniSQLMonitor> monitor;
//   monitor.SetOptions(0);  // no monitoring application
//   monitor.OnSQL = [](const TObject*, const String& text, TDATraceFlag) { ... };
class TUniSQLMonitor : public TCustomDASQLMonitor {
 public:
  using TCustomDASQLMonitor::TCustomDASQLMonitor;
  static TCustomDASQLMonitor* GetActiveMonitor();  // null when there is none

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  // By which monitoring applications know these components.
  String GetProductName() const override { return u"Marbeq"; }
};

}  // namespace tervak
