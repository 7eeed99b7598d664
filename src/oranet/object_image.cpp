#include "tervak/oranet/object_image.h"

#include <array>

#include "tervak/common/encoding.h"
#include "tervak/common/memory.h"
#include "tervak/oranet/net_object.h"
#include "tervak/oranet/net_time.h"
#include "tervak/oranet/ordered_float.h"

namespace tervak {

namespace {

using TView = std::span<const uint8_t>;

enum TImageFlag : uint8_t { ifVersion = 0x80, ifCollection = 0x08, ifNoPrefix = 0x04 };
constexpr uint8_t kVersion = 1;
constexpr uint8_t kLongestShort = 0xF5, kLong = 0xFE, kNull = 0xFF, kNullObject = 0xFD;
enum TXmlFlag : uint32_t { xfLocator = 1, xfText = 4, xfBinary = 0x10, xfFourMore = 0x100000 };

[[noreturn]] void Broken() { throw TNetError(-1, u"NET: The server has sent a broken object value"); }

class TImageReader {
 public:
  TImageReader(TView data, const std::shared_ptr<TTCSession>& connection)
      : Connection(connection), FData(data) {}
  const std::shared_ptr<TTCSession>& Connection;

  uint8_t Byte() { return Raw(1)[0]; }
  TView Raw(size_t count) {
    if (FData.size() < count) Broken();
    const TView bytes = FData.first(count);
    FData = FData.subspan(count);
    return bytes;
  }
  uint32_t Int4() {
    const TView bytes = Raw(4);
    return uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
  }
  uint32_t Length() {
    const uint8_t length = Byte();
    if (length == kLong) return Int4();
    if (length > kLongestShort) Broken();
    return length;
  }
  bool Null(uint8_t code) {  // passes over it
    if (FData.empty()) Broken();
    const bool isNull = FData[0] == code;
    if (isNull) FData = FData.subspan(1);
    return isNull;
  }
  TView Rest() { return std::exchange(FData, {}); }
  bool AtEnd() const { return FData.empty(); }

  void Header() {
    const uint8_t flags = Byte();
    if (!(flags & ifVersion) || Byte() != kVersion) Broken();
    Length();
    if (!(flags & ifNoPrefix)) Raw(Length());
  }

