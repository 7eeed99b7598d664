#include "tervak/recordstore/compressed_blob.h"

#include "tervak/common/compress.h"
#include "tervak/common/memory.h"

namespace tervak {

namespace {

constexpr uint8_t kSignature[16] = {0x39, 0x8C, 0x9D, 0xF1, 0x58, 0x55, 0x49, 0x38,
                                    0xA6, 0x52, 0x87, 0xCE, 0xE0, 0xC6, 0xDA, 0x7E};
constexpr uint32_t kHeader = 20;
constexpr uint32_t kWorthwhile = 50;   // plain values up to this size are never compressed
constexpr uint64_t kMostRatio = 1032;  // what a zlib stream can expand to, a byte

}  // namespace

bool TCompressedBlobData::IsCompressed() const {
  return FFirstPiece && FFirstPiece->Used > kHeader &&
         std::memcmp(FFirstPiece->Data(), kSignature, sizeof kSignature) == 0;
}

uint32_t TCompressedBlobData::GetUncompressedSize() const {
  Assert(IsCompressed(), "The blob is not compressed");
  const int32_t size = Marshal::ReadInt32(FFirstPiece->Data(), 16);
  const uint64_t stream = StoredSize() - kHeader;
  if (size <= 0 || static_cast<uint64_t>(size) > stream * kMostRatio)
    throw Exception(u"Invalid uncompressed blob size");
  return static_cast<uint32_t>(size);
}

bool TCompressedBlobData::CompressFrom(const void* source, uint32_t size) {
  if (size > INT32_MAX) return false;
  TPieceHeader* piece = AllocPiece(size + size / 5 + 32);
  try {
    const size_t stream = ZCompressBuffer(piece->Data() + kHeader, piece->Size - kHeader, source, size);
    piece->Used = kHeader + static_cast<uint32_t>(stream);
  } catch (const EZLibError&) {
    piece->Used = size;
  }
  if (piece->Used >= size) {
    FreePiece(piece);
    return false;
  }
  std::memcpy(piece->Data(), kSignature, sizeof kSignature);
  Marshal::WriteInt32(piece->Data(), 16, static_cast<int32_t>(size));
  ShrinkPiece(piece);
  FreePieces();
  AppendPiece(piece);
  IsNull = false;
  return true;
}

uint32_t TCompressedBlobData::UncompressTo(void* dest, uint32_t capacity) {
  Assert(FFirstPiece != nullptr, "FFirstPiece = nil");
  Defrag();
  if (FFirstPiece->Used <= kHeader) throw Exception(u"Invalid compressed blob size");
  if (!IsCompressed()) throw Exception(u"Invalid compressed blob header");
  try {
    return static_cast<uint32_t>(
        ZUncompressBuffer(dest, capacity, FFirstPiece->Data() + kHeader, FFirstPiece->Used - kHeader));
  } catch (const EZLibError&) {
    throw Exception(u"Invalid compressed blob data");
  }
}

bool TCompressedBlobData::SetCompressed(bool value) {
  if (!FFirstPiece || IsCompressed() == value) return false;
  if (value) {
    if (GetSize() > kWorthwhile) {
      Defrag();
      CompressFrom(FFirstPiece->Data(), FFirstPiece->Used);
    }
    return true;
  }
  const uint32_t size = GetUncompressedSize();
  TPieceHeader* piece = AllocPiece(size);
  try {
    piece->Used = UncompressTo(piece->Data(), size);
    if (piece->Used != size) throw Exception(u"Invalid uncompressed blob size");
  } catch (...) {
    FreePiece(piece);
    throw;
  }
  FreePieces();
  AppendPiece(piece);
  return true;
}

uint32_t TCompressedBlobData::GetSize() const {
  return IsCompressed() ? GetUncompressedSize() : StoredSize();
}

void TCompressedBlobData::SetSize(uint32_t newSize) {
  if (IsCompressed()) {
    const uint32_t size = GetSize();
    Assert(newSize == 0 || newSize == size, "The size of a compressed blob cannot change");
    if (newSize == size) return;
  }
  TCRBlobData::SetSize(newSize);
}

void TCompressedBlobData::Truncate(uint32_t newSize) {
  if (newSize) SetCompressed(false);
  TCRBlobData::Truncate(newSize);
}

uint32_t TCompressedBlobData::Read(uint32_t position, uint32_t count, void* dest) {
  if (IsCompressed()) {
    const uint32_t size = GetUncompressedSize();
    if (position == 0 && (count == 0 || count == size)) {
      if (UncompressTo(dest, size) != size) throw Exception(u"Invalid uncompressed blob size");
      return size;
    }
    SetCompressed(false);
  }
  return TCRBlobData::Read(position, count, dest);
}

void TCompressedBlobData::Write(uint32_t position, uint32_t count, const void* source) {
  if (IsCompressed()) {
    if (position == 0 && count == GetSize()) {
      if (count > kWorthwhile && CompressFrom(source, count)) return;
      Clear();
    } else {
      SetCompressed(false);
    }
  }
  TCRBlobData::Write(position, count, source);
}

bool TCompressedBlob::SetCompressed(bool value) {
  CheckValue();
  auto* data = dynamic_cast<TCompressedBlobData*>(FData.Get());  // another blob may have lent a plain one
  return data && data->SetCompressed(value);
}

Ref<TCRBlobData> TCompressedBlob::CreateBlobData() { return NewShared<TCompressedBlobData>(); }

}  // namespace tervak
