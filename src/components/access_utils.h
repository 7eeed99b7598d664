// What scripts and other tools need of "a statement": a TCustomDASQL or a dataset. Any other object fails an
// assertion that names its class.
#pragma once

#include "tervak/components/dataset.h"

namespace tervak {

class TDBAccessUtils {
  template <class F>
  static auto Dispatch(TComponent& object, F&& call) {
    if (auto* statement = dynamic_cast<TCustomDASQL*>(&object)) return call(*statement);
    auto* dataSet = dynamic_cast<TCustomDADataSet*>(&object);
    if (!dataSet) AssertionFailed(ClassName(object));
    return call(*dataSet);
  }
  static TCustomDASQL& StatementOf(TComponent& object) {
    auto* dataSet = dynamic_cast<TCustomDADataSet*>(&object);
    if (dataSet) return dataSet->Statement();
    auto* statement = dynamic_cast<TCustomDASQL*>(&object);
    if (!statement) AssertionFailed(ClassName(object));
    return *statement;
  }

 public:
  static void SetAutoCommit(TComponent& object, bool value) {
    Dispatch(object, [&](auto& o) { o.SetAutoCommit(value); });
  }
  static TStrings& GetSQL(TComponent& object) { return StatementOf(object).SQL(); }
  static TDAParams& GetParams(TComponent& object) { return StatementOf(object).Params(); }
  static String GetFinalSQL(TComponent& object) {
    return Dispatch(object, [](auto& o) { return o.GetFinalSQL(); });
  }
  static void SetSQLText(TComponent& object, const String& text, bool disableParamScan,
                         bool disableMacroScan) {
    StatementOf(object).SetSQLText(text, disableParamScan, disableMacroScan);
  }
  static void Execute(TComponent& object) {
    Dispatch(object, [](auto& o) { o.Execute(); });
  }
  static int GetRowsAffected(TComponent& object) {
    return Dispatch(object, [](auto& o) { return o.RowsAffected(); });
  }
  static TCRCommand* GetCommand(TComponent& object) {
    return Dispatch(object, [](auto& o) { return o.Command(); });
  }
  static TCustomDAConnection* UsedConnection(TComponent& object) {
    return Dispatch(object, [](auto& o) { return o.UsedConnection(); });
  }
};

}  // namespace tervak
