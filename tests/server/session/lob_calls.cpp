// Function 60: LOB values by their locators.
//
// Request: first locator (pointer, length), second (the same), two short offsets, three pointers (character
// set, short amount, flag wanted), operation, an empty change number (2 bytes), two long offsets, pointer to
// the amount, 6 zeros; the locators as they are; for a new value its character set; for a write 0E and the
// data; the amount when announced. A locator has 40 bytes: length of the rest (2), flags (4: kind; 6: 80 is
// UTF-16; both high bits of 4: temporary), the value's id (8) at 10. A BFILE's is longer: directory and name at 16, each
// after its length (2).
#include "server/session/messages.h"
#include "server/session/session.h"
#include "server/values/bytes.h"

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

// What came, and what goes back.
struct Session::LobRequest {
  int64_t operation = 0;
  std::string locator, data;
  int64_t offset = 0, amount = 0;  // in characters or bytes
  Kind kind = Kind::Null;          // of a new value
  bool charset = false, hasAmount = false, flagWanted = false;
  bool flag = false;

  bool IsFile() const {
    return operation != kNew && locator.size() > 4 && static_cast<uint8_t>(locator[4]) & 8;
  }
  void NeedOffset() const {
    if (offset < 1) throw OraError(24801, "illegal parameter value in OCI lob function");
  }
};

Session::LobRequest Session::ReadLobRequest() {
  Wire& w = FWire;
  LobRequest r;
  const bool first = w.Pointer();
  const int64_t firstLength = w.Int();
  const bool second = w.Pointer();
  const int64_t secondLength = w.Int();
  const int64_t shortOffset = w.Int(), shortSecond = w.Int();
  r.charset = w.Pointer();
  w.Pointer();
  r.flagWanted = w.Pointer();
  r.operation = w.Int();
  w.Pointer(), w.Pointer();
  r.offset = w.Int();
  const int64_t secondOffset = w.Int();
  r.hasAmount = w.Pointer();
  if (w.Raw(6) != std::string(6, '\0')) throw BadField("three numbers that are not 0");
  if (firstLength > 1 << 24 || secondLength > 1 << 24) throw BadField("a locator of that length");
  if (first) r.locator = w.Raw(firstLength);
  if (second) w.Raw(secondLength);
  if (r.operation == kNew && r.charset) w.Int();
  if (r.operation == kWrite) {
    if (w.Byte() != mLobData) throw BadField("no LOB data");
    r.data = w.Bytes();
  }
  if (r.hasAmount) r.amount = w.Int();
  for (int64_t type :
       {secondOffset, r.offset, shortSecond, shortOffset})  // one of them has a new value's type
    if (type == kClob || type == kBlob) r.kind = KindOf(static_cast<int>(type));
  return r;
}

void Session::LobCall(bool answer) {
  LobRequest r = ReadLobRequest();
  if (FFaults.refuseUnproven && (r.operation == kNew || r.operation == kWrite)) throw BadField("a LOB call");
  if (answer) RequestRead();
  if (r.operation == kFreeList || !answer) {
    for (size_t at = 0; at + kLocator <= r.locator.size(); at += kLocator)
      FEngine->lobs->Free(LobId(r.locator.substr(at, kLocator)));
    if (answer) PutEnd();
    return;
  }
  if (r.operation == kNew) {
    if (r.kind == Kind::Null) throw OraError(24801, "illegal parameter value in OCI lob function");
    r.locator = Locator(FEngine->lobs->Create(r.kind, {}, true), r.kind);
  } else if (r.IsFile()) {
    CallFile(r);
  } else {
    CallLob(r);
  }
  Wire& w = FWire;
  w.PutByte(mParameters);
  w.PutRaw(r.locator);
  if (r.operation == kNew && r.charset) w.PutInt(873), w.PutByte(0);
  if (r.hasAmount) w.PutInt(r.amount);
  if (r.flagWanted) w.PutByte(r.flag);
  PutEnd();
}

void Session::PutLobData(std::string_view data) {
  FWire.PutByte(mLobData);
  FWire.PutBytes(data);
}

void Session::CallFile(LobRequest& r) {
  const std::string name = FileOf(r.locator);
  const bool open = FOpenFiles.count(name);
  switch (r.operation) {  // these need no file
    case kFileIsOpen:
    case kIsOpen:
      r.flag = open;
      return;
    case kFileClose:
    case kClose:
      FOpenFiles.erase(name);
      return;
  }
  std::string path = name;
  path[path.find('\0')] = '/';
  const auto found = FOptions.files.find(path);
  if (found == FOptions.files.end()) Raise(22285);
  const std::string& contents = found->second;
  switch (r.operation) {
    case kLength:
      r.amount = static_cast<int64_t>(contents.size());
      break;
    case kFileExists:
      r.flag = true;
      break;
    case kFileOpen:
    case kOpen:
      FOpenFiles.insert(name);
      break;
    case kRead: {
      if (!open) throw OraError(22289, "cannot perform FILEREAD operation on an unopened file or LOB");
      r.NeedOffset();
      const std::string part = contents.substr(std::min<size_t>(r.offset - 1, contents.size()), r.amount);
      r.amount = static_cast<int64_t>(part.size());
      PutLobData(part);
      break;
    }
    default:
      throw OraError(22275, "a BFILE can only be read");
  }
}

void Session::CallLob(LobRequest& r) {
  Lobs& lobs = *FEngine->lobs;
  const std::string id = LobId(r.locator);
  const int64_t unit = r.locator[4] & 2 ? 2 : 1;
  const bool narrow = unit == 2 && !r.locator[6];  // text comes and goes in the database's character set
  switch (r.operation) {
    case kLength:
      r.amount = lobs.Size(id) / unit;
      break;
    case kChunkSize:
      r.amount = 8132;
      break;
    case kRead: {
      r.NeedOffset();
      const std::string part = lobs.Read(id, (r.offset - 1) * unit, r.amount * unit);
      r.amount = static_cast<int64_t>(part.size()) / unit;
      PutLobData(narrow ? Latin1(part) : part);
      break;
    }
    case kWrite:
      r.NeedOffset();
      if (narrow) r.data = FromLatin1(r.data);
      if (r.data.size() % unit) throw OraError(24801, "illegal parameter value in OCI lob function");
      lobs.Write(id, (r.offset - 1) * unit, r.data);
      r.amount = static_cast<int64_t>(r.data.size()) / unit;
      break;
    case kTrim:
      lobs.Trim(id, r.amount * unit);
      break;
    case kFree:
      lobs.Free(id);
      break;
    case kOpen:
    case kClose:
    case kIsOpen:
      break;
    default:
      throw OraError(3001, "unimplemented feature: LOB operation " + std::to_string(r.operation));
  }
}

}  // namespace tervak::standin
