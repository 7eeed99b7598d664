#include "tool/block_text_reader.h"

#include <cstring>

#include "runtime/text.h"

namespace tervak {
namespace {

constexpr size_t kBlock = 4 << 20;

}  // namespace

TBlockTextReader::TBlockTextReader(const String& name, std::optional<TFileEncoding> encoding)
    : FFile(name, TFileMode::Read), FEncoding(encoding ? *encoding : EncodingFromBom(name)) {
  FUnit = FEncoding == TFileEncoding::Unicode || FEncoding == TFileEncoding::UnicodeBigEndian ? 2 : 1;
  Fill();
  AnsiView head(FBuffer.data(), FEnd);
  if (FUnit == 1 && head.starts_with("\xEF\xBB\xBF")) FStart = 3;
  if (FUnit == 2 && (head.starts_with("\xFF\xFE") || head.starts_with("\xFE\xFF"))) FStart = 2;
}

// Moves the unread rest to the front and reads a block behind it. False when nothing was added.
bool TBlockTextReader::Fill() {
  if (FEndOfFile) return false;
  std::memmove(FBuffer.data(), FBuffer.data() + FStart, FEnd - FStart);
  FEnd -= FStart;
  FStart = 0;
  if (FBuffer.size() < FEnd + kBlock) FBuffer.resize(FEnd + kBlock);
  size_t n = FFile.Read(FBuffer.data() + FEnd, kBlock);
  FEnd += n;
  FEndOfFile = n < kBlock;
  return n > 0;
}

bool TBlockTextReader::NextBytes(AnsiView& line) {
  // The unit at p is a line feed or carriage return: its one non-zero byte stands where the encoding puts it.
  const size_t low = FEncoding == TFileEncoding::UnicodeBigEndian ? 1 : 0;
  auto unitIs = [&](size_t p, char c) {
    return FBuffer[p + low] == c && (FUnit == 1 || FBuffer[p + 1 - low] == 0);
  };
  size_t seen = 0;  // bytes behind FStart known to hold no line end
  for (;;) {
    size_t p = FStart + seen;
    if (FUnit == 1) {
      p = std::min(FBuffer.find('\n', p), FEnd);
      const size_t from = FStart + seen;
      if (const void* found = std::memchr(FBuffer.data() + from, '\r', p - from))
        p = static_cast<size_t>(static_cast<const char*>(found) - FBuffer.data());
    } else {
      while (p + FUnit <= FEnd && !unitIs(p, '\n') && !unitIs(p, '\r')) p += FUnit;
    }
    const bool complete = p + 2 * FUnit <= FEnd;  // a carriage return needs to see what follows it
    if (!complete && !FEndOfFile) {
      seen = p - FStart;
      Fill();
      continue;
    }
    if (FStart + FUnit > FEnd) return false;
    line = AnsiView(FBuffer).substr(FStart, p - FStart);
    FStart = p + FUnit <= FEnd ? p + FUnit : FEnd;
    if (complete && unitIs(p, '\r') && unitIs(p + FUnit, '\n')) FStart += FUnit;
    ++LineNo;
    return true;
  }
}

bool TBlockTextReader::Next() {
  AnsiView bytes;
  if (!NextBytes(bytes)) {
    Line.clear();
    return false;
  }
  if (FUnit == 1) {
    Line = FEncoding == TFileEncoding::Utf8 ? FromUtf8(bytes) : AnsiToWide(bytes);
    return true;
  }
  const size_t low = FEncoding == TFileEncoding::UnicodeBigEndian ? 1 : 0;
  Line.resize(bytes.size() / 2);
  for (size_t i = 0; i < Line.size(); ++i)
    Line[i] = static_cast<char16_t>(uint8_t(bytes[2 * i + low]) | uint8_t(bytes[2 * i + 1 - low]) << 8);
  return true;
}

std::vector<String> ReadFirstLines(const String& name, size_t count, std::optional<TFileEncoding> encoding) {
  TBlockTextReader reader(name, encoding);
  std::vector<String> lines;
  while (lines.size() < count && reader.Next()) lines.push_back(TrimRight(reader.Line));
  return lines;
}

}  // namespace tervak
