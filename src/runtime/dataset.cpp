#include "tervak/runtime/dataset.h"

#include <algorithm>

#include "tervak/runtime/scoped_value.h"

namespace tervak {

void DatabaseError(const String& message, const TComponent* component) {
  if (component && !component->Name().empty()) throw EDatabaseError(component->Name() + u": " + message);
  throw EDatabaseError(message);
}

String ExtractFieldName(StringView names, size_t& position) {
  const size_t end = std::min(names.find(u';', position), names.size());
  const String name = Trim(names.substr(position, end - position));
  position = end + 1;
  return name;
}

// --- Open and closed

void TDataSet::SetActive(bool value) {
  if (value == Active() || FSwitching) return;
  CheckNotCalculating();
  if (value) {
    {
      const ScopedValue switching(FSwitching, true);
      FireBefore(BeforeOpen);
    }
    const InUse use(*this);
    try {
      OpenCursor(false);
      FState = dsBrowse;
      GetNextRecord();
      FBof = true;
      FEof = !FHasRecord;
      DataEvent(deUpdateState);
    } catch (...) {
      FState = dsInactive;
      Quietly([&] { CloseCursor(); });
      Quietly([&] { DataEvent(deUpdateState); });
      throw;
    }
    DoAfterOpen();
    DoAfterScroll();
  } else {
    {
      const ScopedValue switching(FSwitching, true);
      Fire(BeforeClose);
      ++FClosings;
      SetState(dsInactive);
      FBlockReadSize = 0;
      CloseCursor();
    }
    Fire(AfterClose);
  }
}

void TDataSet::OpenCursor(bool infoOnly) {
  if (infoOnly) return InternalInitFieldDefs();
  DetectDefaultFields();
  InternalOpen();
  FActiveBuffer = AllocRecordBuffer();
  FSpareBuffer = AllocRecordBuffer();
  ClearBuffers();
  FBof = FEof = true;
}

void TDataSet::CloseCursor() {
  ClearBuffers();
  FBof = FEof = true;
  // The buffers go first: they refer to values that the store holds.
  for (uint8_t** buffer : {&FActiveBuffer, &FSpareBuffer})
    if (*buffer) FreeRecordBuffer(std::exchange(*buffer, nullptr));
  InternalClose();
}

void TDataSet::CheckActive() {
  if (!Active()) DatabaseError(u"Cannot perform this operation on a closed dataset", this);
}

void TDataSet::StillOpen::Check() const {
  if (!*this) DatabaseError(u"Cannot perform this operation on a closed dataset", &FDataSet);
}

void TDataSet::CheckInactive() {
  if (Active()) DatabaseError(u"Cannot perform this operation on an open dataset", this);
}

void TDataSet::BeforeDestruction() noexcept {
  Quietly([&] { Close(); });
  while (!FDataSources.empty()) Quietly([source = FDataSources.back()] { source->SetDataSet(nullptr); });
  TComponent::BeforeDestruction();
}

void TDataSet::FreedInUse() noexcept {
  TComponent::FreedInUse();
  Quietly([&] { Close(); });
  ++FClosings;
}

void TDataSet::InternalHandleException() { HandleException(); }

// --- Fields

void TDataSet::CreateField(TFields& list, const TFieldDef& def, bool fullName) {
  const TFieldClass fieldClass = GetFieldClass(def);
  if (!fieldClass) DatabaseError(Format(u"Field '%s' is of an unknown type", def.FullName()), this);
  Own<TField> made = fieldClass.Make();
  made->FFieldName = fullName ? def.FullName() : def.Name;
  made->FDataType = def.DataType;
  made->FSize = def.Size;
  made->Required = def.Required;
  made->ReadOnly = def.Attributes & faReadonly;
  TField* field = list.Add(std::move(made));
  if (TFields* children = field->ChildFields(); children && !fullName)
    for (size_t i = 0; i < def.ChildDefs.Count(); ++i) CreateField(*children, def.ChildDefs[i], false);
}

void TDataSet::CreateFields() {
  const std::function<void(const TFieldDefs&)> create = [&](const TFieldDefs& defs) {
    for (size_t i = 0; i < defs.Count(); ++i) {
      const TFieldDef& def = defs[i];
      if (def.DataType == ftUnknown || def.Attributes & faHiddenCol) continue;
      if (!ObjectView && def.ChildDefs.Count() > 0)
        create(def.ChildDefs);
      else
        CreateField(FFields, def, !ObjectView);
    }
  };
  FFieldsCreated = true;
  create(FieldDefs);
}

void TDataSet::DestroyFields() {
  if (!std::exchange(FFieldsCreated, false)) return;
  std::vector<Own<TField>> fields = FFields.Release();
  if (!IsInUse())
    FRetiredFields.clear();
  else
    std::move(fields.begin(), fields.end(), std::back_inserter(FRetiredFields));
}

void TDataSet::BindFields(bool bind) {
  FHasCalcFields = false;
  for (TField* field : FFields) BindField(*field, bind);
}

void TDataSet::BindField(TField& field, bool bind) {
  const TFieldDef* def = nullptr;
  field.FFieldNo = 0;
  if (!bind) return;
  if (field.FieldKind == fkData) {
    const String name = field.FullName();
    def = FieldDefs.FindDef(name);
    if (!def) DatabaseError(Format(u"Field '%s' not found", name), this);
    if (!AcceptFieldForDef(field, *def))
      DatabaseError(Format(u"Type mismatch for field '%s', expecting: %s actual: %s", name,
                           FieldTypeName(field.DataType()), FieldTypeName(def->DataType)),
                    this);
    field.FFieldNo = def->FieldNo;
  } else {
    field.FFieldNo = -1;
    FHasCalcFields = true;
  }
  field.FDataSize = GetFieldDataSize(field);
  field.Bind(def);
  if (TFields* children = field.ChildFields())
    for (TField* child : *children) BindField(*child, bind);
}

bool TDataSet::AcceptFieldForDef(const TField& field, const TFieldDef& def) {
  static constexpr std::initializer_list<TFieldType> families[] = {
      {ftString, ftFixedChar, ftWideString, ftFixedWideChar, ftGuid},
      {ftSmallint, ftInteger, ftWord, ftAutoInc, ftLongWord, ftShortint, ftByte},
      {ftBytes, ftVarBytes},
      {ftBlob, ftMemo, ftGraphic, ftFmtMemo, ftParadoxOle, ftDBaseOle, ftTypedBinary, ftOraBlob, ftOraClob,
       ftWideMemo},
  };
  if (field.DataType() == def.DataType) return true;
  return std::any_of(std::begin(families), std::end(families), [&](auto& family) {
    const auto has = [&](TFieldType type) {
      return std::find(family.begin(), family.end(), type) != family.end();
    };
    return has(field.DataType()) && has(def.DataType);
  });
}

size_t TDataSet::GetFieldDataSize(TField& field) {
  const size_t size = static_cast<size_t>(std::max(field.Size(), 0));
  switch (field.DataType()) {
    case ftString:
    case ftFixedChar:
      return size + 1;
    case ftGuid:
      return std::max<size_t>(size, 38) + 1;
    case ftWideString:
    case ftFixedWideChar:
      return 2 * (size + 1);
    case ftBytes:
    case ftVarBytes:
      return size + 2;
    default:
      return 40;
  }
}

Variant TDataSet::FieldValues(const String& names) {
  if (names.find(u';') == names.npos) return FieldByName(names).Value();
  Variant::Array values;
  for (TField* field : FFields.List(names)) values.push_back(field->Value());
  return values;
}

Variant TDataSet::GetStateFieldValue(TDataSetState state, TField& field) {
  TempState temp(*this, state);
  return field.Value();
}

void TDataSet::SetStateFieldValue(TDataSetState state, TField& field, const Variant& value) {
  TempState temp(*this, state);
  field.SetValue(value);
}

Variant TDataSet::ReadRecord(uint8_t* buffer, const String& names) {
  const TempState temp(*this, dsCalcFields);
  const ScopedValue reading(FCalcBuffer, buffer);
  return FieldValues(names);
}

void TDataSet::GetCalcFields(uint8_t* buffer) {
  if (!FHasCalcFields) return;
  const TempState temp(*this, dsCalcFields);
  const ScopedValue calculating(FCalcBuffer, buffer);
  ClearCalcFields(buffer);
  for (TField* field : FFields) {
    if (field->FieldKind != fkLookup || !field->LookupDataSet || !field->LookupDataSet->Active()) continue;
    const StillOpen open(*this);  // the other dataset has handlers, too
    const Variant value = field->LookupDataSet->Lookup(field->LookupKeyFields, FieldValues(field->KeyFields),
                                                       field->LookupResultField);
    open.Check();
    field->SetValue(value);
  }
  DoOnCalcFields();
}

// --- The current record

void TDataSet::ActivateSpare() {
  std::swap(FActiveBuffer, FSpareBuffer);
  FHasRecord = true;
  FCursorHere = true;
}

void TDataSet::ClearBuffers() {
  FHasRecord = false;
  FCursorHere = false;
}

void TDataSet::UpdateCursorPos() {
  if (!FHasRecord || FCursorHere) return;
  const StillOpen open(*this);  // records may have to come first, with handlers around them
  switch (GetBookmarkFlag(FActiveBuffer)) {
    case bfBOF:
      InternalFirst();
      break;
    case bfEOF:
      InternalLast();
      break;
    default:
      InternalSetToRecord(FActiveBuffer);
  }
  open.Check();
  FCursorHere = true;
}

bool TDataSet::ReadNeighbour(TGetMode mode) {
  UpdateCursorPos();
  FCursorHere = false;
  const InUse use(*this);
  const StillOpen open(*this);
  const bool found = GetRecord(FSpareBuffer, mode) == grOK;
  open.Check();
  if (found) ActivateSpare();
  return found;
}

bool TDataSet::GetNextRecord() { return ReadNeighbour(gmNext); }
bool TDataSet::GetPriorRecord() { return ReadNeighbour(gmPrior); }

void TDataSet::Resync(bool exact) {
  if (!Active()) return;
  FCursorHere = false;
  const InUse use(*this);
  const StillOpen open(*this);
  bool found = GetRecord(FSpareBuffer, gmCurrent) == grOK;
  if (exact && !found) DatabaseError(u"Record not found", this);
  found = found || GetRecord(FSpareBuffer, gmNext) == grOK || GetRecord(FSpareBuffer, gmPrior) == grOK;
  open.Check();
  if (found)
    ActivateSpare();
  else
    ClearBuffers();
  FBof = FEof = !found;
  DataEvent(deDataSetChange);
}

// --- Moving

void TDataSet::CheckNotCalculating() const {
  if (IsCalculating()) DatabaseError(u"Cannot perform this operation while fields are calculated", this);
}

void TDataSet::DoBeforeScroll() {
  const TDataSetState state = FState;
  FireBefore(BeforeScroll);
  if (FState != state) DatabaseError(u"BeforeScroll cannot begin or end an edit", this);
}

void TDataSet::CheckBiDirectional() {
  if (FUniDirectional) DatabaseError(u"Operation not allowed on a unidirectional dataset", this);
}

void TDataSet::First() {
  CheckBrowseMode();
  if (FUniDirectional) {
    if (FBof) return;
    Close();
    return Open();
  }
  DoBeforeScroll();
  ClearBuffers();
  InternalFirst();
  GetNextRecord();
  FBof = true;
  FEof = !FHasRecord;
  DataEvent(deDataSetChange);
  DoAfterScroll();
}

void TDataSet::Last() {
  CheckBiDirectional();
  CheckBrowseMode();
  DoBeforeScroll();
  ClearBuffers();
  const StillOpen open(*this);
  InternalLast();
  open.Check();
  GetPriorRecord();
  FEof = true;
  FBof = !FHasRecord;
  DataEvent(deDataSetChange);
  DoAfterScroll();
}

int TDataSet::MoveBy(int distance) {
  CheckBrowseMode();
  if (distance == 0 || (distance > 0 ? FEof : FBof)) return 0;
  if (distance < 0) CheckBiDirectional();
  const bool events = FState != dsBlockRead;
  if (events) DoBeforeScroll();
  FBof = FEof = false;
  int moved = 0;
  while (moved != distance) {
    if (!(distance > 0 ? GetNextRecord() : GetPriorRecord())) {
      (distance > 0 ? FEof : FBof) = true;
      break;
    }
    moved += distance > 0 ? 1 : -1;
  }
  if (moved != 0) DataEvent(deDataSetScroll);
  if (events) DoAfterScroll();
  return moved;
}

bool TDataSet::Locate(const String&, const Variant&, int) { return false; }
Variant TDataSet::Lookup(const String&, const Variant&, const String&) { return Variant::Null(); }

TBookmark TDataSet::GetBookmark() {
  TBookmark bookmark;
  if (FHasRecord) GetBookmarkData(FActiveBuffer, bookmark);
  return bookmark;
}

void TDataSet::GotoBookmark(const TBookmark& bookmark) {
  if (bookmark.empty()) return;
  CheckBrowseMode();
  DoBeforeScroll();
  CursorPosChanged();
  InternalGotoBookmark(bookmark);
  Resync(true);
  DoAfterScroll();
}

void TDataSet::SetBlockReadSize(int size) {
  if (size == FBlockReadSize) return;
  if (size > 0 && FState != dsBlockRead) {
    CheckBrowseMode();
    SetState(dsBlockRead);
  } else if (size <= 0 && FState == dsBlockRead) {
    SetState(dsBrowse);
    DataEvent(deDataSetChange);
  }
  FBlockReadSize = std::max(size, 0);
}

// --- Editing

void TDataSet::CheckBrowseMode() {
  if (FState == dsBrowse && FDataSources.empty()) return;  // the step of every row
  CheckActive();
  CheckNotCalculating();
  const StillOpen open(*this);
  DataEvent(deCheckBrowseMode);
  if (FState == dsEdit || FState == dsInsert) {
    DataEvent(deUpdateRecord);
    if (FModified)
      Post();
    else
      Cancel();
  } else if (FState == dsSetKey) {
    Post();
  }
  open.Check();
}

void TDataSet::CheckCanModify() {
  if (!CanModify()) DatabaseError(u"Cannot modify a read-only dataset", this);
}

void TDataSet::AttemptOn(void (TDataSet::*operation)(), const TErrorEvent& onError) {
  const InUse use(*this);
  const StillOpen open(*this);
  while (true) {
    try {
      UpdateCursorPos();
      (this->*operation)();
      return open.Check();
    } catch (const EDatabaseError& error) {
      TDataAction action = daFail;
      if (onError && open) onError(*this, error, action);
      if (action == daFail) throw;
      if (action == daAbort) Abort();
      open.Check();
    }
  }
}

void TDataSet::Edit() {
  if (FState == dsEdit || FState == dsInsert) return;
  if (!FHasRecord) return Insert();
  CheckBrowseMode();
  CheckCanModify();
  FireBefore(BeforeEdit);
  AttemptOn(&TDataSet::InternalEdit, OnEditError);
  GetCalcFields(FActiveBuffer);
  SetState(dsEdit);
  DataEvent(deRecordChange);
  Fire(AfterEdit);
}

void TDataSet::InitRecordBuffer(uint8_t* buffer) {
  InternalInitRecord(buffer);
  ClearCalcFields(buffer);
}

void TDataSet::BeginNewRecord(bool append) {
  CheckBrowseMode();
  CheckCanModify();
  FireBefore(BeforeInsert);
  DoBeforeScroll();
  InternalInsert();
  // The new record remembers in front of which one it goes.
  const TBookmark place = GetBookmark();
  const TBookmarkFlag flag = append ? bfEOF : place.empty() ? bfBOF : bfInserted;
  InitRecordBuffer(FSpareBuffer);
  SetBookmarkFlag(FSpareBuffer, flag);
  if (!place.empty()) SetBookmarkData(FSpareBuffer, place);
  ActivateSpare();
  FCursorHere = false;
  const StillOpen open(*this);
  try {
    SetState(dsInsert);
    DoOnNewRecord();
    FModified = false;
  } catch (...) {
    if (!open) throw;
    Quietly([&] { UpdateCursorPos(); });
    Quietly([&] { InternalCancel(); });
    SetState(dsBrowse);
    Quietly([&] { Resync(); });
    throw;
  }
  DataEvent(deDataSetChange);
  Fire(AfterInsert);
  DoAfterScroll();
}

void TDataSet::InternalPost() {
  for (TField* field : FFields)
    if (field->Required && !field->ReadOnly && field->FieldKind == fkData && field->IsNull())
      DatabaseError(Format(u"Field '%s' must have a value", field->DisplayName()), this);
}

void TDataSet::Post() {
  CheckActive();
  DataEvent(deUpdateRecord);
  if (FState != dsEdit && FState != dsInsert) return;
  const StillOpen open(*this);
  DataEvent(deCheckBrowseMode);
  Fire(BeforePost);
  open.Check();
  AttemptOn(&TDataSet::InternalPost, OnPostError);
  SetState(dsBrowse);
  Resync();
  Fire(AfterPost);
}

void TDataSet::Cancel() {
  if (FState != dsEdit && FState != dsInsert) return;
  const bool scrolls = FState == dsInsert;
  const StillOpen open(*this);
  DataEvent(deCheckBrowseMode);
  Fire(BeforeCancel);
  open.Check();
  if (scrolls) DoBeforeScroll();
  UpdateCursorPos();
  InternalCancel();
  SetState(dsBrowse);
  Resync();
  Fire(AfterCancel);
  if (scrolls) DoAfterScroll();
}

void TDataSet::Delete() {
  CheckActive();
  CheckNotCalculating();
  if (FState == dsInsert || FState == dsSetKey) return Cancel();
  if (!FHasRecord) DatabaseError(u"Cannot perform this operation on an empty dataset", this);
  const StillOpen open(*this);
  DataEvent(deCheckBrowseMode);
  Fire(BeforeDelete);
  open.Check();
  DoBeforeScroll();
  if (FState == dsEdit) {  // what it has changed in place is no part of the record that goes
    UpdateCursorPos();
    InternalCancel();
    SetState(dsBrowse);
    open.Check();
  }
  AttemptOn(&TDataSet::InternalDelete, OnDeleteError);
  SetState(dsBrowse);
  Resync();
  Fire(AfterDelete);
  DoAfterScroll();
}

void TDataSet::Refresh() {
  const InUse use(*this);
  DoBeforeRefresh();
  CheckBrowseMode();
  UpdateCursorPos();
  CursorPosChanged();
  try {
    InternalRefresh();
  } catch (...) {
    Quietly([&] { Resync(); });
    throw;
  }
  Resync();
  DoAfterRefresh();
}

// --- Those who follow

void TDataSet::SetState(TDataSetState state) {
  if (state == FState) return;
  FState = state;
  FModified = false;
  DataEvent(deUpdateState);
}

void TDataSet::DataEvent(TDataEvent event, TField* field) {
  if (event == deFieldChange && field && (FState == dsEdit || FState == dsInsert)) {
    if (field->FieldKind == fkData) {
      FModified = true;
      GetCalcFields(FActiveBuffer);
    }
    if (field->OnChange) {
      const InUse use(*this);
      field->OnChange(*field);
    }
  }
  if (FDisableCount > 0 || FDataSources.empty()) return;
  const std::vector<TDataSource*> sources = FDataSources;  // one may leave meanwhile
  for (TDataSource* source : sources)
    if (std::find(FDataSources.begin(), FDataSources.end(), source) != FDataSources.end())
      source->DataEvent(event, field);
}

void TDataSet::EnableControls() {
  if (FDisableCount == 0 || --FDisableCount > 0) return;
  DataEvent(deUpdateState);
  if (Active()) DataEvent(deDataSetChange);
}

bool TDataSet::IsLinkedTo(TDataSource* source) { return source && source->IsLinkedTo(this); }

void TDataSet::GetDetailLinkFields(std::vector<TField*>& master, std::vector<TField*>& detail) {
  master.clear();
  detail.clear();
}

}  // namespace tervak
