// TMemDataSet: the store, opening and closing, record buffers, moving.
#include "tervak/recordstore/mem_data_set.h"

#include <cstring>

#include "tervak/recordstore/condition.h"

namespace tervak {

// --- The store

void TMemDataSet::CreateData() { SetData(New<TMemData>()); }

void TMemDataSet::SetData(Own<TData> data) {
  FData = std::move(data);
  FieldDefs.Updated = false;
  if (!FData) return;
  FData->SetCachedUpdates(FCachedUpdates);
  FData->LocalUpdate = FLocalUpdate;
  FData->SparseArrays = FSparseArrays;
  FData->SetFilterItemTypes(FUpdateRecordTypes);
  if (TMemData* mem = MemData()) mem->SetIndexFieldNames(FIndexFieldNames);

  FData->OnPerformAppend = [this] { PerformHook(&TDataSetUpdater::PerformAppend); };
  FData->OnPerformDelete = [this] { PerformHook(&TDataSetUpdater::PerformDelete); };
  FData->OnPerformUpdate = [this] { PerformHook(&TDataSetUpdater::PerformUpdate); };
  FData->OnPerformLock = [this] {
    if (FService && FService->Updater()) FService->Updater()->PerformLock();
  };
  FData->OnPerformUnLock = [this] {
    if (FService && FService->Updater()) FService->Updater()->PerformUnLock();
  };
  FData->OnApplyRecord = [this](TUpdateKind kind, TUpdateAction& action, bool isLast) {
    DoApplyRecord(kind, action, isLast);
  };
  FData->OnApplyUpdatesDone = [this] {
    TDataSetUpdater* updater = FService ? FService->Updater() : nullptr;
    if (updater && updater->IsBatchUpdate()) updater->FlushBatch();
  };
  FData->OnDropValues = [this] {
    if (HasRecord() && !FInsertPending && !FEditPending && !InCacheProcessing()) AddRefRecBuf(ActiveBuffer());
  };
  FData->OnFieldsDescribed = [this] { AddCalcFieldDescs(); };
  FData->OnCalcRecordFields = [this](uint8_t* target, const uint8_t* source) {
    CalcRecordFields(target, source);
  };
  SetLocalMDFilter();
}

void TMemDataSet::BeforeDestruction() noexcept {
  FDetailTimer.reset();
  FDetailLink.SetDataSource(nullptr);
  Quietly([&] { UnPrepare(); });
  Quietly([&] { SetData(nullptr); });
  Quietly([&] { SetDataSetService(nullptr); });
  TDataSet::BeforeDestruction();
}

TDataSetServiceClass TMemDataSet::GetDataSetServiceClass() const {
  static constexpr ClassRecord<TDataSetService, TMemDataSet&> record = {
      "TDataSetService", nullptr, MakerOf<TDataSetService, TDataSetService, TMemDataSet&>};
  return &record;
}

void TMemDataSet::SetDataSetService(Own<TDataSetService> service) { FService = std::move(service); }

TDataSetService& TMemDataSet::CheckDataSetService() {
  const TDataSetServiceClass serviceClass = GetDataSetServiceClass();
  if (!FService || FServiceClass != serviceClass) {
    FServiceClass = serviceClass;
    SetDataSetService(serviceClass.Make(*this));
  }
  return *FService;
}

void TMemDataSet::Prepare() {
  if (!FData || Prepared()) return;
  DetectDefaultFields();
  FData->Prepare();
  CheckDataSetService().LinkFieldDescs();
  CreateFieldDefs();
}

void TMemDataSet::UnPrepare() {
  Close();
  if (FData) FData->UnPrepare();
  if (!Destroying()) FieldDefs.Updated = false;
}

void TMemDataSet::SetSparseArrays(bool value) {
  if (value == FSparseArrays) return;
  CheckInactive();
  UnPrepare();  // the fields are others
  FSparseArrays = value;
  if (FData) FData->SparseArrays = value;
}

void TMemDataSet::Assign(const TPersistent& source) {
  auto* other = dynamic_cast<const TMemDataSet*>(&source);
  if (!other) return TDataSet::Assign(source);
  SetCachedUpdates(other->FCachedUpdates);
  RequiredFields = other->RequiredFields;
  SetLocalUpdate(other->FLocalUpdate);
  SetMasterSource(other->MasterSource());
  SetMasterFields(other->FMasterFields);
  SetDetailFields(other->FDetailFields);
  SetDetailDelay(other->FDetailDelay);
}

// --- Opening and closing

void TMemDataSet::OpenCursor(bool infoOnly) {
  TDataSet::OpenCursor(infoOnly);
  if (infoOnly) return;
  if (FOldRecBuf) FreeRecordBuffer(FOldRecBuf);
  FOldRecBuf = AllocRecordBuffer();
}

void TMemDataSet::InternalOpen() {
  Assert(FData != nullptr, "The dataset has no store");
  FData->Open();
  TDataSetService& service = CheckDataSetService();
  service.LinkFieldDescs();
  CreateFieldDefs();
  if (DefaultFields()) {
    CreateFields();
  } else {
    for (TField* field : Fields())
      if (field->FieldKind == fkData)
        if (const TFieldDef* def = FieldDefs.FindDef(field->FullName()))
          if (def->DataType == ftString && AcceptFieldForDef(*field, *def)) field->SetSize(def->Size);
  }
  if (NumberRange)
    for (size_t i = 0; i < FieldDefs.Count(); ++i) service.InitFieldDef(FieldDefs[i]);
  BindFields(true);
  InitBufferLayout();
  if (ObjectView) SetObjectFieldTypes(Fields());
  CompleteRecords();
  PrepareConstraints();

  bool filter = FCachedUpdates || Filtered();
  if (Filtered()) ActivateFilters();
  if (IsMasterActive() && IsLocalMasterDetail()) {
    UpdateLocalMDLinks(nullptr);
    filter = true;
  }
  if (filter) FData->FilterUpdated();
}

// What the store could not do while it was opened: the fields were not there yet.
void TMemDataSet::CompleteRecords() {
  TMemData* mem = MemData();
  if (!mem) return;
  const TFieldDescs& descs = FData->Fields();
  if (!descs.Empty() && descs[descs.Count() - 1]->FieldDescKind == fdkStoredCalculated) {
    mem->RecalcItems();
    if (mem->HasFilter()) mem->FilterUpdated();
  }
  if (mem->GetIndexFieldCount() > 0) mem->SortItems();
}

void TMemDataSet::InitBufferLayout() {
  FInfoOffset = (FData->DataSize() + FData->CalcDataSize() + 7) & ~7;
  FRecordBufferSize = FInfoOffset + static_cast<int>(sizeof(TRecordInfo));
}

void TMemDataSet::PrepareConstraints() {
  if (!FData->Active()) return;
  for (TFieldDesc* desc : FData->Fields()) desc->Constraint = nullptr;
  FData->Constraints.clear();
  FData->FieldConstraints.clear();
  for (const TCheckConstraint& check : Constraints) {
    if (check.CustomConstraint.empty()) continue;
    auto constraint = New<TConstraint>(FData.get(), check.CustomConstraint, check.ErrorMessage);
    constraint->Compile();
    FData->Constraints.push_back(std::move(constraint));
  }
  for (TField* field : Fields()) {
    TFieldDesc* desc = GetFieldDescByNo(field->FieldNo());
    if (!desc || field->CustomConstraint.empty()) continue;
    auto constraint =
        New<TFieldConstraint>(FData.get(), field->CustomConstraint, field->ConstraintErrorMessage, desc);
    constraint->Compile();
    desc->Constraint = constraint.get();
    FData->FieldConstraints.push_back(std::move(constraint));
  }
}

void TMemDataSet::InternalClose() {
  FLocalMDLinks.clear();
  if (!FData) return;
  BindFields(false);
  DestroyFields();
  FCalcFieldMap.clear();
  for (TFieldDesc* desc : FData->Fields()) desc->Constraint = nullptr;
  FData->Constraints.clear();
  FData->FieldConstraints.clear();
  FData->Close();
  DeactivateFilters();
}

void TMemDataSet::CloseCursor() {
  if (FDetailTimer) FDetailTimer->SetEnabled(false);
  if (FData && ActiveBuffer() && FData->HasComplexFields() && (FInsertPending || FEditPending)) {
    ReleaseRecBuf(ActiveBuffer(), true);
    FData->FreeComplexFields(ActiveBuffer(), FInsertPending);
  }
  FInsertPending = FEditPending = false;
  if (FOldRecBuf) FreeRecordBuffer(std::exchange(FOldRecBuf, nullptr));
  TDataSet::CloseCursor();
}

void TMemDataSet::DoAfterOpen() {
  TDataSet::DoAfterOpen();
  if (DataSetSettings.ChangeAfterOpen) DataEvent(deDataSetChange);
}

void TMemDataSet::DataReopen() { FData->Reopen(); }

void TMemDataSet::CheckNothingWaits() {
  if (Active()) CheckBrowseMode();
  if (UpdatesPending()) DatabaseError(u"DataSet must not have pending updates", this);
}

void TMemDataSet::InternalRefresh() {
  CheckNothingWaits();
  ReleaseAllRecBufs();
  ClearBuffers();  // their record ends here
  DataReopen();
  CompleteRecords();
  PrepareConstraints();
}

// --- Record buffers

uint8_t* TMemDataSet::AllocRecordBuffer() { return new uint8_t[static_cast<size_t>(FRecordBufferSize)](); }

void TMemDataSet::FreeRecordBuffer(uint8_t* buffer) {
  ReleaseRecBuf(buffer, true);
  delete[] buffer;
}

void TMemDataSet::AddRefRecBuf(uint8_t* buffer) {
  if (std::exchange(InfoOf(buffer).HoldsReferences, true)) return;
  FData->AddRefComplexFields(buffer);
}

void TMemDataSet::ReleaseRecBuf(uint8_t* buffer, bool withBlobs) {
  if (!InfoOf(buffer).HoldsReferences) return;
  FData->FreeComplexFields(buffer, withBlobs);
  InfoOf(buffer).HoldsReferences = false;
}

void TMemDataSet::ReleaseAllRecBufs() {
  for (uint8_t* buffer : {ActiveBuffer(), SpareBuffer()})
    if (buffer) ReleaseRecBuf(buffer, true);
}

void TMemDataSet::TakeStoredRecord(const TItemHeader& item) {
  uint8_t* const active = ActiveBuffer();
  ReleaseRecBuf(active, true);
  std::memcpy(active, item.Record(), static_cast<size_t>(FData->DataSize()));
  InfoOf(active).UpdateStatus = item.Status;
  GetCalcFields(active);
}

void TMemDataSet::InternalInitRecord(uint8_t* buffer) {
  ReleaseRecBuf(buffer, true);
  FData->InitRecord(buffer);
  if (FData->HasComplexFields()) FData->CreateComplexFields(buffer, true);
}

void TMemDataSet::InitRecordBuffer(uint8_t* buffer) {
  TDataSet::InitRecordBuffer(buffer);
  TRecordInfo& info = InfoOf(buffer);
  info.RecordNo = -1;
  info.UpdateStatus = usInserted;
  info.BookmarkFlag = bfInserted;
  FData->InitRecord(FOldRecBuf);
}

TGetResult TMemDataSet::GetRecord(uint8_t* buffer, TGetMode mode) {
  ReleaseRecBuf(buffer, true);
  const StillOpen open(*this);
  if (mode == gmNext)
    FData->GetNextRecord(buffer);
  else if (mode == gmPrior)
    FData->GetPriorRecord(buffer);
  else
    FData->GetRecord(buffer);
  open.Check();
  if (FData->GetBOF()) return grBOF;
  if (FData->GetEOF()) return grEOF;
  TRecordInfo& info = InfoOf(buffer);
  info.RecordNo = FData->GetRecordNo();
  info.UpdateStatus = FData->GetUpdateStatus();
  info.BookmarkFlag = bfCurrent;
  FData->GetBookmark(info.Bookmark);
  if (!CacheCalcFields) GetCalcFields(buffer);
  return grOK;
}

uint8_t* TMemDataSet::GetActiveRecBuf() {
  switch (State()) {
    case dsBrowse:
      if (FNewCacheRecBuf) return FNewCacheRecBuf;
      return HasRecord() ? ActiveBuffer() : nullptr;
    case dsBlockRead:
      return HasRecord() ? ActiveBuffer() : nullptr;
    case dsEdit:
    case dsInsert:
      return ActiveBuffer();
    case dsCalcFields:
      return CalcBuffer();
    case dsFilter:
      return FFilterRecBuf;
    case dsNewValue:
      return GetNewRecBuf();
    case dsOldValue:
      return GetOldRecBuf();
    default:
      return nullptr;
  }
}

uint8_t* TMemDataSet::GetOldRecBuf() {
  if (FOldCacheRecBuf) return FOldCacheRecBuf;
  if (!HasRecord()) return nullptr;
  UpdateCursorPos();
  std::memcpy(FOldRecBuf, ActiveBuffer(),
              static_cast<size_t>(FData->DataSize()));  // it may have left the store
  FData->GetOldRecord(FOldRecBuf);
  return FOldRecBuf;
}

void TMemDataSet::ClearCalcFields(uint8_t* buffer) {
  for (TFieldDesc* desc : FData->Fields())
    if (desc->FieldDescKind != fdkData) FData->SetNull(desc, buffer, true);
}

void TMemDataSet::CalcRecordFields(uint8_t* target, const uint8_t* source) {
  if (!HasCalcFields()) return;
  const size_t data = static_cast<size_t>(FData->DataSize());
  const size_t all = data + static_cast<size_t>(FData->CalcDataSize());
  Bytes buffer(static_cast<size_t>(FRecordBufferSize));
  std::memcpy(buffer.data(), source ? source : target, data);
  GetCalcFields(buffer.data());
  std::memcpy(target, buffer.data(), all);
}

// --- Moving

void TMemDataSet::GetBookmarkData(const uint8_t* buffer, TBookmark& bookmark) {
  bookmark.resize(sizeof(TRecBookmark));
  std::memcpy(bookmark.data(), &InfoOf(buffer).Bookmark, sizeof(TRecBookmark));
}

void TMemDataSet::SetBookmarkData(uint8_t* buffer, const TBookmark& bookmark) {
  Assert(bookmark.size() == sizeof(TRecBookmark), "Invalid bookmark");
  std::memcpy(&InfoOf(buffer).Bookmark, bookmark.data(), sizeof(TRecBookmark));
}

namespace {

class StoreBookmark {  // a dataset's bookmark as the store takes it; null for anything else
 public:
  explicit StoreBookmark(const TBookmark& bookmark) : FSet(bookmark.size() == sizeof(TRecBookmark)) {
    if (FSet) std::memcpy(&FValue, bookmark.data(), sizeof(TRecBookmark));
  }
  operator const TRecBookmark*() const { return FSet ? &FValue : nullptr; }

