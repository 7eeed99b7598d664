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

  void Clear() { FData.Truncate(0); }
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
    constexpr size_t kShort = 252, kLong = 32767;
    if (bytes.size() <= kShort) {
      uint8_t* const to = FData.Grow(1 + bytes.size());
      *to = static_cast<uint8_t>(bytes.size());
      CopyBuffer(bytes.data(), to + 1, static_cast<ptrdiff_t>(bytes.size()));
      return;
    }
    Byte(0xFE);
    for (const size_t most = LongPieces ? kLong : kShort; !bytes.empty();) {
      const auto piece = bytes.first(std::min(most, bytes.size()));
      if (LongPieces)
        Int(static_cast<int64_t>(piece.size()));
      else
        Byte(static_cast<uint8_t>(piece.size()));
      Raw(piece);
      bytes = bytes.subspan(piece.size());
    }
    Byte(0);
  }
  void Value(AnsiView text) { Value({reinterpret_cast<const uint8_t*>(text.data()), text.size()}); }
  void Text(std::span<const uint8_t> bytes) {
    Int(static_cast<int64_t>(bytes.size()));
    if (!bytes.empty()) Value(bytes);
  }
  void Text(AnsiView text) { Text({reinterpret_cast<const uint8_t*>(text.data()), text.size()}); }

 private:
  TWireBuffer FData;
};

}  // namespace tervak
