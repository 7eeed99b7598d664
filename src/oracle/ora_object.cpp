#include "oracle/ora_object.h"

#include <algorithm>

#include "common/memory.h"
#include "oracle/ora_date.h"
#include "oracle/ora_error.h"
#include "oracle/ora_lob.h"
#include "oracle/ora_number.h"
#include "oracle/ora_time.h"
#include "oranet/object_calls.h"
#include "runtime/hex.h"

namespace tervak {

Ref<TOraObject> NewOraObject(TDataTypeCode dataType, Ref<TOCISvcCtx> svcCtx, TOraType* type) {
  switch (dataType) {
    case dtObject:
      return NewShared<TOraObject>(std::move(svcCtx), type);
    case dtReference:
      return NewShared<TOraRef>(std::move(svcCtx), type);
    case dtArray:
      return NewShared<TOraArray>(std::move(svcCtx), type);
    case dtTable:
      return NewShared<TOraNestTable>(std::move(svcCtx), type);
    case dtXML:
      return NewShared<TOraXML>(std::move(svcCtx), type);
    case dtAnyData:
      return NewShared<TOraAnyData>(std::move(svcCtx), type);
    default:
      throw Exception(u"Invalid object type");
  }
}

// --- The value

TOraObject::TOraObject(Ref<TOCISvcCtx> svcCtx, TOraType* type) : FSvcCtx(std::move(svcCtx)) {
  TDBObject::SetObjectType(type);
}

void TOraObject::BeforeDestruction() noexcept {
  FreeChildren();
  TDBObject::BeforeDestruction();
}

// Others may hold them; they then read as null.
void TOraObject::FreeChildren(int from) noexcept {
  const auto first = FChildren.lower_bound(from);
  for (auto i = first; i != FChildren.end(); ++i)
    if (auto* object = dynamic_cast<TOraObject*>(i->second.Get())) {
      object->FOwner = nullptr;
      object->FreeChildren();
    }
  FChildren.erase(first, FChildren.end());
}

void TOraObject::SetObjectType(TObjectType* type) {
  if (type == TDBObject::ObjectType()) return;
  FreeChildren();
  FInstance.reset();
  TDBObject::SetObjectType(type);
}

void TOraObject::CheckType() const {
  if (!ObjectType()) throw Exception(u"Type of object must be defined");
}

TNetObject* TOraObject::Instance() const {
  if (!LiesInOwner()) return FInstance.get();
  TNetObject* const outer = FOwner->Instance();
  TNetSlot* const slot = outer ? outer->SlotAt(FOwnerIndex) : nullptr;
  return slot ? slot->As<TNetObject>() : nullptr;
}

void TOraObject::AllocObject() {
  if (const String own(OwnTypeName()); !ObjectType() && !own.empty() && FSvcCtx)
    SetObjectType(ObjectTypes().FindType(*FSvcCtx, own).Get());
  CheckType();
  if (!LiesInOwner() && !FInstance) FInstance = ObjectType()->Descriptor().CreateInstance();
}

void TOraObject::AdoptInstance(std::unique_ptr<TNetObject> instance) {
  FreeChildren();
  FInstance = std::move(instance);
}

void TOraObject::AllocObject(const String& typeName) {
  if (!FSvcCtx) throw Exception(u"OCISvcCtx is not defined");
  SetObjectType(ObjectTypes().FindType(*FSvcCtx, typeName).Get());
  AllocObject();
}

TNetObject& TOraObject::CheckAlloc() {
  AllocObject();
  TNetObject* const instance = Instance();
  if (!instance) throw Exception(u"Object is not allocated");
  return *instance;
}

OCIHandle* TOraObject::OCIHandlePtr() {
  FHandle = HandleOf(&CheckAlloc());
  return &FHandle;
}

void TOraObject::AfterFetch() { FreeChildren(); }

static TOraValue& ChildValue(TSharedObject& child) { return dynamic_cast<TOraValue&>(child); }

void TOraObject::BeforeBind() {
  TNetObject& instance = CheckAlloc();
  for (auto& [index, child] : FChildren) {
    TOraValue& value = ChildValue(*child);
    TNetSlot* slot = instance.IsNull() ? nullptr : instance.SlotAt(index);
    if (!slot) {
      if (value.GetIsNull()) continue;
      MakeSlot(index);
      slot = instance.SlotAt(index);
    }
    value.SetOCISvcCtx(FSvcCtx);
    value.BeforeStore();
    TNetHandle* const object = ObjectOf(*value.OCIHandlePtr());
    if (object != slot->ValuePtr()) slot->Assign(object, value.GetIsNull());  // objects work in the slot
  }
}

bool TOraObject::GetIsNull() {
  const TNetObject* const instance = Instance();
  if (instance && !instance->IsNull()) return false;
  // What was written to the object of an attribute comes into the value later.
  return std::ranges::all_of(FChildren, [](auto& child) { return ChildValue(*child.second).GetIsNull(); });
}

void TOraObject::SetIsNull(bool value) {
  if (value) {
    FreeChildren();
    if (TNetObject* const instance = Instance()) instance->Clear();
  } else {
    CheckAlloc().Indicator = 0;
    for (TOraObject* outer = FOwner; outer; outer = outer->FOwner) outer->CheckAlloc().Indicator = 0;
  }
}

void TOraObject::Assign(TOraObject& source) {
  if (&source == this) return;
  if (!ObjectType()) SetObjectType(source.ObjectType());
  if (source.GetIsNull()) return SetIsNull(true);
  source.BeforeBind();
  CheckAlloc().Assign(*source.Instance());
  AfterFetch();
  CopyLobs(source);
}

// What was written to LOBs lies in temporary ones, which end with the source.
void TOraObject::CopyLobs(TOraObject& source) {
  for (auto& [index, child] : source.FChildren) {
    auto* const object = dynamic_cast<TOraObject*>(child.Get());
    auto* const lob = dynamic_cast<TOraLob*>(child.Get());
    if (object) {
      if (!object->LiesInOwner() || object->FChildren.empty()) continue;
      const TObjectType& type = *source.ObjectType();
      const TAttribute& attribute = *type.GetAttribute(type.DataType == dtObject ? index : 0);
      if (TSharedObject* const own = Child(attribute, index))
        static_cast<TOraObject*>(own)->CopyLobs(*object);
    } else if (lob && !dynamic_cast<TOraFile*>(lob) && !lob->NeedsRead() && !lob->IsNull()) {
      const Ref<TBlob> copy = lob->CreateClone();
      if (lob->IsUnicode())
        copy->SetAsWideString(lob->GetAsWideString());
      else
        copy->SetAsBytes(lob->GetAsBytes());
      FChildren[index] = copy;
    }
  }
}

// --- Finding attributes

TOraObject::TPlace TOraObject::Locate(StringView path, bool create) {
  CheckType();
  TPlace place;
  for (const TAttributeStep& step : ObjectType()->GetAttributeChain(path)) {
    if (!place.Attribute) {
      place.Holder = this;
    } else {
      place.Holder = dynamic_cast<TOraObject*>(place.Holder->Child(*place.Attribute, place.Index));
      if (!place.Holder) throw Exception(u"Invalid attribute name");
    }
    TOraObject& holder = *place.Holder;
    place.Attribute = step.Attribute;
    place.Index = step.Index >= 0 ? step.Index : step.Attribute->AttributeNo - 1;
    if (create) holder.MakeSlot(place.Index);
    TNetObject* const instance = holder.Instance();
    place.Slot = instance && !instance->IsNull() ? instance->SlotAt(place.Index) : nullptr;
    if (create && !place.Slot) throw Exception(u"Object is not allocated");
  }
  return place;
}

TSharedObject* TOraObject::FindChild(int index) const {
  const auto found = FChildren.find(index);
  return found == FChildren.end() ? nullptr : found->second.Get();
}

TSharedObject* TOraObject::Child(const TAttribute& attribute, int index) {
  if (TSharedObject* const child = FindChild(index)) return child;
  return (FChildren[index] = MakeChild(attribute, index)).Get();
}

Ref<TSharedObject> TOraObject::MakeChild(const TAttribute& attribute, int index) {
  const TDataTypeCode type = attribute.DataType;
  if (IsObjectType(type) || type == dtReference) {
    auto object = NewOraObject(type, FSvcCtx, static_cast<TOraType*>(attribute.ObjectType()));
    object->FOwner = this;
    object->FOwnerIndex = index;
    if (TNetSlot* const slot = Instance() ? Instance()->SlotAt(index) : nullptr; slot && !slot->IsNull())
      object->TakeHandle(*slot->As<TNetHandle>());
    object->AfterFetch();
    return object;
  }
  const TOraValueForm& form = OraValueForm(type);
  if (!form.Value) return nullptr;  // a plain value
  auto made = form.Make(type, {.SvcCtx = FSvcCtx, .National = attribute.SubDataType == dtNClob});
  TNetObject* const instance = Instance();
  TNetSlot* const slot = instance ? instance->SlotAt(index) : nullptr;
  TOraValue& value = form.Value(*made);
  if (slot && !slot->IsNull()) value.TakeHandle(*slot->As<TNetHandle>());
  value.AfterFetch();
  return made;
}

TSharedObject* TOraObject::AttributeObject(StringView path) {
  const TPlace place = Locate(path, false);
  return place.Holder->Child(*place.Attribute, place.Index);
}

bool TOraObject::GetAttrIsNull(StringView path) {
  const TPlace place = Locate(path, false);
  TSharedObject* const child = place.Holder->FindChild(place.Index);
  return child ? ChildValue(*child).GetIsNull() : !place.Slot || place.Slot->IsNull();
}

// --- Plain values

template <TDataTypeCode... Types>
TOraObject::TPlace TOraObject::Locate(StringView path, bool create, const char16_t* kind) {
  const TPlace place = Locate(path, create);
  if (((place.Attribute->DataType != Types) && ...))
    throw EConvertError(String(u"Cannot convert type to ") + kind);
  return place;
}

double TOraObject::ReadFloat(StringView path) {
  const TPlace place = Locate<dtInt32, dtInt64, dtFloat>(path, false, u"OCINumber");
  if (!place.Slot || place.Slot->IsNull()) return 0;
  if (place.Attribute->SubDataType == dtBinaryFloat) return place.Slot->Get<float>();
  if (place.Attribute->SubDataType == dtBinaryDouble) return place.Slot->Get<double>();
  return TOCINumber::ToReal(place.Slot->Get<TOCINumberValue>().Bytes());
}

static bool IsBinary(const TAttribute& attribute) {
  return attribute.SubDataType == dtBinaryFloat || attribute.SubDataType == dtBinaryDouble;
}

int64_t TOraObject::ReadLargeInt(StringView path) {
  const TPlace place = Locate<dtInt32, dtInt64, dtFloat>(path, false, u"OCINumber");
  if (!place.Slot || place.Slot->IsNull()) return 0;
  if (IsBinary(*place.Attribute)) {
    const double value = ReadFloat(path);
    constexpr double kBound = 0x1p63;
    if (!(value >= -kBound && value < kBound))
      throw ERangeError(u"Value is out of range: " + FloatToStr(value));
    return static_cast<int64_t>(value);
  }
  return TOCINumber::ToInt(place.Slot->Get<TOCINumberValue>().Bytes());
}

void TOraObject::WriteFloat(StringView path, double value) {
  const TPlace place = Locate<dtInt32, dtInt64, dtFloat>(path, true, u"OCINumber");
  if (place.Attribute->SubDataType == dtBinaryFloat)
    place.Slot->Put(static_cast<float>(value));
  else if (place.Attribute->SubDataType == dtBinaryDouble)
    place.Slot->Put(value);
  else
    place.Slot->Put(TOCINumber::FromReal(value));
}

void TOraObject::WriteLargeInt(StringView path, int64_t value) {
  const TPlace place = Locate<dtInt32, dtInt64, dtFloat>(path, true, u"OCINumber");
  if (IsBinary(*place.Attribute)) return WriteFloat(path, static_cast<double>(value));
  place.Slot->Put(TOCINumber::FromInt(value));
}

using TDateBytes = std::array<uint8_t, 7>;

TDateTime TOraObject::ReadDateTime(StringView path) {
  const TPlace place = Locate<dtDateTime>(path, false, u"OCIDate");
  if (!place.Slot || place.Slot->IsNull()) return 0;
  return OraDateToDateTime(place.Slot->Get<TDateBytes>().data());
}

void TOraObject::WriteDateTime(StringView path, TDateTime value) {
  const TPlace place = Locate<dtDateTime>(path, true, u"OCIDate");
  TDateBytes date;
  DateTimeToOraDate(value, date.data());
  place.Slot->Put(date);
}

static bool IsRaw(const TAttribute& attribute) { return attribute.SubDataType == 0; }  // shown as digits

static bool IsNumber(const TAttribute& attribute) {
  return attribute.DataType == dtInt32 || attribute.DataType == dtInt64 || attribute.DataType == dtFloat;
}

String TOraObject::ReadString(StringView path) {
  const TPlace place =
      Locate<dtString, dtWideString, dtInt32, dtInt64, dtFloat, dtReference>(path, false, u"OCIString");
  if (!place.Slot || place.Slot->IsNull()) return {};
  if (place.Attribute->DataType == dtReference)
    return static_cast<TOraRef*>(place.Holder->Child(*place.Attribute, place.Index))->GetAsHex();
  if (IsBinary(*place.Attribute)) return FloatToStr(ReadFloat(path));
  if (IsNumber(*place.Attribute)) return OraNumberToStr(place.Slot->Get<TOCINumberValue>().Bytes());
  TNetString& text = *place.Slot->As<TNetString>();
  if (IsRaw(*place.Attribute)) return BinToHex({static_cast<const uint8_t*>(text.GetPtr()), text.GetSize()});
  String value = text.GetText();
  if (place.Attribute->Fixed)
    value.resize(TrimFixedChar ? TrimmedLength(value.data(), value.size())
                               : std::max<size_t>(value.size(), place.Attribute->CharLength),
                 u' ');
  return value;
}

void TOraObject::WriteString(StringView path, StringView value) {
  const TPlace place = Locate<dtString, dtWideString, dtInt32, dtInt64, dtFloat>(path, true, u"OCIString");
  if (value.empty()) return place.Slot->SetNull(true);  // as the server has it
  if (IsBinary(*place.Attribute)) return WriteFloat(path, StrToFloat(value));
  if (IsNumber(*place.Attribute)) return place.Slot->Put(StrToOraNumber(value));
  TNetString& text = *place.Slot->As<TNetString>();
  const auto bytes = IsRaw(*place.Attribute) ? TryFromHex(value) : Bytes();
  if (!bytes) throw EConvertError(u"Invalid binary value: " + String(value));
  place.Slot->SetNull(false);
  if (!IsRaw(*place.Attribute)) return text.SetText(value);
  text.AssignText(bytes->data(), static_cast<uint32_t>(bytes->size()));
}

// --- The forms of records

size_t RecordTextLength(const TAttribute& attribute) {
  if (attribute.DataType == dtReference) return kMostRefDigits;
  return IsNumber(attribute) ? TOCINumber::MaxTextLength : attribute.Length;
}

void TOraObject::GetAttributeValue(StringView path, TFieldValue& value) {
  const TPlace place = Locate(path, false);
  value.Data = nullptr;
  value.Len = 0;
  value.IsNull = GetAttrIsNull(path);
  const auto give = [&]<class T>(T number) {
    value.Buffer.resize(sizeof number);
    Marshal::Write<T>(value.Buffer.data(), 0, number);
  };
  const auto giveText = [&](const void* text, size_t length, size_t unit) {
    if (length > RecordTextLength(*place.Attribute))
      throw EDatabaseError(Format(u"Value of %s is too long", path));
    value.Buffer.assign((length + 1) * unit, 0);
    CopyBuffer(text, value.Buffer.data(), static_cast<ptrdiff_t>(length * unit));
    value.Len = static_cast<uint16_t>(length);
  };
  switch (value.DataType) {
    case dtString:
      if (!value.IsNull) {
        const AnsiString text = WideToAnsi(ReadString(path));
        giveText(text.data(), text.size(), 1);
      }
      break;
    case dtWideString:
      if (!value.IsNull) {
        const String text = ReadString(path);
        giveText(text.data(), text.size(), 2);
      }
      break;
    case dtInt32:
      if (!value.IsNull) give(ReadInteger(path));
      break;
    case dtInt64:
      if (!value.IsNull) give(ReadLargeInt(path));
      break;
    case dtFloat:
      if (!value.IsNull) give(ReadFloat(path));
      break;
    case dtDateTime:
      if (!value.IsNull) give(ReadDateTime(path));
      break;
    default:
      give(place.Holder->Child(*place.Attribute, place.Index));
  }
  if (!value.Buffer.empty()) value.Data = value.Buffer.data();
}

void TOraObject::SetAttributeValue(StringView path, const TFieldValue& value) {
  const TPlace place = Locate(path, true);
  TSharedObject* const child = place.Holder->FindChild(place.Index);
  if (!value.Data) {
    if (child) ChildValue(*child).SetNull();
    return place.Slot->SetNull(true);
  }
  switch (value.DataType) {
    case dtString:
      return WriteString(path, AnsiToWide({reinterpret_cast<const char*>(value.Data), value.Len}));
    case dtWideString: {
      String text(value.Len, u'\0');
      CopyBuffer(value.Data, text.data(), 2 * ptrdiff_t{value.Len});
      return WriteString(path, text);
    }
    case dtInt32:
      return WriteInteger(path, Marshal::ReadInt32(value.Data));
    case dtInt64:
      return WriteLargeInt(path, Marshal::ReadInt64(value.Data));
    case dtFloat:
      return WriteFloat(path, Marshal::Read<double>(value.Data));
    case dtDateTime:
      return WriteDateTime(path, Marshal::Read<TDateTime>(value.Data));
    default:
      TSharedObject* const source = Marshal::ReadPtr<TSharedObject>(value.Data);
      if (!source) throw EConvertError(u"Cannot convert type");
      ChildValue(*place.Holder->Child(*place.Attribute, place.Index)).CopyFrom(*source);
  }
}

template <class T>
String TOraObject::KindName() {
  if constexpr (std::is_same_v<T, TOraArray> || std::is_same_v<T, TOraNestTable>) return u"Array";
  if constexpr (std::is_same_v<T, TOraRef>) return u"Reference";
  if constexpr (std::is_same_v<T, TOraXML>) return u"XML";
  if constexpr (std::is_same_v<T, TOraTimeStamp>) return u"TimeStamp";
  if constexpr (std::is_same_v<T, TOraInterval>) return u"Interval";
  return std::is_base_of_v<TBlob, T> ? u"Lob" : u"Object";
}
template String TOraObject::KindName<TOraObject>();
template String TOraObject::KindName<TOraArray>();
template String TOraObject::KindName<TOraNestTable>();
template String TOraObject::KindName<TOraRef>();
template String TOraObject::KindName<TOraXML>();
template String TOraObject::KindName<TOraAnyData>();
template String TOraObject::KindName<TOraTimeStamp>();
template String TOraObject::KindName<TOraInterval>();
template String TOraObject::KindName<TOraLob>();
template String TOraObject::KindName<TOraFile>();

// --- Collections

void TOraArray::CheckType() const {
  TOraObject::CheckType();
  const TDataTypeCode type = ObjectType()->DataType;
  if (type != dtArray && type != dtTable) throw Exception(u"Type of object must be Array");
}

void TOraNestTable::CheckType() const {
  TOraArray::CheckType();
  if (ObjectType()->DataType != dtTable) throw Exception(u"Type of object must be Table");
}

int TOraArray::GetSize() { return Collection().GetCount(); }
int TOraArray::GetMaxSize() { return Collection().MaxCount(); }

TDataTypeCode TOraArray::ItemType() const {
  CheckType();
  return ObjectType()->GetAttribute(0)->DataType;
}
TDataTypeCode TOraArray::ItemSubType() const {
  CheckType();
  return ObjectType()->GetAttribute(0)->SubDataType;
}

int TOraArray::AppendItem() {
  TNetCollection& collection = Collection();
  if (!collection.AppendElement())
    throw EOraError(22165, Format(u"ORA-22165: given index [%d] must be in the range of [0] to [%d]",
                                  collection.GetCount(), collection.MaxCount() - 1));
  SetIsNull(false);
  return collection.GetCount() - 1;
}

void TOraArray::MakeSlot(int index) {
  SetIsNull(false);
  InsertItem(index);
}

void TOraArray::InsertItem(int index) {
  while (GetSize() <= index) AppendItem();
}

void TOraArray::SetSize(int value) {
  if (value < 0) throw EOraError(22165, Format(u"ORA-22165: given index [%d] must not be negative", value));
  const int surplus = GetSize() - value;
  if (surplus < 0) return InsertItem(value - 1);
  FreeChildren(value);
  Collection().Trim(surplus);
  SetIsNull(false);
}

// --- XML

void TOraXML::CheckType() const {
  TOraObject::CheckType();
  if (ObjectType()->DataType != dtXML) throw Exception(u"Type of object must be XML");
}

void TOraXML::SetAsString(String value) {
  FText = std::move(value);
  FChanged = true;
}

void TOraXML::SetIsNull(bool value) {
  if (value) SetAsString({});
}

void TOraXML::Assign(TOraObject& source) {
  auto* const xml = dynamic_cast<TOraXML*>(&source);
  if (!xml) throw EConvertError(u"Cannot convert type to XML");
  SetAsString(xml->FText);
}

void TOraXML::AfterFetch() {
  FText.clear();
  FChanged = false;
  if (TOraObject::GetIsNull()) return;
  TOCISvcCtx* const svcCtx = OCISvcCtx();
  if (!svcCtx) throw Exception(u"OCISvcCtx is not defined");
  CallDirect(*svcCtx, [&](TNetSession&) {
    FText = dynamic_cast<TNetOpaqueInstance&>(*Instance()).GetXmlText();
  }).Check();
}

// A long text travels in a CLOB.
void TOraXML::BeforeBind() {
  constexpr size_t kLongest = 4000;
  TNetObject& instance = CheckAlloc();
  if (!std::exchange(FChanged, false)) return;
  instance.Clear();
  if (FText.empty()) return;
  TOCISvcCtx* const svcCtx = OCISvcCtx();
  if (!svcCtx) throw Exception(u"OCISvcCtx is not defined");
  const auto make = [&](auto&& source) {
    CallDirect(*svcCtx, [&](TNetSession& session) { instance.Assign(*MakeXml(session, source)); }).Check();
  };
  try {
    const size_t size = svcCtx->UnicodeEnv() ? 2 * FText.size() : AnsiLength(FText);
    if (size <= kLongest) return make(StringView(FText));
    const auto lob = NewShared<TOraLob>(Ref(svcCtx), ltClob, true);
    lob->CreateTemporary(ltClob);
    lob->SetAsWideString(FText);
    lob->WriteLob();
    make(dynamic_cast<TNetLobLocator&>(*ObjectOf(*lob->OCIHandlePtr())));
  } catch (...) {
    FChanged = true;
    throw;
  }
}

}  // namespace tervak
