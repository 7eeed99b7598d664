// How others follow a dataset: a data source names the dataset, and links hang on the source.
#pragma once

#include "tervak/runtime/component.h"

namespace tervak {

class TDataLink;
class TDataSet;
class TField;

enum TDataEvent : uint8_t {
  deFieldChange,
  deRecordChange,
  deDataSetChange,  // any of the records may have changed
  deDataSetScroll,
  deLayoutChange,
  deUpdateRecord,     // the record is about to be posted: write back what is shown
  deUpdateState,      // the dataset's state changed
  deCheckBrowseMode,  // an edit is about to end
  dePropertyChange,
  deFieldListChange
};

class TDataSource : public TComponent {
 public:
  using TComponent::TComponent;
  TDataSet* DataSet() const { return FDataSet; }
  void SetDataSet(TDataSet* dataSet);
  bool IsLinkedTo(TDataSet* dataSet) const;  // through any number of masters

 protected:
  void Notification(TComponent* component, TOperation operation) override;
  void BeforeDestruction() noexcept override;

 private:
  friend class TDataLink;
  friend class TDataSet;
  void DataEvent(TDataEvent event, TField* field);

  TDataSet* FDataSet = nullptr;
  std::vector<TDataLink*> FLinks;
};

class TDataLink : public TObject {
 public:
  TDataSource* DataSource() const { return FDataSource; }
  void SetDataSource(TDataSource* source);
  TDataSet* DataSet() const { return FDataSource ? FDataSource->DataSet() : nullptr; }
  bool Active() const { return FActive; }  // the dataset is open

 protected:
  virtual void ActiveChanged() {}
  virtual void CheckBrowseMode() {}
  virtual void RecordChanged(TField*) {}  // null: the whole record, or another one
  void BeforeDestruction() noexcept override;

 private:
  friend class TDataSource;
  void UpdateActive();
  void DataEvent(TDataEvent event, TField* field);

  TDataSource* FDataSource = nullptr;
  bool FActive = false;
};

class TDetailDataLink : public TDataLink {  // makes its dataset follow the source's
 public:
  virtual TDataSet* GetDetailDataSet() { return nullptr; }
};

}  // namespace tervak
