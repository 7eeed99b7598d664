// TMemDataSet: filters, and following a master.
#include "tervak/common/variant_equal.h"
#include "tervak/recordstore/mem_data_set.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- Filters

void TMemDataSet::ActivateFilters() {
  if (!FData) return;
  DeactivateFilters();
  FData->FilterCaseInsensitive = FilterOptions() & foCaseInsensitive;
  FData->FilterNoPartialCompare = FilterOptions() & foNoPartialCompare;
  if (OnFilterRecord()) FData->OnFilterRecord = [this](uint8_t* recBuf) { return DoFilterRecord(recBuf); };
  try {
    if (!Trim(Filter()).empty()) FData->SetFilterText(Filter());
  } catch (...) {
    DeactivateFilters();
    throw;
  }
}

void TMemDataSet::DeactivateFilters() {
  if (!FData) return;
  FData->OnFilterRecord = nullptr;
  FData->SetFilterText({});
}

void TMemDataSet::FiltersChanged(bool goFirst) {
  FData->FilterUpdated();
  Resync();
  if (goFirst) First();
}

void TMemDataSet::SetFiltered(bool value) {
  if (Active()) {
    CheckBrowseMode();
    UpdateCursorPos();
  }
  if (value == Filtered()) return;
  if (value)
    ActivateFilters();
  else
    DeactivateFilters();
  TDataSet::SetFiltered(value);
  if (Active()) FiltersChanged(true);
}

void TMemDataSet::ChangeFilter(const String& text, int options) {
  if (Active()) {
    CheckBrowseMode();
    UpdateCursorPos();
  }
  if (text == Filter() && options == FilterOptions()) return;
  const String oldText = Filter();
  const int oldOptions = FilterOptions();
  TDataSet::SetFilterText(text);
  TDataSet::SetFilterOptions(options);
  if (Filtered()) {
    try {
      ActivateFilters();
    } catch (...) {  // a text that is no condition changes nothing
      TDataSet::SetFilterText(oldText);
      TDataSet::SetFilterOptions(oldOptions);
      ActivateFilters();
      throw;
    }
  }
  if (Active() && Filtered()) FiltersChanged(true);
}

void TMemDataSet::SetOnFilterRecord(TFilterRecordEvent event) {
  if (Active()) {
    CheckBrowseMode();
    UpdateCursorPos();
  }
  TDataSet::SetOnFilterRecord(std::move(event));
  if (!FData) return;
  FData->OnFilterRecord = nullptr;
  if (Filtered() && OnFilterRecord())
    FData->OnFilterRecord = [this](uint8_t* recBuf) { return DoFilterRecord(recBuf); };
  if (Active() && Filtered()) FiltersChanged(true);
}

bool TMemDataSet::DoFilterRecord(uint8_t* recBuf) {
  const TempState temp(*this, dsFilter);
  const ScopedValue filtering(FFilterRecBuf, recBuf);
  bool accept = true;
  try {
    OnFilterRecord()(*this, accept);
  } catch (...) {
    InternalHandleException();
  }
  return accept;
}

// --- The link to the master

String TMemDataSet::ExtractFieldName(StringView names, size_t& position) {
  return tervak::ExtractFieldName(names, position);
}

void TMemDataSet::SetLocalMDFilter() {
  if (!FData) return;
  if (IsLocalMasterDetail())
    FData->OnMasterDetailFilter = [this](uint8_t* recBuf) { return DoMasterDetailFilter(recBuf); };
  else
    FData->OnMasterDetailFilter = nullptr;
}

// The fields that MasterFields and DetailFields name, pair by pair; null for a detail field that is not there.
// None without an open master.
std::vector<std::pair<TField*, TField*>> TMemDataSet::LinkedFields() {
  std::vector<std::pair<TField*, TField*>> pairs;
  if (!HasLocalMDFields() || !IsMasterActive()) return pairs;
  for (size_t m = 0, d = 0; m < FMasterFields.size() && d < FDetailFields.size();) {
    TField* master = MasterSource()->DataSet()->FindField(ExtractFieldName(FMasterFields, m));
    TField* detail = FindField(ExtractFieldName(FDetailFields, d));
    if (master) pairs.emplace_back(master, detail);
  }
  return pairs;
}

