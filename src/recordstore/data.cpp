#include "tervak/recordstore/data.h"

#include <algorithm>

#include "tervak/common/memory.h"
#include "tervak/recordstore/condition.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

TData::TData() : FFields(std::make_unique<TFieldDescs>()) {}
TData::~TData() = default;

void TData::BeforeDestruction() noexcept {
  Quietly([&] { Close(); });
  Quietly([&] { ClearFields(); });
  TObject::BeforeDestruction();
}

const TRecordSetClass& TData::RecordSetClass() const {
  static const auto& base = *new TRecordSetClass;
  return base;
}

// --- State

void TData::Open() {
  if (FActive) return;
  try {
    InitData();
    InternalOpen();
    if (FFilter && !FFilter->Text().empty()) {
      try {
        FFilter->Compile();
      } catch (...) {
        InternalClose();
        throw;
      }
    }
  } catch (...) {
    Quietly([&] { FreeData(); });
    if (FFilter) FFilter->Clear();
    throw;
  }
  FActive = true;
}

void TData::Close() {
  const auto close = [&] {
    if (FActive) InternalClose();
  };
  WithEnd(close, [&] {
    FActive = false;
    FreeData();
    if (AutoInitFields && !FPrepared) ClearFields();
    if (FFilter) FFilter->Clear();
  });
}

void TData::Reopen() {
  Close();
  Open();
}

void TData::Prepare() {
  InternalPrepare();
  FPrepared = true;
}

void TData::UnPrepare() {
  if (!FPrepared) return;
  FPrepared = false;
  if (AutoInitFields) ClearFields();
  InternalUnPrepare();
}

void TData::InitData() {
  FBof = FEof = true;
  FRecordCount = 0;
  FRecordNoOffset = 0;
}

// --- Fields

void TData::InitFields() {
  InternalInitFields();
  InitRecordSize();
  InitCalcDataSize();
  if (OnFieldsChanged) OnFieldsChanged();
}

void TData::ClearFields() {
  FFields->Clear();
  if (OnFieldsChanged) OnFieldsChanged();
}

void TData::InternalInitFields() {
  if (AutoInitFields) {
    {
      const ScopedValue quiet(OnFieldsChanged, nullptr);  // InitFields tells of the new ones
      ClearFields();
    }
    CreateFieldDescs();
    if (OnFieldsDescribed) OnFieldsDescribed();
    MakeNamesUnique();
  }
  FHasBlobFields = FHasComplexFields = false;
  for (const TFieldDesc* field : *FFields) {
    FHasBlobFields |= field->IsBlob();
    FHasComplexFields |= field->IsComplex();
  }
}

// Columns of one name become NAME, NAME_1, NAME_2; those without a name _0, _1.
void TData::MakeNamesUnique() {
  std::vector<TFieldDesc*> sorted;
  for (TFieldDesc* field : *FFields)
    if (!field->HasParent()) sorted.push_back(field);
  std::stable_sort(sorted.begin(), sorted.end(), [](const TFieldDesc* a, const TFieldDesc* b) {
    const int order = AnsiCompareText(a->Name(), b->Name());
    return order ? order < 0 : a->FieldNo < b->FieldNo;
  });
  std::vector<bool> duplicate(sorted.size());
  for (size_t i = 1; i < sorted.size(); ++i)
    if (AnsiSameText(sorted[i - 1]->Name(), sorted[i]->Name())) duplicate[i - 1] = duplicate[i] = true;

  int number = 0;
  for (size_t i = 0; i < sorted.size(); ++i) {
    const String name = sorted[i]->Name();
    if (!duplicate[i] && !name.empty()) {
      number = 0;
      continue;
    }
    const auto numbered = [&] { return name + u"_" + IntToStr(number); };
    if (number > 1) {  // still in the run of the one before?
      const String& previous = sorted[i - 1]->Name();
      const size_t suffix = 1 + IntToStr(number - 1).size();
      if (previous.size() < suffix ||
          !AnsiSameText(StringView(previous).substr(0, previous.size() - suffix), name))
        number = 0;
    }
    if (number > 0 || name.empty()) {
      while (FFields->FindField(numbered())) ++number;
      sorted[i]->SetName(numbered());
    }
    ++number;
  }
}

String TData::GetArrayFieldName(TObjectType*, int index) { return u"[" + IntToStr(index) + u"]"; }

static bool IsArray(const TObjectType& type) { return type.DataType != dtObject && type.DataType != dtTable; }

int TData::GetFieldElements(const TObjectType& type) const {
  constexpr int kMostElements = 100;
  return IsArray(type) && !SparseArrays ? std::min(type.Size, kMostElements) : 1;
}

