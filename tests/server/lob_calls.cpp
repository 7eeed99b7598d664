// Function 60: LOB values by their locators.
//
// Request: first locator (pointer, length), second (the same), two short offsets, three pointers (character
// set, short amount, flag wanted), operation, an empty change number (2 bytes), two long offsets, pointer to
// the amount, 6 zeros; the locators as they are; for a new value its character set; for a write 0E and the
// data; the amount when announced. A locator has 40 bytes: length of the rest (2), flags (4: kind; 6: 80 is
// UTF-16; both high bits of 4: temporary), the value's id (8) at 10. A BFILE's is longer: directory and name at 16, each
// after its length (2).
#include "server/messages.h"
#include "server/session.h"

namespace tervak::standin {

namespace {

constexpr size_t kLocator = 40;
constexpr size_t kFileNames = 16;

enum Operation {
  kLength = 0x1,
  kRead = 0x2,
  kTrim = 0x20,
  kWrite = 0x40,
  kFileOpen = 0x100,
  kNew = 0x110,
  kFree = 0x111,
  kFileClose = 0x200,
  kFileIsOpen = 0x400,
  kFileExists = 0x800,
  kChunkSize = 0x4000,
  kOpen = 0x8000,
  kClose = 0x10000,
  kIsOpen = 0x11000,
  kFreeList = 0x80111
};

}  // namespace

std::string Session::Locator(std::string_view id, Kind kind) const {
  std::string out(kLocator, '\0');
  out[3] = 1;
  out[4] = static_cast<char>(kind == Kind::Blob ? 1 : kind == Kind::Clob ? 2 : 8);
  if (kind == Kind::Bfile) {
    out.resize(kFileNames);
    size_t zero = id.find('\0');
    for (auto part : {id.substr(0, zero), id.substr(zero + 1)})
      out += Big(part.size(), 2) + std::string(part);
  } else {
    if (kind == Kind::Clob && !FOptions.singleByte) out[6] = static_cast<char>(0x80);
    if (static_cast<uint8_t>(id[0]) & 0x80) out[4] = static_cast<char>(out[4] | 0xc0);  // temporary
    out.replace(10, 8, id);
  }
  return out.replace(0, 2, Big(out.size() - 2, 2));
}

std::string Session::LobId(std::string_view locator) const {
  if (locator.size() != kLocator) Raise(22275);
  return std::string(locator.substr(10, 8));
}

std::string Session::FileOf(std::string_view locator) const {
  std::string parts[2];
  size_t at = kFileNames;
  for (auto& part : parts) {
    if (at + 2 > locator.size()) Raise(22275);
    size_t size = ReadBig(locator, at, 2);
    if (at + 2 + size > locator.size()) Raise(22275);
    part = locator.substr(at + 2, size);
    at += 2 + size;
  }
  return parts[0] + '\0' + parts[1];
}

void Session::LobCall(bool answer) {
  Wire& w = FWire;
  bool first = w.Pointer();
  int64_t firstLength = w.Int();
  bool second = w.Pointer();
  int64_t secondLength = w.Int();
  int64_t shortOffset = w.Int(), shortSecond = w.Int();
  bool charset = w.Pointer();
  w.Pointer();
  bool flagWanted = w.Pointer();
  int64_t operation = w.Int();
  w.Pointer(), w.Pointer();
  int64_t offset = w.Int(), secondOffset = w.Int();
  bool hasAmount = w.Pointer();
  if (w.Raw(6) != std::string(6, '\0')) throw BadField("three numbers that are not 0");
  if (firstLength > 1 << 24 || secondLength > 1 << 24) throw BadField("a locator of that length");
  std::string locator = first ? w.Raw(firstLength) : "";
  if (second) w.Raw(secondLength);
  if (operation == kNew && charset) w.Int();
  std::string data;
  if (operation == kWrite) {
    if (w.Byte() != mLobData) throw BadField("no LOB data");
    data = w.Bytes();
  }
  int64_t amount = hasAmount ? w.Int() : 0;
  if (answer) RequestRead();

  Lobs& lobs = *FEngine->lobs;
  if (operation == kFreeList || !answer) {
    for (size_t at = 0; at + kLocator <= locator.size(); at += kLocator)
      lobs.Free(LobId(locator.substr(at, kLocator)));
    if (answer) PutEnd();
    return;
  }
  bool flag = false, isNew = operation == kNew;
  bool file = !isNew && locator.size() > 4 && static_cast<uint8_t>(locator[4]) & 8;
  if (file) {
    std::string name = FileOf(locator), path = name;
    path[path.find('\0')] = '/';
    auto found = FOptions.files.find(path);
    bool open = FOpenFiles.count(name);
    if (operation != kFileIsOpen && operation != kIsOpen && operation != kFileClose && operation != kClose &&
        found == FOptions.files.end())
      Raise(22285);
    switch (operation) {
      case kLength:
        amount = static_cast<int64_t>(found->second.size());
        break;
      case kFileExists:
        flag = true;
        break;
      case kFileIsOpen:
      case kIsOpen:
        flag = open;
        break;
      case kFileOpen:
      case kOpen:
        FOpenFiles.insert(name);
        break;
      case kFileClose:
      case kClose:
        FOpenFiles.erase(name);
        break;
      case kRead: {
        if (!open) throw OraError(22289, "cannot perform FILEREAD operation on an unopened file or LOB");
        if (offset < 1) throw OraError(24801, "illegal parameter value in OCI lob function");
        std::string part = static_cast<size_t>(offset) > found->second.size()
                               ? ""
                               : found->second.substr(offset - 1, amount);
        amount = static_cast<int64_t>(part.size());
        w.PutByte(mLobData);
        w.PutBytes(part);
        break;
      }
      default:
        throw OraError(22275, "a BFILE can only be read");
    }
  } else if (isNew) {
    bool clob = false, known = false;
    for (int64_t v : {secondOffset, offset, shortSecond, shortOffset})
      if (v == 112 || v == 113) clob = v == 112, known = true;
    if (!known) throw OraError(24801, "illegal parameter value in OCI lob function");
    Kind kind = clob ? Kind::Clob : Kind::Blob;
    locator = Locator(lobs.Create(kind, {}, true), kind);
  } else {
    std::string id = LobId(locator);
    int64_t unit = locator[4] & 2 ? 2 : 1;
    const bool narrow = unit == 2 && !locator[6];
    if ((operation == kRead || operation == kWrite) && offset < 1)
      throw OraError(24801, "illegal parameter value in OCI lob function");
    switch (operation) {
      case kLength:
        amount = lobs.Size(id) / unit;
        break;
      case kChunkSize:
        amount = 8132;
        break;
      case kRead: {
        std::string part = lobs.Read(id, (offset - 1) * unit, amount * unit);
        amount = static_cast<int64_t>(part.size()) / unit;
        w.PutByte(mLobData);
        w.PutBytes(narrow ? Utf8(part) : part);
        break;
      }
      case kWrite:
        if (narrow) data = Utf16(data);
        if (data.size() % unit) throw OraError(24801, "illegal parameter value in OCI lob function");
        lobs.Write(id, (offset - 1) * unit, data);
        amount = static_cast<int64_t>(data.size()) / unit;
        break;
      case kTrim:
        lobs.Trim(id, amount * unit);
        break;
      case kFree:
        lobs.Free(id);
        break;
      case kOpen:
      case kClose:
        break;
      case kIsOpen:
        break;
      default:
        throw OraError(3001, "unimplemented feature: LOB operation " + std::to_string(operation));
    }
  }
  w.PutByte(mParameters);
  w.PutRaw(locator);
  if (isNew && charset) w.PutInt(873), w.PutByte(0);
  if (hasAmount) w.PutInt(amount);
  if (flagWanted) w.PutByte(flag);
  PutEnd();
}

}  // namespace tervak::standin
