#include "tervak/oracle/ora_object.h"

#include <algorithm>

#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oranet/object_image.h"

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
  SetObjectType(ObjectTypes().FindType(CheckSvcCtx(), typeName).Get());
  AllocObject();
}

TOCISvcCtx& TOraObject::CheckSvcCtx() const {
  if (!FSvcCtx) throw Exception(u"OCISvcCtx is not defined");
  return *FSvcCtx;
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

// Instances hold values WITH LOCAL TIME ZONE as the server sends them.
void TOraObject::ShiftLocalTime(TOCIDateTime& value, bool toSession) const {
  if (value.IsNull() || !FSvcCtx) return;
  Bytes bytes(value.Value().begin(), value.Value().end());
  CallDirect(*FSvcCtx, [&](TNetSession& session) {
    const TLocalTimeShift shift = session.Connection()->LocalTimeShift();
    toSession ? shift.ToSession(bytes) : shift.FromSession(bytes);
  }).Check();
  value.SetValue(bytes);
}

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
    if (object == slot->ValuePtr()) continue;  // objects work in the slot
    slot->Assign(object, value.GetIsNull());
    const TObjectType& type = *ObjectType();
    if (type.GetAttribute(type.DataType == dtObject ? index : 0)->DataType == dtTimeStampLTZ)
      ShiftLocalTime(slot->As<TNetDateTime>()->Value, false);
  }
}

bool TOraObject::GetIsNull() {
  const TNetObject* const instance = Instance();
  if (instance && !instance->IsNull()) return false;
  // What was written to the object of an attribute comes into the value later.
  return std::ranges::all_of(FChildren, [](auto& child) { return ChildValue(*child.second).GetIsNull(); });
}

bool TOraObject::HasValueOf(TDBObject& other) {
  if (GetIsNull() || other.GetIsNull()) return GetIsNull() == other.GetIsNull();
  const auto image = [](TOraObject& object) {
    object.BeforeBind();
    return WriteObjectImage(*object.Instance());
  };
  return image(*this) == image(SameKind<TOraObject>(other));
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
  Ref<TSharedObject> made = MakeChild(attribute, index);
  return made ? (FChildren[index] = std::move(made)).Get() : nullptr;
}

Ref<TSharedObject> TOraObject::MakeChild(const TAttribute& attribute, int index) {
  const TDataTypeCode type = attribute.DataType;
  TNetObject* const instance = Instance();
  TNetSlot* const slot = instance ? instance->SlotAt(index) : nullptr;
  const bool hasValue = slot && !slot->IsNull();
  if (IsObjectType(type) || type == dtReference) {
    auto object = NewOraObject(type, FSvcCtx, static_cast<TOraType*>(attribute.ObjectType()));
    object->FOwner = this;
    object->FOwnerIndex = index;
    if (hasValue) object->TakeHandle(*slot->As<TNetHandle>());
    object->AfterFetch();
    return object;
  }
  const TOraValueForm& form = OraValueForm(type);
  if (!form.Value) return nullptr;  // a plain value
  auto made = form.Make(type, {.SvcCtx = FSvcCtx, .National = attribute.SubDataType == dtNClob});
  TOraValue& value = form.Value(*made);
  if (hasValue) value.TakeHandle(*slot->As<TNetHandle>());
  value.AfterFetch();
  if (type == dtTimeStampLTZ) ShiftLocalTime(static_cast<TOraTimeStamp&>(*made).Value(), true);
  return made;
}

void TOraObject::ReadWhatNeedsTheSession() {
  TNetObject* const instance = Instance();
  if (!instance || instance->IsNull()) return;
  auto* const collection = dynamic_cast<TNetCollection*>(instance);
  const int count = collection ? collection->GetCount() : ObjectType()->GetAttributeCount();
  for (int i = 0; i < count; ++i) {
    const TAttribute& attribute = *ObjectType()->GetAttribute(collection ? 0 : i);
    if (attribute.DataType != dtTimeStampLTZ && !IsObjectType(attribute.DataType)) continue;
    Quietly([&] {  // binary XML raises when it is asked for
      if (auto* object = dynamic_cast<TOraObject*>(Child(attribute, i))) object->ReadWhatNeedsTheSession();
    });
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

}  // namespace tervak