 private:
  TRecBookmark FValue;
  bool FSet;
};

}  // namespace

void TMemDataSet::InternalGotoBookmark(const TBookmark& bookmark) {
  if (!BookmarkValid(bookmark)) DatabaseError(u"Record not found", this);
  FData->SetToBookmark(StoreBookmark(bookmark));
}

void TMemDataSet::InternalSetToRecord(uint8_t* buffer) { FData->SetToBookmark(&InfoOf(buffer).Bookmark); }

bool TMemDataSet::BookmarkValid(const TBookmark& bookmark) {
  return FData && FData->BookmarkValid(StoreBookmark(bookmark));
}

int TMemDataSet::CompareBookmarks(const TBookmark& a, const TBookmark& b) {
  return FData ? FData->CompareBookmarks(StoreBookmark(a), StoreBookmark(b)) : 0;
}

int TMemDataSet::GetRecNo() {
  const uint8_t* buffer = Active() ? GetActiveRecBuf() : nullptr;
  return buffer ? InfoOf(buffer).RecordNo : 0;
}

void TMemDataSet::SetRecNo(int recNo) {
  CheckBrowseMode();
  DoBeforeScroll();
  FData->SetRecordNo(recNo);
  CursorPosChanged();
  Resync();
  DoAfterScroll();
}

void TMemDataSet::SetBlockReadSize(int size) {
  if (size > 0 || size < -1) UpdateCursorPos();
  TDataSet::SetBlockReadSize(size);
}

void TMemDataSet::SetIndexFieldNames(const String& value) {
  if (value == FIndexFieldNames) return;
  if (Active()) {
    CheckBrowseMode();
    UpdateCursorPos();
  }
  if (TMemData* mem = MemData()) {
    mem->SetIndexFieldNames(value);
    if (Active() && !IsLocalMasterDetail()) Resync();
  }
  FIndexFieldNames = value;
}

}  // namespace tervak
