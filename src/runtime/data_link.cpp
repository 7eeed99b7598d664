#include "tervak/runtime/data_link.h"

#include <algorithm>

#include "tervak/runtime/dataset.h"

namespace tervak {

void TDataSource::SetDataSet(TDataSet* dataSet) {
  if (dataSet == FDataSet) return;
  for (TDataSet* master = dataSet; master;) {
    const TDataSource* source = master->GetDataSource();
    if (source == this) DatabaseError(u"Circular data links are not allowed", this);
    master = source ? source->FDataSet : nullptr;
  }
  if (FDataSet) {  // the links leave the old one first: those that follow must see that the records are others
    std::erase(FDataSet->FDataSources, this);
    FDataSet = nullptr;
    DataEvent(deUpdateState, nullptr);
  }
  if (!dataSet) return;
  FDataSet = dataSet;
  FDataSet->FDataSources.push_back(this);
  DataEvent(deUpdateState, nullptr);
}

bool TDataSource::IsLinkedTo(TDataSet* dataSet) const {
  for (const TDataSource* source = this; source && source->FDataSet;
       source = source->FDataSet->GetDataSource())
    if (source->FDataSet == dataSet) return true;
  return false;
}

void TDataSource::Notification(TComponent* component, TOperation operation) {
  TComponent::Notification(component, operation);
  if (operation == TOperation::Remove && component == FDataSet) SetDataSet(nullptr);
}

void TDataSource::DataEvent(TDataEvent event, TField* field) {
  const InUse use(*this);
  const std::vector<TDataLink*> links = FLinks;  // a link may leave meanwhile
  for (TDataLink* link : links)
    if (std::find(FLinks.begin(), FLinks.end(), link) != FLinks.end()) link->DataEvent(event, field);
}

void TDataSource::BeforeDestruction() noexcept {
  while (!FLinks.empty()) {
    TDataLink* link = FLinks.back();
    FLinks.pop_back();
    link->FDataSource = nullptr;
    Quietly([&] { link->UpdateActive(); });
  }
  if (FDataSet) std::erase(FDataSet->FDataSources, this);
  FDataSet = nullptr;
  TComponent::BeforeDestruction();
}

void TDataLink::SetDataSource(TDataSource* source) {
  if (source == FDataSource) return;
  if (FDataSource) std::erase(FDataSource->FLinks, this);
  FDataSource = nullptr;
  UpdateActive();
  FDataSource = source;
  if (FDataSource) FDataSource->FLinks.push_back(this);
  UpdateActive();
}

void TDataLink::UpdateActive() {
  const bool active = DataSet() && DataSet()->Active();
  if (active == FActive) return;
  FActive = active;
  ActiveChanged();
}

void TDataLink::DataEvent(TDataEvent event, TField* field) {
  if (event == deUpdateState) return UpdateActive();
  if (!FActive) return;
  switch (event) {
    case deFieldChange:
    case deRecordChange:
      return RecordChanged(field);
    case deDataSetChange:
    case deDataSetScroll:
    case deLayoutChange:
      return RecordChanged(nullptr);
    case deCheckBrowseMode:
      return CheckBrowseMode();
    default:
      return;
  }
}

void TDataLink::BeforeDestruction() noexcept {
  if (FDataSource) std::erase(FDataSource->FLinks, this);
  FDataSource = nullptr;
  TObject::BeforeDestruction();
}

}  // namespace tervak
