// The storage of parameters, and what the command binds.
#include "oracle/ora_param_desc.h"

#include "common/memory.h"
#include "oracle/oci_command.h"
#include "oracle/ora_lob.h"
#include "oracle/ora_number.h"
#include "oracle/ora_object.h"
#include "oracle/ora_time.h"

namespace tervak {

namespace {

enum TItemKind : uint8_t {
  ikNone,   // cannot be bound
  ikFixed,  // Size bytes
  ikText,   // the next three have a length
  ikWideText,
  ikBytes,
  ikNumber,
  ikHandle,  // of an object
  ikPieces   // a TBlob, through callbacks
};

struct TItemType {
  TItemKind Kind;
  uint8_t Size = 0;
};

TItemType TypeOf(TDataTypeCode dataType) {
  switch (dataType) {
    case dtString:
    case dtFixedChar:
    case dtFixedNChar:
    case dtNString:
      return {ikText};
    case dtWideString:
    case dtFixedWideChar:
    case dtFixedNWideChar:
    case dtNWideString:
      return {ikWideText};
    case dtBytes:
    case dtVarBytes:
      return {ikBytes};
    case dtInt8:
    case dtUInt8:
      return {ikFixed, 1};
    case dtInt16:
    case dtUInt16:
      return {ikFixed, 2};
    case dtInt32:
    case dtUInt32:
    case dtSingle:
    case dtBoolean:
      return {ikFixed, 4};
    case dtDate:
    case dtTime:
    case dtDateTime:
      return {ikFixed, 7};
    case dtFloat:
    case dtExtended:
    case dtCurrency:
      return {ikFixed, 8};
    case dtInt64:
    case dtUInt64:
    case dtBCD:
    case dtFMTBCD:
    case dtNumber:
      return {ikNumber, sizeof(TOCINumberValue)};
    case dtSQLTimeStamp:
    case dtSQLTimeStampOffset:
    case dtTimeStamp:
    case dtTimeStampTZ:
    case dtTimeStampLTZ:
    case dtIntervalYM:
    case dtIntervalDS:
    case dtOraBlob:
    case dtOraClob:
    case dtWideOraClob:
    case dtNClob:
    case dtBFile:
    case dtCFile:
    case dtCursor:
    case dtObject:
    case dtArray:
    case dtTable:
    case dtXML:
    case dtAnyData:
      return {ikHandle, sizeof(OCIHandle)};
    case dtBlob:
    case dtMemo:
    case dtWideMemo:
      return {ikPieces};
    default:
      return {ikNone};
  }
}

bool HasLength(TItemKind kind) { return kind == ikText || kind == ikWideText || kind == ikBytes; }

// A LOB that nobody has read yet has a value.
bool IsNullBlob(TBlob& blob) {
  const auto* lob = dynamic_cast<const TOraLob*>(&blob);
  return !(lob && lob->NeedsRead()) && blob.IsNull();
}

bool IsNullObject(TSharedObject* object) {
  if (!object) return true;
  if (auto* file = dynamic_cast<TOraFile*>(object)) return !file->IsInit();
  if (auto* blob = dynamic_cast<TBlob*>(object)) return IsNullBlob(*blob);
  if (auto* time = dynamic_cast<TOraTimeStamp*>(object)) return time->GetIsNull();
  if (auto* interval = dynamic_cast<TOraInterval*>(object)) return interval->GetIsNull();
  if (auto* number = dynamic_cast<TOraNumber*>(object)) return number->GetIsNull();
  if (auto* value = dynamic_cast<TOraObject*>(object)) return value->GetIsNull();
  return false;
}

}  // namespace

// --- Storage

void TOraParamDesc::AllocBuffer() {
  if (!FIndicators.empty() || FDataType == dtUnknown) return;
  const TItemType type = TypeOf(FDataType);
  if (type.Kind == ikNone) throw Exception(u"Data type is not supported");
  const auto size = static_cast<size_t>(std::max(FSize, 0));
  const auto count = static_cast<size_t>(FArraySize);
  FItemSize = type.Kind == ikText       ? size + 1
              : type.Kind == ikWideText ? 2 * size + 2
              : type.Kind == ikBytes    ? std::max<size_t>(size, 1)
                                        : type.Size;
  FData.assign(FItemSize * count, 0);
  if (HasLength(type.Kind)) FLengths.assign(count, 0);
  if (IsHeldByObject()) FObjects.resize(count);
  FIndicators.assign(count, -1);
}

void TOraParamDesc::FreeBuffer() {
  BindHandle = nullptr;
  FData = {};
  FLengths.clear();
  FObjects.clear();
  FIndicators.clear();
  TParamDesc::FreeBuffer();
}

bool TOraParamDesc::IsHeldByObject() const {
  const TItemKind kind = TypeOf(FDataType).Kind;
  return kind == ikHandle || kind == ikPieces || FDataType == dtNumber;
}

// Makes room in every item for so many units, each of `unit` bytes.
void TOraParamDesc::Reserve(size_t length, size_t unit) {
  if (length * unit > kMaxValueBytes) throw Exception(Format(u"Parameter '%s': value  is too long", FName));
  if (length > static_cast<size_t>(std::max(FSize, 0))) Grow(length);
  AllocBuffer();
}

// The values move along.
void TOraParamDesc::Grow(size_t length) {
  const size_t unit = TypeOf(FDataType).Kind == ikWideText ? 2 : 1;
  const Bytes old = std::move(FData);
  const size_t oldSize = FItemSize;
  std::vector<uint16_t> lengths = std::move(FLengths);
  std::vector<int16_t> indicators = std::move(FIndicators);
  FIndicators.clear();
  FSize = static_cast<int>(length);
  BindHandle = nullptr;
  AllocBuffer();
  for (size_t i = 0; i < indicators.size(); ++i)
    CopyBuffer(old.data() + i * oldSize, FData.data() + i * FItemSize, lengths[i] * static_cast<int>(unit));
  if (!indicators.empty()) {
    FLengths = std::move(lengths);
    FIndicators = std::move(indicators);
  }
}

Ref<TOCISvcCtx> TOraParamDesc::SvcCtx() const {
  const TCRConnection* const connection = Command ? Command->GetConnection() : nullptr;
  return connection ? static_cast<const TOCIConnection*>(connection)->SvcCtx() : nullptr;
}

Ref<TSharedObject> TOraParamDesc::MakeObject() const {
  const auto lob = [&](TLobType type, bool isUnicode) {
    return NewShared<TOraLob>(SvcCtx(), type, isUnicode);
  };
  switch (FDataType) {
    case dtBlob:
    case dtMemo:
    case dtWideMemo:
      return NewShared<TCompressedBlob>(FDataType == dtWideMemo);
    case dtOraBlob:
      return lob(ltBlob, false);
    case dtOraClob:
      return lob(ltClob, false);
    case dtWideOraClob:
      return lob(FNational ? ltNClob : ltClob, true);
    case dtNClob:
      return lob(ltNClob, true);
    case dtBFile:
    case dtCFile:
      return NewShared<TOraFile>(SvcCtx());
    case dtIntervalYM:
    case dtIntervalDS:
      return NewShared<TOraInterval>(FDataType);
    case dtNumber:
      return NewShared<TOraNumber>();
    case dtCursor:
      return NewShared<TOraCursor>();
    case dtObject:
    case dtArray:
    case dtTable:
    case dtXML:
    case dtAnyData:
      return NewOraObject(FDataType, SvcCtx());
    default:
      return NewShared<TOraTimeStamp>(FDataType);
  }
}

TSharedObject* TOraParamDesc::ItemObject(int index) {
  CheckArrayIndex(index);
  AllocBuffer();
  Assert(!FObjects.empty(), "The parameter has no objects");
  Ref<TSharedObject>& object = FObjects[static_cast<size_t>(index)];
  if (!object) object = MakeObject();
  return object.Get();
}

// --- Description

void TOraParamDesc::SetDataType(TDataTypeCode value) {
  if (const Ref<TOCISvcCtx> svcCtx = SvcCtx(); svcCtx && svcCtx->UnicodeEnv()) {
    static constexpr TDataTypeCode kWide[][2] = {
        {dtString, dtWideString}, {dtFixedChar, dtFixedWideChar}, {dtMemo, dtWideMemo}};
    for (const auto& [narrow, wide] : kWide)
      if (value == narrow) {
        value = wide;
        break;
      }
  }
  if (value == FDataType) return;
  FreeBuffer();
  FDataType = value;
}

void TOraParamDesc::SetSize(int value) {
  if (value == FSize) return;
  if (HasLength(TypeOf(FDataType).Kind)) FreeBuffer();
  FSize = value;
}

void TOraParamDesc::SetParamType(TParamDirection value) {
  if (value == pdOutput && FParamType == pdResult) return;
  if (value == pdResult && Command)
    for (int i = 0; i < Command->Params.Count(); ++i)
      if (auto& other = static_cast<TOraParamDesc&>(Command->Params[i]); other.FParamType == pdResult)
        other.FParamType = pdOutput;
  FParamType = value;
}

bool TOraParamDesc::IsObjectValue() const {
  switch (FDataType) {
    case dtBlob:
    case dtMemo:
    case dtWideMemo:
    case dtOraBlob:
    case dtOraClob:
    case dtWideOraClob:
    case dtNClob:
      return true;
    default:
      return FDataType >= dtTimeStamp && FDataType <= dtNumber;
  }
}

// --- Objects and nulls

TSharedObject* TOraParamDesc::GetItemObject(int index) const {
  CheckArrayIndex(index);
  return FObjects.empty() ? nullptr : FObjects[static_cast<size_t>(index)].Get();
}

void TOraParamDesc::SetItemObject(int index, TSharedObject* object) {
  CheckArrayIndex(index);
  AllocBuffer();
  Assert(!FObjects.empty(), "The parameter has no objects");
  Ref<TSharedObject> value(object);
  if (auto* blob = dynamic_cast<TBlob*>(object); blob && FEncryptor)
    value = EncryptObject(EncryptedType(), blob);
  FObjects[static_cast<size_t>(index)] = std::move(value);
}

void TOraParamDesc::SetObjectArr(Variant::Array* values) {
  SetArraySize(static_cast<int>(values->size()));
  for (int i = 0; i < FArraySize; ++i)
    SetItemObject(i, VariantToSharedObject((*values)[static_cast<size_t>(i)]));
}

bool TOraParamDesc::GetItemNull(int index) const {
  CheckArrayIndex(index);
  if (FIndicators.empty()) return true;
  if (!FObjects.empty()) return IsNullObject(FObjects[static_cast<size_t>(index)].Get());
  return FIndicators[static_cast<size_t>(index)] < 0;
}

void TOraParamDesc::SetItemNull(int index, bool value) {
  CheckArrayIndex(index);
  AllocBuffer();
  if (FIndicators.empty()) return;  // without a type a parameter is null
  const auto i = static_cast<size_t>(index);
  if (!FObjects.empty()) {
    if (TSharedObject* object = FObjects[i].Get(); value && object) {
      if (auto* blob = dynamic_cast<TBlob*>(object))
        blob->Clear();
      else if (auto* value = dynamic_cast<TOraObject*>(object))
        value->SetIsNull(true);  // it knows its type
      else
        FObjects[i] = nullptr;
    }
    return;
  }
  FIndicators[i] = value ? -1 : 0;
  if (value && !FLengths.empty()) FLengths[i] = 0;
}

// --- Around an execution

void TOraParamDesc::PrepareBind() {
  AllocBuffer();
  const bool onlyOutput = FParamType == pdOutput || FParamType == pdResult;
  if (IsTable) ActualTableLen = static_cast<uint32_t>(FArraySize);
  if (FObjects.empty()) {
    if (onlyOutput) std::fill(FIndicators.begin(), FIndicators.end(), int16_t{-1});
    return;
  }
  const Ref<TOCISvcCtx> svcCtx = SvcCtx();
  for (int i = 0; i < FArraySize; ++i) {
    TSharedObject* const object = ItemObject(i);
    OCIHandle handle = nullptr;
    if (auto* number = dynamic_cast<TOraNumber*>(object)) {
      if (onlyOutput) number->SetNull();
      Marshal::Write<TOCINumberValue>(ItemData(i), 0, number->Value);
    } else if (auto* lob = dynamic_cast<TOraLob*>(object)) {
      lob->SetOCISvcCtx(svcCtx);
      handle = *lob->OCIHandlePtr();
    } else if (auto* time = dynamic_cast<TOraTimeStamp*>(object)) {
      if (onlyOutput) time->SetNull();
      handle = *time->OCIHandlePtr();
    } else if (auto* interval = dynamic_cast<TOraInterval*>(object)) {
      if (onlyOutput) interval->SetNull();
      handle = *interval->OCIHandlePtr();
    } else if (auto* cursor = dynamic_cast<TOraCursor*>(object)) {
      cursor->Attach(svcCtx);
      handle = cursor->GetOCIStmt();
    } else if (auto* value = dynamic_cast<TOraObject*>(object)) {
      value->SetOCISvcCtx(svcCtx);
      if (onlyOutput) value->SetIsNull(true);
      value->PrepareBind();
      handle = *value->OCIHandlePtr();
    } else if (auto* blob = dynamic_cast<TBlob*>(object); blob && onlyOutput) {
      blob->Clear();
    }
    if (handle) Marshal::Write<OCIHandle>(ItemData(i), 0, handle);
    FIndicators[static_cast<size_t>(i)] = IsNullObject(object) ? -1 : 0;
  }
}

TOraParamDesc::TBinding TOraParamDesc::GetBinding() {
  TBinding binding;
  binding.Value = FData.empty() ? nullptr : FData.data();
  binding.Skip = static_cast<uint32_t>(FItemSize);
  binding.Indicators = FIndicators.data();
  binding.Lengths = FLengths.empty() ? nullptr : FLengths.data();
  const TItemKind kind = TypeOf(FDataType).Kind;
  binding.Size = static_cast<int32_t>(FItemSize) - (kind == ikText ? 1 : kind == ikWideText ? 2 : 0);
  return binding;
}

void TOraParamDesc::FinishExecute(bool trimFixedChar) {
  if (!IsOutput()) return;
  for (int index = 0; index < FArraySize; ++index) {
    const auto i = static_cast<size_t>(index);
    if (auto* number = dynamic_cast<TOraNumber*>(GetItemObject(index))) {
      number->Value =
          FIndicators[i] < 0 ? TOCINumberValue() : Marshal::Read<TOCINumberValue>(ItemData(index));
    } else if (auto* lob = dynamic_cast<TOraLob*>(GetItemObject(index))) {
      lob->LocatorChanged();
    } else if (auto* value = dynamic_cast<TOraObject*>(GetItemObject(index))) {
      value->ValueChanged();
    } else if (trimFixedChar && IsFixedText() && FIndicators[i] >= 0) {
      const auto text = static_cast<const void*>(ItemData(index));
      FLengths[i] = static_cast<uint16_t>(
          TypeOf(FDataType).Kind == ikText
              ? TrimmedLength(static_cast<const char*>(text), FLengths[i])
              : TrimmedLength(static_cast<const char16_t*>(text), FLengths[i]));  // items have even sizes
    }
  }
}

bool TOraParamDesc::IsText() const {
  const TItemKind kind = TypeOf(FDataType).Kind;
  return kind == ikText || kind == ikWideText;
}
bool TOraParamDesc::IsWideText() const { return TypeOf(FDataType).Kind == ikWideText; }

bool TOraParamDesc::IsFixedText() const {
  const auto fixed = [](TDataTypeCode type) {
    return type == dtFixedChar || type == dtFixedWideChar || type == dtFixedNChar || type == dtFixedNWideChar;
  };
  return !FLengths.empty() && (fixed(FDataType) || fixed(FSubDataType));
}

}  // namespace tervak
