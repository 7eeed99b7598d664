// Builds the client's messages. message_reader.h describes the fields.
#pragma once

#include <cstring>
#include <span>

#include "runtime/types.h"

namespace tervak {

class TMessageWriter {
 public:
  bool LongPieces = false;  // as agreed with the server

  void Clear() { FData.clear(); }
  std::span<const uint8_t> Data() const { return FData; }
  size_t Size() const { return FData.size(); }

  void Byte(uint8_t value) { FData.push_back(value); }
  void Pointer(bool present) { Byte(present); }
  void Int(int64_t value) {
    uint64_t rest = value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    uint8_t bytes[9];
    int at = 9;
    for (; rest; rest >>= 8) bytes[--at] = static_cast<uint8_t>(rest);
    bytes[at - 1] = static_cast<uint8_t>((9 - at) | (value < 0 ? 0x80 : 0));
    FData.insert(FData.end(), bytes + at - 1, bytes + 9);
  }
  void Big2(uint16_t value) {  // two plain bytes
    Byte(static_cast<uint8_t>(value >> 8));
    Byte(static_cast<uint8_t>(value));
  }
  void Raw(std::span<const uint8_t> bytes) { FData.insert(FData.end(), bytes.begin(), bytes.end()); }
  void Raw(AnsiView text) { Raw({reinterpret_cast<const uint8_t*>(text.data()), text.size()}); }
  void Value(std::span<const uint8_t> bytes) {  // bytes; empty is null
    constexpr size_t kShort = 252, kLong = 32767;
    if (bytes.size() <= kShort) {
      Byte(static_cast<uint8_t>(bytes.size()));
      Raw(bytes);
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
  Bytes FData;
};

}  // namespace tervak
