// Blobs that can keep their value compressed, in memory and in the database.
//
// A compressed value is a single piece:
//    0  16  signature 39 8C 9D F1 58 55 49 38 A6 52 87 CE E0 C6 DA 7E
//   16   4  size of the plain value, little-endian
//   20   n  zlib stream of the plain value
#pragma once

#include "tervak/recordstore/blob.h"

namespace tervak {

enum TCompressBlobMode : uint8_t { cbNone, cbClient, cbServer, cbClientServer };

class TCompressedBlobData : public TCRBlobData {
 public:
  bool IsCompressed() const;
  bool SetCompressed(bool value);  // true when the form had to change; what does not shrink stays plain
  uint32_t GetUncompressedSize() const;
  // Compresses the bytes and makes them the value, when that is smaller.
  bool CompressFrom(const void* source, uint32_t size);
  uint32_t UncompressTo(void* dest, uint32_t capacity);  // the bytes produced

  uint32_t GetSize() const override;  // of the plain value
  void SetSize(uint32_t newSize) override;
  void Truncate(uint32_t newSize) override;
  uint32_t Read(uint32_t position, uint32_t count, void* dest) override;
  void Write(uint32_t position, uint32_t count, const void* source) override;

 protected:
  void MakePlain() override { SetCompressed(false); }
};

class TCompressedBlob : public TBlob {
 public:
  using TBlob::TBlob;
  bool SetCompressed(bool value);

 protected:
  Ref<TCRBlobData> CreateBlobData() override;
};

}  // namespace tervak