void TData::AddObjectFieldDescs(TObjectType* type, TFieldDesc* parent) {
  const bool isArray = IsArray(*type);
  const int elements = GetFieldElements(*type);
  for (int a = 0; a < type->GetAttributeCount(); ++a) {
    TAttribute* attribute = type->GetAttribute(a);
    for (int i = 0; i < elements; ++i) {
      Own<TFieldDesc> made = CreateFieldDesc();
      made->SetParentField(parent);
      const String name = isArray ? GetArrayFieldName(type, i) : attribute->GetName();
      made->SetName(name);
      made->SetActualName(parent ? parent->ActualName() + (isArray ? u"" : u".") + name : name);
      made->SetDataType(attribute->DataType);
      made->Size = attribute->Size;
      made->Fixed = attribute->Fixed;
      made->Length = attribute->Length;
      made->CharLength = attribute->CharLength;
      made->FieldNo = static_cast<uint16_t>(FFields->Count() + 1);
      made->SetObjectType(attribute->ObjectType());
      if (parent) made->ReadOnly = parent->ReadOnly;
      TFieldDesc* field = FFields->Add(std::move(made));
      if ((field->DataType() == dtObject || field->DataType() == dtArray) && field->ObjectType())
        AddObjectFieldDescs(field->ObjectType(), field);
    }
  }
}

// --- Layout

namespace {

// Gives the field its place behind `size` bytes and returns the size with it.
int PlaceField(TFieldDesc* field, int size) {
  if (field->DataType() == dtWideString) size += size & 1;
  field->Offset = size;
  field->DataOffset = size + (field->HasValueLen() ? 2 : 0);
  return size + field->Size;
}

}  // namespace

void TData::InitRecordSize() {
  int size = 0;
  for (TFieldDesc* field : *FFields)
    if (field->FieldDescKind != fdkCalculated && !field->HasParent()) size = PlaceField(field, size);
  FRecordSize = size;
  for (TFieldDesc* field : *FFields)
    if (field->FieldDescKind != fdkCalculated)
      field->NullOffset = field->HasParent() ? -1 : size + GetIndicatorItemSize() * (field->FieldNo - 1);
  size += GetIndicatorSize();
  FDataSize = size + (size & 1);
}

void TData::InitCalcDataSize() {
  int size = FDataSize;
  int count = 0;
  for (TFieldDesc* field : *FFields)
    if (field->FieldDescKind == fdkCalculated) {
      size = PlaceField(field, size);
      field->ActualFieldNo = ++count;
    }
  FCalcRecordSize = size - FDataSize;
  for (TFieldDesc* field : *FFields)
    if (field->FieldDescKind == fdkCalculated) field->NullOffset = IndicatorOffset(field);
  FCalcDataSize = FCalcRecordSize + count * GetIndicatorItemSize();
  FCalcDataSize += FCalcDataSize & 1;
}

int TData::IndicatorOffset(const TFieldDesc* field) {
  return field->FieldDescKind == fdkCalculated
             ? FDataSize + FCalcRecordSize + GetIndicatorItemSize() * (field->ActualFieldNo - 1)
             : FRecordSize + GetIndicatorItemSize() * (field->FieldNo - 1);
}

// --- Record buffers

uint8_t* TData::AllocRecBuf() {
  return static_cast<uint8_t*>(::operator new(static_cast<size_t>(FDataSize)));
}
void TData::FreeRecBuf(uint8_t* recBuf) { ::operator delete(recBuf); }

void TData::InitRecord(uint8_t* recBuf) {
  if (FHasComplexFields) FillBuffer(recBuf, FDataSize, 0);
  for (const TFieldDesc* field : *FFields)
    if (!field->HasParent() && field->FieldDescKind != fdkCalculated) SetNull(field, recBuf, true);
}

namespace {

template <class Each>
void ForComplexFields(const TFieldDescs& fields, bool withBlobs, Each each) {
  for (const TFieldDesc* field : fields)
    if (field->IsComplex() && !field->HasParent() && field->FieldDescKind != fdkCalculated &&
        (withBlobs || !field->IsBlob()))
      each(field);
}

void PutObject(uint8_t* recBuf, const TFieldDesc* field, TSharedObject* object) {
  Marshal::WritePtr(recBuf, field->DataOffset, object);
}

}  // namespace

void TData::CreateComplexFields(uint8_t* recBuf, bool withBlobs) {
  if (!FHasComplexFields) return;
  ForComplexFields(*FFields, withBlobs, [&](auto* field) { CreateComplexField(recBuf, field); });
}

void TData::FreeComplexFields(uint8_t* recBuf, bool withBlobs) {
  if (!FHasComplexFields) return;
  ForComplexFields(*FFields, withBlobs, [&](auto* field) { FreeComplexField(recBuf, field); });
}

void TData::CopyComplexFields(const uint8_t* source, uint8_t* dest, bool withBlobs) {
  if (!FHasComplexFields) return;
  ForComplexFields(*FFields, withBlobs, [&](auto* field) { CopyComplexField(source, dest, field); });
}

void TData::CreateComplexField(uint8_t* recBuf, const TFieldDesc* field) {
  switch (field->DataType()) {
    case dtExtString:
    case dtExtWideString:
    case dtExtVarBytes:
      Marshal::WritePtr(recBuf, field->DataOffset, nullptr);
      break;
    case dtBlob:
    case dtMemo:
    case dtWideMemo: {
      auto blob = NewShared<TCompressedBlob>(field->DataType() == dtWideMemo);
      blob->EnableRollback();
      SetBlob(field, recBuf, std::move(blob));
      break;
    }
    case dtVariant:
      PutObject(recBuf, field, NewShared<TVariantObject>().Detach());
      break;
    default:
      break;
  }
}