 private:
  TView FData;
};

class TImageWriter {
 public:
  void Byte(uint8_t value) { Data.push_back(value); }
  void Raw(TView bytes) { Data.insert(Data.end(), bytes.begin(), bytes.end()); }
  void Int4(size_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) Byte(static_cast<uint8_t>(value >> shift));
  }
  void Length(size_t value) {
    if (value <= kLongestShort) return Byte(static_cast<uint8_t>(value));
    Byte(kLong);
    Int4(value);
  }
  void Value(TView bytes) {
    Length(bytes.size());
    Raw(bytes);
  }
  Bytes Data;
};

const Encoding& TextEncoding(const TNetTypeAttribute& attribute) {
  return attribute.IsNational() ? Encoding::BigEndianUnicode() : Encoding::UTF8();
}

template <class Float>
Float ReadFloat(TView bytes) {
  if (bytes.size() != sizeof(Float)) Broken();
  return FromOrderedBytes<Float>(bytes);
}

template <class Float>
Bytes WriteFloat(Float value) {
  Bytes bytes;
  AppendOrderedBytes(value, bytes);
  return bytes;
}

void ReadScalar(TNetSlot& slot, const TNetTypeAttribute& attribute, TView bytes) {
  slot.SetNull(bytes.empty());
  if (bytes.empty()) return;
  if (auto* text = slot.As<TNetString>()) {
    if (attribute.TypeCode == OCI_TYPECODE_RAW)
      return text->AssignText(bytes.data(), static_cast<uint32_t>(bytes.size()));
    String wide;
    TextEncoding(attribute).Decode(bytes, wide);
    return text->SetText(wide);
  }
  if (auto* lob = slot.As<TNetLobLocator>()) {
    TLobValue value;
    value.Type = attribute.TypeCode;
    value.Form = attribute.Form;
    value.Locator = bytes;
    return lob->SetValue(value);
  }
  if (auto* time = slot.As<TNetDateTime>()) return time->Value.SetValue(bytes);
  if (auto* interval = slot.As<TNetInterval>()) return interval->Value().SetValue(bytes);
  if (auto* ref = slot.As<TNetRef>()) {
    ref->Value.assign(bytes.begin(), bytes.end());
    return;
  }
  switch (attribute.TypeCode) {
    case OCI_TYPECODE_DATE: {
      if (bytes.size() != 7) Broken();
      std::array<uint8_t, 7> date;
      std::copy(bytes.begin(), bytes.end(), date.begin());
      return slot.Put(date);
    }
    case OCI_TYPECODE_BFLOAT:
      return slot.Put(ReadFloat<float>(bytes));
    case OCI_TYPECODE_BDOUBLE:
      return slot.Put(ReadFloat<double>(bytes));
    default: {
      TOCINumberValue number;
      if (bytes.size() > sizeof number.Data) Broken();
      number.Length = static_cast<uint8_t>(bytes.size());
      std::copy(bytes.begin(), bytes.end(), number.Data);
      slot.Put(number);
    }
  }
}

Bytes ScalarBytes(const TNetSlot& slot, const TNetTypeAttribute& attribute) {
  const auto copy = [](TView bytes) { return Bytes(bytes.begin(), bytes.end()); };
  if (auto* text = slot.As<TNetString>()) {
    if (attribute.TypeCode == OCI_TYPECODE_RAW) return BufferToBytes(text->GetPtr(), text->GetSize());
    Bytes bytes;
    TextEncoding(attribute).Encode(text->GetText(), bytes);
    return bytes;
  }
  if (auto* lob = slot.As<TNetLobLocator>()) return lob->Locator();
  if (auto* time = slot.As<TNetDateTime>()) return copy(time->Value.Value());
  if (auto* interval = slot.As<TNetInterval>()) return copy(interval->Value().Value());
  if (auto* ref = slot.As<TNetRef>()) return ref->Value;
  switch (attribute.TypeCode) {
    case OCI_TYPECODE_DATE:
      return copy(slot.Get<std::array<uint8_t, 7>>());
    case OCI_TYPECODE_BFLOAT:
      return WriteFloat(slot.Get<float>());
    case OCI_TYPECODE_BDOUBLE:
      return WriteFloat(slot.Get<double>());
    default:
      return copy(slot.Get<TOCINumberValue>().Bytes());
  }
}

void CheckWhole(const TNetObject& object) {
  if (object.IsSubtype)
    throw TNetError(-1,
                    Format(u"The value is of a subtype of %s.%s, and would lose what that adds: it cannot be "
                           u"written back",
                           object.Type()->Schema, object.Type()->Name));
}

void ReadBody(TImageReader& in, TNetObject& object);
void WriteBody(TImageWriter& out, TNetObject& object);

// An object is spread among the attributes of the one that it lies in; everything else has its length.
bool LiesSpread(const TNetTypeAttribute& attribute, bool inCollection) {
  return !inCollection && attribute.TypeCode == OCI_TYPECODE_OBJECT;
}

void ReadSlot(TImageReader& in, TNetSlot& slot, const TNetTypeAttribute& attribute, bool inCollection) {
  const bool spread = LiesSpread(attribute, inCollection);  // its first attribute may be null
  if (in.Null(kNullObject) || (!spread && in.Null(kNull))) return slot.SetNull(true);
  if (spread) {
    slot.SetNull(false);
    return ReadBody(in, *slot.As<TNetObject>());
  }
  const TView bytes = in.Raw(in.Length());
  if (attribute.Type)
    ReadObjectImage(*slot.As<TNetObject>(), bytes, in.Connection);
  else
    ReadScalar(slot, attribute, bytes);
}

void WriteSlot(TImageWriter& out, TNetSlot& slot, const TNetTypeAttribute& attribute, bool inCollection) {
  const bool spread = LiesSpread(attribute, inCollection);
  if (slot.IsNull()) return out.Byte(attribute.TypeCode == OCI_TYPECODE_OBJECT ? kNullObject : kNull);
  if (spread) return WriteBody(out, *slot.As<TNetObject>());
  const Bytes bytes =
      attribute.Type ? WriteObjectImage(*slot.As<TNetObject>()) : ScalarBytes(slot, attribute);
  if (bytes.empty()) return out.Byte(kNull);  // an empty text
  out.Value(bytes);
}

void ReadBody(TImageReader& in, TNetObject& object) {
  const TNetTypeDescriptor& type = *object.Type();
  if (auto* collection = dynamic_cast<TNetCollection*>(&object)) {
    in.Byte();  // flags
    const uint32_t count = in.Length();
    collection->Trim(collection->GetCount());
    for (uint32_t i = 0; i < count; ++i) {
      TNetSlot* const slot = collection->AppendElement();
      if (!slot) Broken();
      ReadSlot(in, *slot, type.Element(), true);
    }
    return;
  }
  for (size_t i = 0; i < type.Attributes.size(); ++i)
    ReadSlot(in, *object.SlotAt(static_cast<int>(i)), *type.Attributes[i], false);
}

void WriteBody(TImageWriter& out, TNetObject& object) {
  const TNetTypeDescriptor& type = *object.Type();
  if (auto* collection = dynamic_cast<TNetCollection*>(&object)) {
    out.Byte(0);
    out.Length(static_cast<size_t>(collection->GetCount()));
    for (int i = 0; i < collection->GetCount(); ++i)
      WriteSlot(out, *collection->SlotAt(i), type.Element(), true);
    return;
  }
  for (size_t i = 0; i < type.Attributes.size(); ++i)
    WriteSlot(out, *object.SlotAt(static_cast<int>(i)), *type.Attributes[i], false);
}

}  // namespace

