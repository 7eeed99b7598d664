// Builds the client's messages. message_reader.h describes the fields.
#pragma once

#include <span>

#include "tervak/common/memory.h"
#include "tervak/oranet/protocol_settings.h"
#include "tervak/oranet/wire_buffer.h"

namespace tervak {

class TMessageWriter {
 public:
  int Level = kClientLevel;  // both as agreed with the server
  bool LongPieces = false;

  void Clear() {
    constexpr size_t kKept = 1 << 20;  // else the session would hold the largest message for good
    if (FData.Size() > kKept)
      FData = {};
    else
      FData.Truncate(0);
  }
  std::span<const uint8_t> Data() const { return {FData.Data(), FData.Size()}; }
  size_t Size() const { return FData.Size(); }

  void Byte(uint8_t value) { *FData.Grow(1) = value; }
  void Pointer(bool present) { Byte(present); }
  void Int(int64_t value) {
    uint64_t rest = value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    uint8_t bytes[9];
    int at = 9;
    for (; rest; rest >>= 8) bytes[--at] = static_cast<uint8_t>(rest);
    bytes[at - 1] = static_cast<uint8_t>((9 - at) | (value < 0 ? 0x80 : 0));
    Raw({bytes + at - 1, bytes + 9});
  }
  void Big2(uint16_t value) {  // two plain bytes
    Byte(static_cast<uint8_t>(value >> 8));
    Byte(static_cast<uint8_t>(value));
  }
  void Raw(std::span<const uint8_t> bytes) {
    CopyBuffer(bytes.data(), FData.Grow(bytes.size()), static_cast<ptrdiff_t>(bytes.size()));
  }
  void Raw(AnsiView text) { Raw({reinterpret_cast<const uint8_t*>(text.data()), text.size()}); }
  void Value(std::span<const uint8_t> bytes) {  // bytes; empty is null
    if (bytes.size() <= kShort) {
      uint8_t* const to = FData.Grow(1 + bytes.size());
      *to = static_cast<uint8_t>(bytes.size());
      CopyBuffer(bytes.data(), to + 1, static_cast<ptrdiff_t>(bytes.size()));
      return;
    }
    TLongValue value(*this, bytes.size());
    value.Add(bytes);
    value.End();
  }
  // A value that comes in parts of any size.
  class TLongValue {
   public:
    TLongValue(TMessageWriter& writer, size_t size) : FWriter(writer), FLeft(size), FIsShort(size <= kShort) {
      writer.Byte(FIsShort ? static_cast<uint8_t>(size) : 0xFE);
      if (FIsShort) FPiece = size;
    }
    void Add(std::span<const uint8_t> bytes) {
      Assert(bytes.size() <= FLeft, "The value has become longer");
      while (!bytes.empty()) {
        if (FPiece == 0) BeginPiece();
        const auto part = bytes.first(std::min(FPiece, bytes.size()));
        FWriter.Raw(part);
        FPiece -= part.size();
        FLeft -= part.size();
        bytes = bytes.subspan(part.size());
      }
    }
    void End() {
      Assert(FLeft == 0, "The value has become shorter");
      if (!FIsShort) FWriter.Byte(0);
    }

   private:
    void BeginPiece() {
      FPiece = std::min(FWriter.LongPieces ? kLong : kShort, FLeft);
      if (FWriter.LongPieces)
        FWriter.Int(static_cast<int64_t>(FPiece));
      else
        FWriter.Byte(static_cast<uint8_t>(FPiece));
    }

    TMessageWriter& FWriter;
    size_t FLeft, FPiece = 0;  // bytes still to come, of all and of the present piece
    bool FIsShort;
  };
  void Value(AnsiView text) { Value({reinterpret_cast<const uint8_t*>(text.data()), text.size()}); }
  void Text(std::span<const uint8_t> bytes) {
    Int(static_cast<int64_t>(bytes.size()));
    if (!bytes.empty()) Value(bytes);
  }
  void Text(AnsiView text) { Text({reinterpret_cast<const uint8_t*>(text.data()), text.size()}); }

 private:
  static constexpr size_t kShort = 252, kLong = 32767;
  TWireBuffer FData;
};

}  // namespace tervak
