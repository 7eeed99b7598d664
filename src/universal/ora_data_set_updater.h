#pragma once

#include "tervak/components/updater.h"

namespace tervak {

// Writes changes to an Oracle database. A new record's key may come from a sequence, and its ROWID comes
// back.
class TOraDataSetUpdater : public TDADataSetUpdater {
 public:
  using TDADataSetUpdater::TDADataSetUpdater;

  bool KeyAtInsert = false;  // the sequence is asked when a new record begins, not when it is posted

  bool PerformAppend() override;
  void PrepareAppend() override;
  bool KeepConnectionOnInsert() const override { return KeyAtInsert; }
  bool KeepConnectionOnEdit() const override;
  std::optional<Variant> GetDefaultExpressionValue(const String& expression) override;

 protected:
  void SetStatementOptions(TCustomDADataSet& statement, bool isGenerated) override;
  void Execute(TRequest& request) override;
  void SetDefaultParamType(TDAParam& param) const override;
  String GetBatchSQL(const String& text) const override;
  String GetBatchCheck() const override { return u" CHECK_ROWS(SQL%ROWCOUNT);"; }
  std::optional<Variant> GetIdentityValue(TRequest& request) override;

 private:
  void FetchSequenceValue();
};

}  // namespace tervak
