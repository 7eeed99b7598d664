#include "tervak/oranet/net_object.h"

#include "tervak/common/memory.h"
#include "tervak/oranet/net_time.h"
#include "tervak/oranet/object_image.h"
#include "tervak/runtime/text.h"

namespace tervak {

// --- Slots

static std::unique_ptr<TNetHandle> MakeValue(TNetHandle* parent, const TNetTypeAttribute& attribute) {
  switch (attribute.TypeCode) {
    case OCI_TYPECODE_NUMBER:
    case OCI_TYPECODE_INTEGER:
    case OCI_TYPECODE_FLOAT:
    case OCI_TYPECODE_DECIMAL:
    case OCI_TYPECODE_DOUBLE:
    case OCI_TYPECODE_DATE:
    case OCI_TYPECODE_BFLOAT:
    case OCI_TYPECODE_BDOUBLE:
      return nullptr;
    case OCI_TYPECODE_CLOB:
    case OCI_TYPECODE_BLOB:
    case OCI_TYPECODE_BFILE:
    case OCI_TYPECODE_CFILE:
      return std::make_unique<TNetLobLocator>(parent, attribute.TypeCode);
    case OCI_TYPECODE_TIMESTAMP:
    case OCI_TYPECODE_TIMESTAMP_LTZ:
      return std::make_unique<TNetDateTime>(parent, dtypeTimestamp);
    case OCI_TYPECODE_TIMESTAMP_TZ:
      return std::make_unique<TNetDateTime>(parent, dtypeTimestampTZ);
    case OCI_TYPECODE_INTERVAL_YM:
      return std::make_unique<TNetIntervalOf<TOCIIntervalYM>>(parent);
    case OCI_TYPECODE_INTERVAL_DS:
      return std::make_unique<TNetIntervalOf<TOCIIntervalDS>>(parent);
    case OCI_TYPECODE_REF:
      return std::make_unique<TNetRef>(parent, nullptr);
    default:
      if (attribute.Type) return attribute.Type->CreateInstance();
      return std::make_unique<TNetString>(parent);
  }
}

TNetSlot::TNetSlot(TNetHandle* parent, const TNetTypeAttribute& attribute)
    : FHandle(MakeValue(parent, attribute)) {}

int16_t* TNetSlot::IndicatorPtr() {
  auto* object = As<TNetObject>();
  return object ? &object->Indicator : &FIndicator;
}

void* TNetSlot::ValuePtr() { return FHandle ? static_cast<void*>(FHandle.get()) : FPlain; }

void TNetSlot::SetNull(bool value) {
  *IndicatorPtr() = value ? -1 : 0;
  if (!value) return;
  FillBuffer(FPlain, sizeof FPlain, 0);
  if (auto* object = As<TNetObject>()) object->Clear();
  if (auto* text = As<TNetString>()) text->AssignText(nullptr, 0);
  if (auto* lob = As<TNetLobLocator>()) lob->Clear();
  if (auto* time = As<TNetDateTime>()) time->Value.Clear();
  if (auto* interval = As<TNetInterval>()) interval->Value().Clear();
}

void TNetSlot::Assign(const void* value, bool isNull) {
  SetNull(isNull);
  if (isNull) return;
  if (!FHandle) return CopyBuffer(value, FPlain, sizeof FPlain);
  const auto* from = static_cast<const TNetHandle*>(value);
  if (auto* object = As<TNetObject>()) object->Assign(dynamic_cast<const TNetObject&>(*from));
  if (auto* text = As<TNetString>()) text->Assign(dynamic_cast<const TNetString&>(*from));
  if (auto* lob = As<TNetLobLocator>()) lob->Assign(dynamic_cast<const TNetLobLocator&>(*from));
  if (auto* time = As<TNetDateTime>()) time->Value = dynamic_cast<const TNetDateTime&>(*from).Value;
  if (auto* interval = As<TNetInterval>())
    interval->Value().Assign(const_cast<TNetInterval&>(dynamic_cast<const TNetInterval&>(*from)).Value());
}

// --- Objects

std::unique_ptr<TNetObject> TNetTypeDescriptor::CreateInstance() {
  auto type = shared_from_this();
  if (TypeCode == OCI_TYPECODE_OBJECT) return std::make_unique<TNetAdtInstance>(Environment(), type);
  if (IsCollection()) return std::make_unique<TNetCollection>(Environment(), type);
  if (IsAnyData()) return std::make_unique<TNetAnyData>(Environment(), type);
  return std::make_unique<TNetOpaqueInstance>(Environment(), type);
}

TNetAdtInstance::TNetAdtInstance(TNetHandle* parent, std::shared_ptr<TNetTypeDescriptor> type)
    : TNetObject(parent, std::move(type)) {
  for (const auto& attribute : Type()->Attributes) FSlots.emplace_back(parent, *attribute);
}

void TNetAdtInstance::Clear() {
  TNetObject::Clear();
  for (TNetSlot& slot : FSlots) slot.SetNull(true);
}

static void CheckSameType(const TNetObject& a, const TNetObject& b) {
  if (a.Type() != b.Type() && (a.Type()->Id.empty() || a.Type()->Id != b.Type()->Id))
    throw TNetError(932, Format(u"ORA-00932: inconsistent datatypes: expected %s.%s got %s.%s",
                                a.Type()->Schema, a.Type()->Name, b.Type()->Schema, b.Type()->Name));
}

void TNetAdtInstance::Assign(const TNetObject& source) {
  CheckSameType(*this, source);
  TNetObject::Assign(source);
  const auto& other = dynamic_cast<const TNetAdtInstance&>(source);
  for (size_t i = 0; i < FSlots.size(); ++i) FSlots[i].Assign(other.FSlots[i]);
}

static TNetSlot* At(std::deque<TNetSlot>& slots, int index) {
  return index >= 0 && static_cast<size_t>(index) < slots.size() ? &slots[static_cast<size_t>(index)]
                                                                 : nullptr;
}

TNetSlot* TNetAdtInstance::SlotAt(int index) { return At(FSlots, index); }

// --- Collections

void TNetCollection::Clear() {
  TNetObject::Clear();
  FSlots.clear();
}

void TNetCollection::Assign(const TNetObject& source) {
  if (&source == this) return;
  CheckSameType(*this, source);
  const auto& other = dynamic_cast<const TNetCollection&>(source);
  TNetObject::Assign(source);
  FSlots.clear();
  for (const TNetSlot& slot : other.FSlots)
    FSlots.emplace_back(Environment(), Type()->Element()).Assign(slot);
}

TNetSlot* TNetCollection::SlotAt(int index) { return At(FSlots, index); }

int TNetCollection::MaxCount() const { return static_cast<int>(Type()->Element().MaxElements); }

TNetSlot* TNetCollection::AppendElement() {
  if (MaxCount() && GetCount() >= MaxCount()) return nullptr;
  return &FSlots.emplace_back(Environment(), Type()->Element());
}

void TNetCollection::Trim(int count) {
  while (count-- > 0 && !FSlots.empty()) FSlots.pop_back();
}

// --- REFs and opaque values

void TNetRef::Clear() {
  TNetObject::Clear();
  Value.clear();
}

void TNetRef::Assign(const TNetObject& source) {
  TNetObject::Assign(source);
  Value = dynamic_cast<const TNetRef&>(source).Value;
}

void TNetOpaqueInstance::Clear() {
  TNetObject::Clear();
  Image.clear();
  Connection.reset();
}

void TNetOpaqueInstance::Assign(const TNetObject& source) {
  TNetObject::Assign(source);
  const auto& other = dynamic_cast<const TNetOpaqueInstance&>(source);
  Image = other.Image;
  Connection = other.Connection;
}

void TNetAnyData::Clear() {
  TNetOpaqueInstance::Clear();
  Content.reset();
}

void TNetAnyData::Assign(const TNetObject& source) {
  Content.reset();
  TNetOpaqueInstance::Assign(source);
}

String TNetOpaqueInstance::GetXmlText() const {
  if (IsNull()) return {};
  TXmlImage xml = ReadXmlImage(Image);
  if (xml.Locator.empty()) return std::move(xml.Text);
  if (!Connection) throw TNetError(22275, u"ORA-22275: invalid LOB locator specified");
  Bytes data;
  if (const uint64_t length = Connection->LobLength(xml.Locator))
    Connection->LobRead(xml.Locator, otClob, 1, length, data);
  return {reinterpret_cast<const char16_t*>(data.data()), data.size() / 2};
}

}  // namespace tervak