void ReadObjectImage(TNetObject& object, TView image, const std::shared_ptr<TTCSession>& connection) {
  object.Clear();
  if (image.empty()) return;
  object.Indicator = 0;
  if (auto* opaque = dynamic_cast<TNetOpaqueInstance*>(&object)) {
    opaque->Image.assign(image.begin(), image.end());
    opaque->Connection = connection;
    return;
  }
  TImageReader in(image, connection);
  in.Header();
  ReadBody(in, object);
  if (in.AtEnd()) return;
  if (object.Type()->Final) Broken();
  object.IsSubtype = true;
}

Bytes WriteObjectImage(TNetObject& object) {
  if (object.IsNull()) return {};
  if (auto* opaque = dynamic_cast<TNetOpaqueInstance*>(&object)) return opaque->Image;
  CheckWhole(object);
  const bool isCollection = object.Type()->IsCollection();
  TImageWriter out;
  out.Byte(isCollection ? ifVersion | ifCollection : ifVersion | ifNoPrefix);
  out.Byte(kVersion);
  out.Byte(kLong);
  out.Int4(0);  // to come
  if (isCollection) {
    out.Length(1);
    out.Byte(1);
  }
  WriteBody(out, object);
  for (size_t i = 0; i < 4; ++i) out.Data[3 + i] = static_cast<uint8_t>(out.Data.size() >> (24 - 8 * i));
  return std::move(out.Data);
}

TXmlImage ReadXmlImage(TView image) {
  TImageReader in(image, nullptr);
  in.Header();
  if (in.Byte() != kVersion) Broken();
  const uint32_t flags = in.Int4();
  if (flags & xfBinary)
    throw TNetError(932,
                    u"ORA-00932: inconsistent datatypes: this XMLTYPE value is stored as binary XML; select "
                    u"XMLSERIALIZE(DOCUMENT x AS CLOB) or x.getClobVal() to see its text");
  if (flags & xfFourMore) in.Raw(4);
  const TView rest = in.Rest();
  TXmlImage xml;
  if (flags & xfText)
    Encoding::UTF8().Decode(rest, xml.Text);
  else if (flags & xfLocator)
    xml.Locator.assign(rest.begin(), rest.end());
  else
    throw TNetError(932, u"ORA-00932: inconsistent datatypes: XMLTYPE values in this form are not supported");
  return xml;
}

Bytes TypeIdForValue(TView id) {
  Bytes bytes{0, 0x22, 0x02, 0x08};
  bytes.insert(bytes.end(), id.begin(), id.end());
  bytes.resize(bytes.size() + 13);
  bytes.insert(bytes.end(), {1, 0, 1});
  return bytes;
}

}  // namespace tervak
