// Objects on the wire.
//
// In rows and binds: type id, object id, snapshot (texts with length), version, length of the image, flags,
// and the image when there is one. An image begins with 84 01, or 88 01 for a collection, and its length as
// FE and 4 bytes; a collection goes on with 01 01 00 and the number of its elements. Then come the parts,
// each after its length; FF is null. An object that is an attribute has neither header nor length, and FD for
// null; all other objects inside of objects are whole images. XMLTYPE: 84 01 length, 01, the flags 4 and the
// text, or 1 and a locator.
#include "server/session/session.h"
#include "server/values/bytes.h"
#include "server/values/objects.h"

namespace tervak::standin {

namespace {

constexpr size_t kInlineXml = 4000;
constexpr uint32_t kBinaryXml = 0x01020011;

struct Input {
  std::string_view data;
  std::string_view Take(size_t count) {
    if (count > data.size()) throw OraError(22605, "object image ends too early");
    std::string_view part = data.substr(0, count);
    data.remove_prefix(count);
    return part;
  }
  size_t Number() {
    int first = static_cast<uint8_t>(Take(1)[0]);
    if (first == 0xFE) return ReadBig(Take(4), 0, 4);
    if (first > 0xF5) throw OraError(22605, "object image with a bad length");
    return first;
  }
  bool TakeNull(int code) {
    if (data.empty() || static_cast<uint8_t>(data[0]) != code) return false;
    data.remove_prefix(1);
    return true;
  }
};

std::string Number(size_t n) { return n <= 0xF5 ? std::string(1, static_cast<char>(n)) : '\xFE' + Big(n, 4); }

// The whole image around its parts.
std::string Image(std::string_view start, const std::string& parts) {
  std::string out =
      std::string(start.substr(0, 2)) + '\xFE' + Big(0, 4) + std::string(start.substr(2)) + parts;
  return out.replace(3, 4, Big(out.size(), 4));
}

bool IsInline(const Type& t, const Object* type, bool attribute) {
  return attribute && t.kind == Kind::Object && type->limit < 0;
}

}  // namespace

std::string Session::PartImage(const Type& t, std::string_view v) {
  switch (t.kind) {
    case Kind::Xml: {
      if (t.binary)
        return Image("\x85\x01",
                     '\x01' + Big(kBinaryXml, 4) +
                         Locator(FEngine->lobs->Create(Kind::Blob, "\x9f\x01\x63" + std::string(v), true),
                                 Kind::Blob));
      bool lob = v.size() > kInlineXml;
      std::string locator;
      if (lob) locator = Locator(FEngine->lobs->Create(Kind::Clob, Utf16(v), true), Kind::Clob);
      return Image("\x85\x01", '\x01' + Big(lob ? 1 : 4, 4) + (lob ? locator : std::string(v)));
    }
    case Kind::Any:  // a form of our own, as clients only hand it back
      return Image("\x84\x01", std::string(v));
    case Kind::Object: {
      const int subtype = SubtypeOf(v);
      ObjectPtr type = FDatabase->Current()->ById(subtype ? subtype : t.object);
      bool collection = type->limit >= 0;
      auto parts = Unpack(v);
      std::string body;
      for (size_t i = 0; i < parts.size(); ++i) {
        const Type& part = type->columns[collection ? 0 : i].type;
        const Object* partType =
            part.kind == Kind::Object ? FDatabase->Current()->ById(part.object).get() : nullptr;
        bool spread = IsInline(part, partType, !collection);
        if (!parts[i]) {
          body += partType && partType->limit < 0 ? '\xFD' : '\xFF';
          continue;
        }
        std::string bytes = PartImage(part, *parts[i]);
        // An attribute's image goes without its head.
        body += spread ? bytes.substr(7) : Number(bytes.size()) + bytes;
      }
      if (!collection) return Image("\x84\x01", body);
      return Image(std::string_view("\x88\x01\x01\x01\0", 5), Number(parts.size()) + body);
    }
    case Kind::Clob:
    case Kind::Blob:
    case Kind::Bfile:
      return Locator(v, t.kind);
    default:
      return t.national ? Utf16(v) : std::string(v);
  }
}

std::string Session::ReadPart(const Type& t, std::string_view image) {
  Input in{image};
  std::string value;
  if (t.kind == Kind::Object || t.kind == Kind::Xml || t.kind == Kind::Any) {
    int flags = static_cast<uint8_t>(in.Take(1)[0]);
    bool collection = t.kind == Kind::Object && FDatabase->Current()->ById(t.object)->limit >= 0;
    if ((flags != (collection ? 0x88 : 0x84) && (flags != 0x85 || t.kind != Kind::Xml)) ||
        in.Take(1) != "\x01" || in.Number() != image.size())
      throw OraError(22605, "object image with a bad head");
    if (collection && in.Take(in.Number()) != "\x01") throw OraError(22605, "object image with a bad prefix");
  }
  switch (t.kind) {
    case Kind::Xml: {
      in.Take(1);
      size_t flags = ReadBig(in.Take(4), 0, 4);
      if (flags == 4) return std::string(in.data);
      std::string id = LobId(in.data);
      return Utf8(FEngine->lobs->Read(id, 0, FEngine->lobs->Size(id)));
    }
    case Kind::Any:
      return std::string(in.data);
    case Kind::Object:
      value = ReadParts(t.object, in.data);
      if (!in.data.empty()) throw OraError(22605, "object image with bytes left over");
      return value;
    case Kind::Clob:
    case Kind::Blob: {  // a copy, as the client may free its own before the object comes back
      const std::string id = LobId(image);
      return FEngine->lobs->Create(t.kind, FEngine->lobs->Read(id, 0, FEngine->lobs->Size(id)), true);
    }
    case Kind::Bfile:
      return FileOf(image);
    default:
      return t.national ? Utf8(image) : std::string(image);
  }
}

std::string Session::ReadParts(int object, std::string_view& image) {
  Input in{image};
  ObjectPtr type = FDatabase->Current()->ById(object);
  bool collection = type->limit >= 0;
  size_t count = type->columns.size();
  if (collection) in.Take(1), count = in.Number();
  if (type->limit > 0 && count > static_cast<size_t>(type->limit))
    throw OraError(22165, "given index is too large");
  std::vector<Datum> parts;
  for (size_t i = 0; i < count; ++i) {
    const Type& part = type->columns[collection ? 0 : i].type;
    const Object* partType =
        part.kind == Kind::Object ? FDatabase->Current()->ById(part.object).get() : nullptr;
    bool spread = IsInline(part, partType, !collection);
    if (in.TakeNull(partType && partType->limit < 0 ? 0xFD : 0xFF))
      parts.emplace_back();
    else if (spread)
      parts.emplace_back(ReadParts(part.object, in.data));
    else
      parts.emplace_back(ReadPart(part, in.Take(in.Number())));
  }
  image = in.data;
  return Pack(parts);
}

void Session::PutObject(const Type& t, std::string_view v) {
  Wire& w = FWire;
  std::string image = v.empty() ? "" : PartImage(t, v);
  const int subtype = t.kind == Kind::Object ? SubtypeOf(v) : 0;
  w.PutText(std::string("\0\x22\x02\x08", 4) + TypeId(subtype ? subtype : t.object) + Big(0, 8) +
            Big(0x10001, 8));
  w.PutText(""), w.PutText("");
  w.PutInt(0);
  w.PutInt(static_cast<int64_t>(image.size()));
  w.PutInt(1);
  if (!image.empty()) w.PutBytes(image);
}

Datum Session::ReadObject(const Type& t) {
  std::string id = FWire.Text();
  FWire.Text(), FWire.Text();
  FWire.Int();
  int64_t size = FWire.Int();
  FWire.Int();
  if (id.size() != 36) throw OraError(22303, "type not found");
  Type sent = t;
  sent.object = TypeOfId(id.substr(4, 16));
  const bool subtype = sent.object != t.object;
  if (subtype && (t.kind != Kind::Object || !FDatabase->Current()->IsA(sent.object, t.object)))
    throw OraError(22303, "type not found");
  if (size == 0) return {};
  std::string image = FWire.Bytes();
  if (static_cast<int64_t>(image.size()) != size) throw OraError(22605, "object image with a wrong length");
  std::string value = ReadPart(sent, image);
  return subtype ? Pack(Unpack(value), sent.object) : value;
}

}  // namespace tervak::standin