bool TMemDataSet::SetLocalMDLinks(TField* changed) {
  std::vector<TLocalMDLink> links;
  bool differs = false;
  for (const auto& [masterField, detailField] : LinkedFields()) {
    if (!detailField) continue;
    TLocalMDLink link;
    const TFieldDesc* desc = GetFieldDesc(*detailField);
    if (!desc) throw Exception(Format(u"Field %s not found", detailField->FieldName()));
    link.DetailFieldNo = desc->FieldNo;
    link.MasterValue = masterField->Value();
    try {
      link.Value = ConvertLocateValues(link.MasterValue, desc->GetMapDataType(), true);
    } catch (const EConvertError&) {
      link.Matches = false;
    }
    const size_t index = links.size();
    differs = differs || changed == masterField || index >= FLocalMDLinks.size() ||
              FLocalMDLinks[index].DetailFieldNo != link.DetailFieldNo ||
              !VarEqual(FLocalMDLinks[index].MasterValue, link.MasterValue);
    links.push_back(std::move(link));
  }
  differs |= links.size() != FLocalMDLinks.size();
  if (differs && Active()) CheckBrowseMode();  // an edit belongs to the old master
  FLocalMDLinks = std::move(links);
  return differs;
}

bool TMemDataSet::DoMasterDetailFilter(uint8_t* recBuf) {
  if (!DataSetSettings.FollowInsertingMaster && IsMasterActive() && MasterSource()->DataSet()->IsEmpty())
    return false;
  for (const TLocalMDLink& link : FLocalMDLinks) {
    const TFieldDesc* desc = GetFieldDescByNo(link.DetailFieldNo);
    if (!link.Matches || !desc) return false;
    const bool null = FData->GetNull(desc, recBuf);
    if (link.Value.IsNull != null) return false;
    if (!null && (FData->CompareFieldValue(link.Value, desc, recBuf, vcNone, true) != 0 ||
                  FData->CompareDigits(link.MasterValue, desc, recBuf) != 0))
      return false;
  }
  return true;
}

void TMemDataSet::MasterChanged(TField* field) {
  if (!IsMasterActive() || MasterSource()->DataSet()->State() == dsSetKey || !UpdateLocalMDLinks(field))
    return;
  if (FDetailTimer && FDetailTimer->Interval() > 0) {
    FDetailTimer->SetEnabled(false);
    FDetailTimer->SetEnabled(true);
  } else {
    DoDetailTimer();
  }
}

void TMemDataSet::DoDetailTimer() {
  if (FDetailTimer) FDetailTimer->SetEnabled(false);
  if (!Active() || !IsLocalMasterDetail()) return;
  CheckBrowseMode();
  UpdateCursorPos();
  FiltersChanged(true);
}

void TMemDataSet::RefreshDetail() {
  if (!Active()) return;
  CheckBrowseMode();
  UpdateCursorPos();
  UpdateLocalMDLinks(nullptr);
  FiltersChanged(false);
}

void TMemDataSet::SetMasterSource(TDataSource* source) {
  if (source == MasterSource()) return;
  if (IsLinkedTo(source)) DatabaseError(u"Circular data links are not allowed", this);
  const bool linked = HasLocalMDFields();
  FDetailLink.SetDataSource(source);
  SetLocalMDFilter();
  if (linked || HasLocalMDFields()) RefreshDetail();
}

void TMemDataSet::ChangeLinkFields(String& names, const String& value) {
  if (value == names) return;
  const bool linked = HasLocalMDFields();
  names = value;
  SetLocalMDFilter();
  if (linked || HasLocalMDFields()) RefreshDetail();
}

void TMemDataSet::SetDetailDelay(int ms) {
  if (ms == FDetailDelay) return;
  FDetailDelay = ms;
  if (!FDetailTimer) {
    FDetailTimer = New<TCRTimer>();
    FDetailTimer->SetEnabled(false);
    FDetailTimer->SetOnTimer([this] { DoDetailTimer(); });
  }
  FDetailTimer->SetInterval(static_cast<uint32_t>(std::max(ms, 0)));
}

void TMemDataSet::GetDetailLinkFields(std::vector<TField*>& master, std::vector<TField*>& detail) {
  master.clear();
  detail.clear();
  for (const auto& [masterField, detailField] : LinkedFields()) {
    master.push_back(masterField);
    if (detailField) detail.push_back(detailField);
  }
}

TDataSet* TDADetailDataLink::GetDetailDataSet() { return &FDetail; }

void TDADetailDataLink::ActiveChanged() {
  if (Active() && FDetail.Active() && !FDetail.Destroying()) FDetail.MasterChanged(nullptr);
}

void TDADetailDataLink::RecordChanged(TField* field) {
  if (!FDetail.Active() || (field && field->DataSet() != DataSet())) return;
  if (field) {
    if (FDetail.State() == dsEdit || FDetail.State() == dsInsert) return;
    // A new master has no details yet.
    if (DataSet()->State() == dsInsert && !DataSetSettings.FollowInsertingMaster) return;
  }
  FDetail.MasterChanged(field);
}

void TDADetailDataLink::CheckBrowseMode() {
  if (!FDetail.Active()) return;
  const bool editing = FDetail.State() == dsEdit || FDetail.State() == dsInsert;
  if (!(editing && DataSet()->State() == dsInsert)) FDetail.CheckBrowseMode();
}

}  // namespace tervak
