#pragma once

#include <array>

#include "tervak/components/dataset.h"

namespace tervak {

// The user's own statements for the changes of a dataset: a text for each kind, or a statement component that
// runs in its place. Set it as the UpdateObject of the dataset. Kinds: stInsert, stUpdate, stDelete, stLock,
// stRefresh.
class TCustomDAUpdateSQL : public TComponent {
 public:
  using TComponent::TComponent;

  TStrings& SQL(TStatementType type) { return *FSQL.at(static_cast<size_t>(type)); }
  TComponent* StatementObject(TStatementType type) const { return FObjects[static_cast<size_t>(type)]; }
  void SetStatementObject(TStatementType type, TComponent* object);  // a dataset or a TCustomDASQL
  TCustomDADataSet* DataSet() const { return FDataSet; }
  void SetDataSet(TCustomDADataSet* dataSet);

  void ExecSQL(TUpdateKind kind);  // runs the text with values of the dataset's current record
  void CheckObjects(const TCustomDADataSet& dataSet) const;  // raises when it cannot serve the dataset

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  void Notification(TComponent* component, TOperation operation) override;
  void AssignTo(TPersistent& target) const override;

 private:
  static void CheckObject(const TComponent* object, const TCustomDADataSet* dataSet);

  TCustomDADataSet* FDataSet = nullptr;
  std::array<std::unique_ptr<TStrings>, StatementTypeCount> FSQL;
  std::array<TComponent*, StatementTypeCount> FObjects{};
};

TStatementType StatementTypeOf(TUpdateKind kind);

}  // namespace tervak
