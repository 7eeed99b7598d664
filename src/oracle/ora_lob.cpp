#include "tervak/oracle/ora_lob.h"

#include <algorithm>

#include "tervak/common/encoding.h"
#include "tervak/common/memory.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/net_descriptors.h"
#include "tervak/oranet/value_buffer.h"

namespace tervak {

// --- Calls

TOCISvcCtx& TOraLob::CheckSvcCtx() const {
  if (!FSvcCtx || !FSvcCtx->hOCISvcCtx()) throw Exception(u"OCISvcCtx is not defined");
  return *FSvcCtx;
}

Ref<TOCIEnvironment> TOraLob::HomeEnvironment() const {
  if (FSvcCtx) return Ref(&FSvcCtx->Environment());
  return OracleHomes().Direct().AllocEnvironment(false);
}

OCIHandle* TOraLob::OCIHandlePtr() {
  if (!FLocator) FLocator.Alloc(HomeEnvironment());
  return FLocator.Cell();
}

void TOraLob::SetOCISvcCtx(Ref<TOCISvcCtx> value) {
  if (FSvcCtx && value && FSvcCtx != value && IsTemporary()) {  // no other session knows it
    Quietly([&] { KeepValue(); });
    FreeBlob();
  }
  FSvcCtx = std::move(value);
  if (FLocator && FSvcCtx && &FLocator.Environment().Home() != &FSvcCtx->Home()) FLocator.Free();
}

template <class T>
T TOraLob::Ask(const TOCIEntry<int32_t(OCIHandle, OCIHandle, OCIHandle, T*)> TOCI8API::*question) const {
  if (!FLocator) return 0;
  const TOCIEnvironment& environment = FLocator.Environment();
  T answer = 0;
  TOraError::Check((environment.OCI8().*question)(environment.hOCIEnv(), environment.hOCIError(),
                                                  FLocator.Handle(), &answer),
                   environment);
  return answer;
}
bool TOraLob::IsInit() const { return Ask(&TOCI8API::OCILobLocatorIsInit); }
bool TOraLob::IsTemporary() const { return Ask(&TOCI8API::OCILobIsTemporary); }

uint16_t TOraLob::Charset() const { return FIsUnicode ? csUtf16 : SystemCharsetId(); }
uint8_t TOraLob::Form() const { return IsText() ? Ask(&TOCI8API::OCILobCharSetForm) : SQLCS_IMPLICIT; }

uint32_t TOraLob::LengthLob() {
  if (!IsInit()) return 0;
  uint32_t length = 0;
  Call([&](const TOCI8API& api, OCIHandle svcCtx, OCIHandle error) {
    return api.OCILobGetLength(svcCtx, error, FLocator.Handle(), &length);
  });
  return length;
}

void TOraLob::AfterFetch() {
  FRollback = nullptr;
  FOldNeedsRead = false;
  FData->Clear();
  FNeedRead = IsInit();
  FData->IsNull = !FNeedRead;
}

void TOraLob::AfterFetchOfNull() {
  FLocator.Free();  // it may still be that of another row
  AfterFetch();
}

void TOraLob::CopyFrom(TSharedObject&) {}

void TOraLob::TakeHandle(TNetHandle& source) {
  dynamic_cast<TNetLobLocator&>(*ObjectOf(*OCIHandlePtr())).Assign(dynamic_cast<TNetLobLocator&>(source));
}

void TOraLob::BeforeStore() {
  if (FNeedRead) CheckLocator();
  if (FNeedRead || IsNull()) return;  // still what the server has
  CreateTemporary(FLobType);
  WriteLob();
}

void TOraLob::CreateTemporary(TLobType type) {
  KeepValue();
  FreeTemporary();  // the locator may be bound already
  FLobType = type;
  const OCIHandle locator = *OCIHandlePtr();
  Call([&](const TOCI8API& api, OCIHandle svcCtx, OCIHandle error) {
    return api.OCILobCreateTemporary(svcCtx, error, locator, 0,
                                     type == ltNClob ? SQLCS_NCHAR : SQLCS_IMPLICIT,
                                     IsText() ? OCI_TEMP_CLOB : OCI_TEMP_BLOB, FCached, OCI_DURATION_SESSION);
  });
}

void TOraLob::FreeTemporary() {
  if (FSvcCtx && FSvcCtx->hOCISvcCtx() && IsTemporary())
    Quietly([&] {
      Call([&](const TOCI8API& api, OCIHandle svcCtx, OCIHandle error) {
        return api.OCILobFreeTemporary(svcCtx, error, FLocator.Handle());
      });
    });
}

void TOraLob::FreeBlob() {
  FreeTemporary();
  FLocator.Free();
}

// --- Reading

// `amount`, in: characters of a text, or bytes; 0 for all. Out: bytes.
int32_t TOraLob::ReadPiece(uint64_t& amount, uint32_t offset, void* buffer, uint32_t size, uint8_t piece,
                           uint16_t charset) {
  if (CheckSvcCtx().IsValueReadBroken()) throw EOraError(kCancelled, kCancelledText);
  uint64_t chars = IsText() ? amount : 0;
  if (!amount) amount = OCI_LOB_TO_END;
  int32_t status = OCI_SUCCESS;
  Call([&](const TOCI8API& api, OCIHandle svcCtx, OCIHandle error) {
    status = api.OCILobRead2(svcCtx, error, FLocator.Handle(), &amount, &chars, offset, buffer, size, piece,
                             nullptr, nullptr, charset, Form());
    return status == OCI_NEED_DATA ? OCI_SUCCESS : status;
  });
  return status;
}

// Of a value that is still to be read.
void TOraLob::CheckLocator() const {
  if (!IsInit())
    throw Exception(
        u"The large value was not read before its connection closed. Read it earlier, or open the dataset "
        u"without DeferredLobRead");
}

void TOraLob::ReadLob(std::optional<uint32_t> knownLength) {
  if (FNeedRead) CheckLocator();
  if (!IsInit()) return;
  const Ref<TOCISvcCtx> svcCtx = Ref(&CheckSvcCtx());
  const TOCISvcCtx::TValueRead breakable(*svcCtx);
  const uint64_t length = knownLength ? *knownLength : LengthLob();
  const bool exact = !IsText() || FIsUnicode;  // the size in bytes is known beforehand
  uint64_t left = length * (FIsUnicode ? 2 : 1);
  FData->Clear();
  FData->IsNull = false;
  int32_t status = length ? OCI_NEED_DATA : OCI_SUCCESS;
  uint8_t part = OCI_FIRST_PIECE;
  while (status == OCI_NEED_DATA) {
    const auto size = static_cast<uint32_t>(std::clamp<uint64_t>(left, exact ? 2 : 4096, GetMaxPieceSize()));
    TPieceHeader* piece = AllocPiece(size);
    try {
      uint64_t amount = 0;  // to the end
      status = ReadPiece(amount, 1, piece->Data(), size, std::exchange(part, OCI_NEXT_PIECE), Charset());
      piece->Used = static_cast<uint32_t>(amount);
    } catch (...) {
      FreePiece(piece);
      throw;
    }
    left -= std::min<uint64_t>(left, piece->Used);
    if (piece->Used < size / 2) FData->ShrinkPiece(piece);
    if (piece) AppendPiece(piece);
  }
  FNeedRead = false;
}

void TOraLob::ReadPieces(const std::function<void(StringView)>& take) {
  if (!FNeedRead || IsRollbackUsed()) return take(GetAsWideString());
  CheckLocator();
  const Ref<TOCISvcCtx> svcCtx = Ref(&CheckSvcCtx());
  const TOCISvcCtx::TValueRead breakable(*svcCtx);
  constexpr uint32_t kPiece = 256 << 10;  // characters
  const uint32_t length = LengthLob();
  String piece;
  size_t carried = 0;  // half of a surrogate pair
  for (uint32_t offset = 1; offset <= length;) {
    const uint32_t wanted = std::min(kPiece, length - offset + 1);
    piece.resize(carried + wanted);
    uint64_t bytes = wanted;
    ReadPiece(bytes, offset, piece.data() + carried, 2 * wanted, OCI_ONE_PIECE, csUtf16);
    const auto count = static_cast<uint32_t>(bytes / 2);
    if (count == 0) throw Exception(u"The large value has become shorter while it was read");
    offset += count;
    piece.resize(carried + count);
    carried = offset <= length && (piece.back() & 0xFC00) == 0xD800;
    take(StringView(piece).substr(0, piece.size() - carried));
    piece[0] = piece.back();
  }
}

void TOraLob::ReadBytePieces(const std::function<void(std::span<const uint8_t>)>& take) {
  if (!FNeedRead || IsRollbackUsed() || MayBeCompressed) return take(GetAsBytes());
  CheckLocator();
  const Ref<TOCISvcCtx> svcCtx = Ref(&CheckSvcCtx());
  const TOCISvcCtx::TValueRead breakable(*svcCtx);
  const uint32_t length = LengthLob();
  Bytes piece(std::min<uint32_t>(length, 256 << 10));
  for (uint32_t done = 0; done < length;) {
    uint64_t count = std::min<uint64_t>(piece.size(), length - done);
    ReadPiece(count, done + 1, piece.data(), static_cast<uint32_t>(count), OCI_ONE_PIECE, Charset());
    if (count == 0) throw Exception(u"The large value has become shorter while it was read");
    done += static_cast<uint32_t>(count);
    take(std::span(piece).first(count));
  }
}

void TOraLob::CheckValue() {
  if (IsRollbackUsed()) {  // FData is the value from before the changes
    if (!FOldNeedsRead) return;
    const bool needRead = FNeedRead;
    ReadValue();
    FNeedRead = needRead;
    FOldNeedsRead = false;
  } else if (FNeedRead && !ReadsAtPlace()) {
    ReadValue();
  }
}

// Text in a code page of several bytes a character has no byte positions on the server.
bool TOraLob::ReadsAtPlace() const {
  return FNeedRead && !FCached && !MayBeCompressed &&
         (!IsText() || FIsUnicode || Encoding::Default().IsSingleByte());
}

uint32_t TOraLob::ReadAtPlace(uint32_t position, uint32_t count, void* dest) {
  const uint32_t size = GetSize();
  if (position >= size) return 0;
  count = count ? std::min(count, size - position) : size - position;
  const uint32_t unit = FIsUnicode ? 2 : 1;
  if (position % unit || count % unit) {  // parts of characters
    const uint32_t before = position % unit;
    Bytes whole((before + count + unit - 1) / unit * unit);
    ReadAtPlace(position - before, static_cast<uint32_t>(whole.size()), whole.data());
    CopyBuffer(whole.data() + before, dest, count);
    return count;
  }
  constexpr uint32_t kMost = 8 << 20;  // a call's answer is in memory several times until it is taken
  uint32_t done = 0;
  while (done < count) {
    const uint32_t wanted = std::min(kMost, count - done);
    uint64_t amount = wanted / unit;
    ReadPiece(amount, (position + done) / unit + 1, static_cast<uint8_t*>(dest) + done, wanted, OCI_ONE_PIECE,
              Charset());
    done += static_cast<uint32_t>(amount);
    if (amount < wanted) break;
  }
  return done;
}

uint32_t TOraLob::Read(uint32_t position, uint32_t count, void* dest) {
  if (!IsRollbackUsed() && ReadsAtPlace()) return ReadAtPlace(position, count, dest);
  return TCompressedBlob::Read(position, count, dest);
}

uint32_t TOraLob::GetSize() {
  if (FNeedRead && !IsRollbackUsed() && !MayBeCompressed) {
    CheckLocator();
    if (!IsText()) return LengthLob();
    if (FIsUnicode) return 2 * LengthLob();
    if (Encoding::Default().IsSingleByte()) return LengthLob();
  }
  CheckValue();
  return TCompressedBlob::GetSize();
}

void TOraLob::SetCached(bool value) {
  if (value == FCached) return;
  if (!value) ForgetValue();
  FCached = value;
}

void TOraLob::ForgetValue() {
  if (!IsInit() || HasRollback()) return;
  FData->Clear();
  FData->IsNull = false;
  FNeedRead = true;
}

// --- Changes. What is not read yet is read first, unless the change leaves nothing of it.

void TOraLob::KeepValue() {
  FCached = true;
  CheckValue();
}

void TOraLob::SaveToRollback() {
  TCompressedBlob::SaveToRollback();
  FOldNeedsRead = FNeedRead;
}

void TOraLob::Cancel() {
  if (HasRollback()) FNeedRead = std::exchange(FOldNeedsRead, false);
  TCompressedBlob::Cancel();
}

void TOraLob::Commit() {
  FOldNeedsRead = false;
  TCompressedBlob::Commit();
}

void TOraLob::Write(uint32_t position, uint32_t count, const void* source) {
  KeepValue();
  TCompressedBlob::Write(position, count, source);
}

void TOraLob::Clear() {
  if (FNeedRead) {
    BeforeChange();
    FNeedRead = false;
  }
  TCompressedBlob::Clear();
}

void TOraLob::Truncate(uint32_t newSize) {
  if (newSize) {
    KeepValue();
  } else if (FNeedRead) {
    BeforeChange();
    FNeedRead = false;
  }
  TCompressedBlob::Truncate(newSize);
}

void TOraLob::SetSize(uint32_t newSize) {
  if (newSize) KeepValue();
  FNeedRead = false;
  TCompressedBlob::SetSize(newSize);
}

void TOraLob::SetIsUnicode(bool value) {
  if (FNeedRead && !HasRollback())
    FIsUnicode = value;
  else
    TCompressedBlob::SetIsUnicode(value);
}

// --- Writing

void TOraLob::WriteLob() {
  CheckSvcCtx();
  if (!IsInit()) throw Exception(u"Lob locator should be inited");
  KeepValue();
  if (!IsTemporary() || LengthLob() > 0)
    Call([&](const TOCI8API& api, OCIHandle svcCtx, OCIHandle error) {
      return api.OCILobTrim(svcCtx, error, FLocator.Handle(), 0);
    });
  constexpr uint32_t kMinWrite = 61440;
  FData->Defrag(kMinWrite);
  uint32_t offset = 1;
  const auto write = [&](const void* data, uint32_t size) {
    if (!size) return;
    uint64_t bytes = size, chars = 0;
    Call([&](const TOCI8API& api, OCIHandle svcCtx, OCIHandle error) {
      return api.OCILobWrite2(svcCtx, error, FLocator.Handle(), &bytes, &chars, offset, data, size,
                              OCI_ONE_PIECE, nullptr, nullptr, Charset(), Form());
    });
    offset += IsText() ? static_cast<uint32_t>(chars) : size;
  };
  Bytes carried;  // the beginning of a character that the piece behind it ends
  for (TPieceHeader* piece = GetFirstPiece(); piece; piece = piece->Next) {
    const uint8_t* data = piece->Data();
    uint32_t size = piece->Used;
    if (!IsText() || FIsUnicode) {
      write(data, size);
      continue;
    }
    const Encoding& encoding = Encoding::Default();
    while (!carried.empty() && size > 0) {
      carried.push_back(*data++);
      --size;
      if (encoding.IncompleteTail(carried) > 0) continue;
      write(carried.data(), static_cast<uint32_t>(carried.size()));
      carried.clear();
    }
    const auto tail = piece->Next ? static_cast<uint32_t>(encoding.IncompleteTail({data, size})) : 0;
    write(data, size - tail);
    carried.assign(data + size - tail, data + size);
  }
  write(carried.data(), static_cast<uint32_t>(carried.size()));
}

// --- Life

void TOraLob::Disconnect() {
  FreeBlob();
  FSvcCtx = nullptr;
}

Ref<TBlob> TOraLob::CreateClone() {
  auto clone = NewShared<TOraLob>(FSvcCtx, FLobType, FIsUnicode);
  clone->FCached = FCached;
  clone->MayBeCompressed = MayBeCompressed;
  return clone;
}

}  // namespace tervak
