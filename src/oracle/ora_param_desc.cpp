// The storage of parameters, and what the command binds.
#include "tervak/oracle/ora_param_desc.h"

#include "tervak/common/memory.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_number.h"
#include "tervak/oracle/ora_object.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/recordstore/unpadded_text.h"

namespace tervak {

namespace {

bool HasLength(TOraStorage storage) {
  return storage == osText || storage == osWideText || storage == osBytes;
}

bool IsNullObject(TSharedObject* object) {
  if (!object) return true;
  if (auto* value = dynamic_cast<TOraValue*>(object)) return value->GetIsNull();
  auto* const blob = dynamic_cast<TBlob*>(object);
  return blob && blob->IsNull();
}

}  // namespace

// --- Storage

void TOraParamDesc::AllocBuffer() {
  if (!FIndicators.empty() || FDataType == dtUnknown) return;
  const TOraValueForm& form = OraValueForm(FDataType);
  if (form.Storage == osNone) throw Exception(u"Data type is not supported");
  const auto size = static_cast<size_t>(std::max(FSize, 0));
  const auto count = static_cast<size_t>(FArraySize);
  FItemSize = form.Storage == osText       ? size + 1
              : form.Storage == osWideText ? 2 * size + 2
              : form.Storage == osBytes    ? std::max<size_t>(size, 1)
              : IsBoundAsDouble()          ? sizeof(double)
                                           : form.Size;
  FData.assign(FItemSize * count, 0);
  if (HasLength(form.Storage)) FLengths.assign(count, 0);
  if (IsHeldByObject()) FObjects.resize(count);
  FIndicators.assign(count, -1);
}

void TOraParamDesc::FreeBuffer() {
  BindHandle = nullptr;
  FTimeType = dtUnknown;
  FData = {};
  FLengths.clear();
  FObjects.clear();
  FIndicators.clear();
  TParamDesc::FreeBuffer();
}

bool TOraParamDesc::IsHeldByObject() const {
  const TOraStorage kind = OraValueForm(FDataType).Storage;
  return kind == osHandle || kind == osPieces || FDataType == dtNumber;
}

// BINARY_FLOAT and BINARY_DOUBLE on the server, too.
bool TOraParamDesc::IsBoundAsDouble() const {
  return OraValueForm(FDataType).BufferType == otFloat && IsBinaryReal(FSubDataType);
}

bool TOraParamDesc::IsBoundAsNumber() const {
  return OraValueForm(FDataType).Storage == osNumber && !IsBoundAsDouble();
}

uint16_t TOraParamDesc::GetBoundType() const {
  if (IsBoundAsNumber()) return otVarNum;
  return TOCICommand::GetOraType(FTimeType ? FTimeType : FDataType, FSubDataType);
}

// Makes room in every item for so many units, each of `unit` bytes.
void TOraParamDesc::Reserve(size_t length, size_t unit) {
  if (length * unit > kMaxValueBytes) throw Exception(Format(u"Parameter '%s': value  is too long", FName));
  if (length > static_cast<size_t>(std::max(FSize, 0))) Grow(length);
  AllocBuffer();
}

// The values move along.
void TOraParamDesc::Grow(size_t length) {
  const size_t unit = OraValueForm(FDataType).Storage == osWideText ? 2 : 1;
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
  return OraValueForm(FDataType).Make(
      FDataType,
      {.SvcCtx = SvcCtx(), .ObjectType = static_cast<TOraType*>(ObjectType.Get()), .National = FNational});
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

void TOraParamDesc::SetSubDataType(TDataTypeCode value) {
  const bool wasBinary = IsBoundAsDouble();
  FSubDataType = value;
  if (IsBoundAsDouble() != wasBinary) FreeBuffer();
}

void TOraParamDesc::SetSize(int value) {
  if (value == FSize) return;
  if (HasLength(OraValueForm(FDataType).Storage)) FreeBuffer();
  FSize = value;
}

void TOraParamDesc::SetParamType(TParamDirection value) {
  if (value == pdOutput && FParamType == pdResult) return;
  if (value == pdResult && Command)
    for (int i = 0; i < Command->Params.Count(); ++i)
      if (auto& other = static_cast<TOraParamDesc&>(Command->Params[i]); other.FParamType == pdResult)
        other.FParamType = pdOutput;
  const Variant time = FTimeType && value >= pdOutput ? GetItemValue(0) : Variant();
  FParamType = value;
  if (time.IsEmpty()) return;
  FreeBuffer();  // what comes back is of the parameter's type
  SetItemValue(0, time);
}

bool TOraParamDesc::IsObjectValue() const {
  return OraValueForm(FDataType).Storage == osPieces || IsOraLob(FDataType) ||
         (FDataType >= dtTimeStamp && FDataType <= dtNumber);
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
  PutObject(index, std::move(value));
}

// `timeType` when it is not of the parameter's own type: see PutTime.
void TOraParamDesc::PutObject(int index, Ref<TSharedObject> object, TDataTypeCode timeType) {
  FObjects[static_cast<size_t>(index)] = std::move(object);
  if (std::exchange(FTimeType, timeType) != timeType) BindHandle = nullptr;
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
      else if (auto* instance = dynamic_cast<TOraObject*>(object))
        instance->SetIsNull(true);  // it knows its type
      else
        PutObject(index, nullptr);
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
    if (auto* value = dynamic_cast<TOraValue*>(object)) {
      value->SetOCISvcCtx(svcCtx);
      if (auto* lob = onlyOutput ? dynamic_cast<TOraLob*>(object) : nullptr; lob && lob->IsTemporary())
        lob->FreeBlob();  // from the last execution, and maybe gone by now
      else if (onlyOutput && !lob)
        value->SetNull();
      value->BeforeBind();
      if (const OCIHandle* const handle = value->OCIHandlePtr())
        Marshal::Write<OCIHandle>(ItemData(i), 0, *handle);
      else
        Marshal::Write<TOCINumberValue>(ItemData(i), 0, dynamic_cast<TOraNumber&>(*object).Value);
    } else if (auto* blob = dynamic_cast<TBlob*>(object); blob && onlyOutput) {
      blob->Clear();
    }
    FIndicators[static_cast<size_t>(i)] = IsNullObject(object) ? -1 : 0;
  }
}

TOraParamDesc::TBinding TOraParamDesc::GetBinding() {
  TBinding binding;
  binding.Value = FData.empty() ? nullptr : FData.data();
  binding.Skip = static_cast<uint32_t>(FItemSize);
  binding.Indicators = FIndicators.data();
  binding.Lengths = FLengths.empty() ? nullptr : FLengths.data();
  const TOraStorage kind = OraValueForm(FDataType).Storage;
  binding.Size = static_cast<int32_t>(FItemSize) - (kind == osText ? 1 : kind == osWideText ? 2 : 0);
  return binding;
}

void TOraParamDesc::FinishExecute(bool trimFixedChar) {
  if (!IsOutput()) return;
  for (int index = 0; index < FArraySize; ++index) {
    const auto i = static_cast<size_t>(index);
    if (auto* number = dynamic_cast<TOraNumber*>(GetItemObject(index))) {
      number->Value =
          FIndicators[i] < 0 ? TOCINumberValue() : Marshal::Read<TOCINumberValue>(ItemData(index));
    } else if (auto* value = dynamic_cast<TOraValue*>(GetItemObject(index))) {
      if (FIndicators[i] < 0)
        value->AfterFetchOfNull();
      else
        value->AfterFetch();
    } else if (IsBoundAsNumber() && IsIntegerType(FDataType)) {  // the others take any number
      try {
        GetItemValue(index);
      } catch (const ERangeError& error) {
        throw EOraError(1455,
                        Format(u"ORA-01455: parameter %s cannot take its value. %s", FName, error.Message()));
      }
    } else if (trimFixedChar && IsFixedText() && FIndicators[i] >= 0) {
      const uint8_t* const text = ItemData(index);
      FLengths[i] = static_cast<uint16_t>(OraValueForm(FDataType).Storage == osText
                                              ? UnpaddedLength<char>(text, FLengths[i], true)
                                              : UnpaddedLength<char16_t>(text, FLengths[i], true));
    }
  }
}

bool TOraParamDesc::IsText() const {
  const TOraStorage kind = OraValueForm(FDataType).Storage;
  return kind == osText || kind == osWideText;
}
bool TOraParamDesc::IsWideText() const { return OraValueForm(FDataType).Storage == osWideText; }

bool TOraParamDesc::IsFixedText() const {
  return !FLengths.empty() && (IsFixedCharType(FDataType) || IsFixedCharType(FSubDataType));
}

}  // namespace tervak