void TData::FreeComplexField(uint8_t* recBuf, const TFieldDesc* field) {
  if (IsHeapType(field->DataType())) {
    if (StringHeap.Empty()) return;
    void* buffer = Marshal::ReadPtr<void>(recBuf, field->DataOffset);
    if (!buffer) return;
    const bool last = TStringHeap::HolderCount(buffer) == 1;
    StringHeap.DisposeBuf(buffer);
    if (last) Marshal::WritePtr(recBuf, field->DataOffset, nullptr);
  } else if (TSharedObject* object = GetFieldObject(field, recBuf)) {
    if (object->RefCount() == 1) PutObject(recBuf, field, nullptr);
    object->Release();
  }
}

void TData::CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc* field) {
  if (field->DataType() == dtVariant) {
    static_cast<TVariantObject*>(GetFieldObject(field, dest))->Value =
        static_cast<TVariantObject*>(GetFieldObject(field, source))->Value;
    return;
  }
  if (!IsHeapType(field->DataType())) return;
  const void* value = Marshal::ReadPtr<void>(source, field->DataOffset);
  const int length = value ? Marshal::Read<uint16_t>(source, field->Offset) : 0;
  void* copy = nullptr;
  if (value) {
    switch (field->DataType()) {
      case dtExtString:
        copy = StringHeap.AllocStr(static_cast<const char*>(value), length);
        break;
      case dtExtWideString:
        copy = StringHeap.AllocWideStr(value, length);
        break;
      default:
        copy = StringHeap.NewBuf(length);
        CopyBuffer(value, copy, length);
    }
  }
  Marshal::Write<uint16_t>(dest, field->Offset, static_cast<uint16_t>(length));
  Marshal::WritePtr(dest, field->DataOffset, copy);
}

void TData::AddRefComplexFields(uint8_t* recBuf, bool createMissing) {
  if (!FHasComplexFields) return;
  ForComplexFields(*FFields, true, [&](const TFieldDesc* field) {
    if (IsHeapType(field->DataType())) {
      TStringHeap::AddRefStr(Marshal::ReadPtr<void>(recBuf, field->DataOffset));
    } else if (TSharedObject* object = GetFieldObject(field, recBuf)) {
      object->AddRef();
    } else if (createMissing) {
      CreateComplexField(recBuf, field);
    }
  });
}

void TData::EditRecord(uint8_t* recBuf) {
  EnsureRecordFetched(recBuf);
  const RecBufHolder copy(*this);
  CopyCurrentRecord(copy);
  CreateComplexFields(copy, false);
  CopyComplexFields(recBuf, copy, false);
  PutRecord(copy);
}

void TData::CommitBlobs(const uint8_t* recBuf) {
  ForBlobs([&](const TFieldDesc* field) {
    if (TBlob* blob = FindBlob(field, recBuf)) blob->Commit();
  });
}

void TData::PostRecord(uint8_t* recBuf) {
  const RecBufHolder old(*this);
  CopyCurrentRecord(old);
  UpdateRecord(recBuf);
  CommitBlobs(recBuf);
  FreeComplexFields(old, false);
}

void TData::CancelRecord(uint8_t* recBuf) {
  ForBlobs([&](const TFieldDesc* field) {
    if (TBlob* blob = FindBlob(field, recBuf)) blob->Cancel();
  });
  FreeComplexFields(recBuf, false);
}

// --- Cursor and bookmarks

void TData::SetToBegin() {
  FBof = true;
  FEof = false;
}

void TData::SetToEnd() {
  FEof = true;
  FBof = false;
}

void TData::GetBookmark(TRecBookmark& bookmark) { bookmark.Order = GetRecordNo(); }

void TData::SetToBookmark(const TRecBookmark* bookmark) {
  if (bookmark && bookmark->Order != -1) SetRecordNo(bookmark->Order);
}

bool TData::BookmarkValid(const TRecBookmark* bookmark) { return bookmark && bookmark->Order != -1; }

int TData::CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) {
  if (!a || !b) return a ? -1 : b ? 1 : 0;
  return (a->Order > b->Order) - (a->Order < b->Order);
}

// --- Cached updates and filters

void TData::SetCachedUpdates(bool value) {
  if (value != FCachedUpdates) {
    if (FCachedUpdates) CancelUpdates();
    FCachedUpdates = value;
  }
  SetFilterItemTypes(UpdateKinds(usUnmodified, usModified, usInserted));
}

void TData::SetFilterText(const String& text) {
  if (!FFilter) FFilter = New<TFilter>(this, text);
  FFilter->SetText(text);
  if (FActive) FFilter->Compile();
}

String TData::GetFilterText() const { return FFilter ? FFilter->Text() : String(); }

bool TData::HasFilter() const {
  return FCachedUpdates || OnFilterRecord || OnMasterDetailFilter || (FFilter && FFilter->Root());
}

}  // namespace tervak
