#include "tervak/tool/block_text_reader.h"

#include <algorithm>
#include <cstring>

#include "tervak/runtime/text.h"
#include "tervak/tool/file_text.h"

namespace tervak {
namespace {

constexpr size_t kBlock = 4 << 20;

// Where the quote stands that ends a quoted text, from `from` on; doubled ones are part of the text. Without
// one, npos, and the search goes on at `from` when there is more text.
size_t FindEndOfQuotes(AnsiView text, size_t& from, AnsiView quote, bool last) {
  for (;;) {
    const size_t at = text.find(quote, from);
    if (at == AnsiView::npos) {
      from = std::max(from, text.size() - std::min(text.size(), quote.size() - 1));
      return at;
    }
    const AnsiView behind = text.substr(at + quote.size(), quote.size());
    if (behind.size() < quote.size() && !last) {
      from = at;
      return AnsiView::npos;
    }
    if (behind != quote) return at;
    from = at + 2 * quote.size();
  }
}

}  // namespace

TBlockTextReader::TBlockTextReader(const String& name)
    : FFile(name, TFileMode::Read), FSeekable(IsRegularFile(name)) {
  Fill();
  AnsiView text = AnsiView(FBuffer).substr(0, FEnd);
  const Encoding* const marked = Encoding::TakeMark(text);
  FEncoding = marked ? marked : &Encoding::Default();
  FStart = FEnd - text.size();
  FLow = FEncoding == &Encoding::BigEndianUnicode();
  FUnit = FLow == 1 || FEncoding == &Encoding::Unicode() ? 2 : 1;
}

// Moves the present line and the unread rest to the front and reads a block behind them.
void TBlockTextReader::Fill() {
  if (BeforeRead) BeforeRead();
  std::memmove(FBuffer.data(), FBuffer.data() + FLine, FEnd - FLine);
  FEnd -= FLine;
  FStart -= FLine;
  FLine = 0;
  if (FBuffer.size() < FEnd + kBlock) FBuffer.resize(FEnd + kBlock);
  const size_t n = FFile.Read(FBuffer.data() + FEnd, kBlock);
  FEnd += n;
  FEndOfFile = n < kBlock;
}

bool TBlockTextReader::NextBytes(AnsiView& line) {
  FLine = FStart;
  return FindLineEnd(line);
}

// Of the line from FLine on, which ends behind FStart.
bool TBlockTextReader::FindLineEnd(AnsiView& line) {
  // The unit at p is a line feed or carriage return: its one non-zero byte stands where the encoding puts it.
  auto unitIs = [&](size_t p, char c) {
    return FBuffer[p + FLow] == c && (FUnit == 1 || FBuffer[p + 1 - FLow] == 0);
  };
  size_t seen = 0;  // bytes behind FStart known to hold no line end
  for (;;) {
    size_t p = FStart + seen;
    if (FUnit == 1) {
      const size_t from = p;
      p = std::min(FBuffer.find('\n', p), FEnd);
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
    line = AnsiView(FBuffer).substr(FLine, p - FLine);
    FStart = p + FUnit <= FEnd ? p + FUnit : FEnd;
    if (complete && unitIs(p, '\r') && unitIs(p + FUnit, '\n')) FStart += FUnit;
    ++LineNo;
    return true;
  }
}

bool TBlockTextReader::NextInQuotes(AnsiView& line, AnsiView quote) {
  const size_t length = line.size();
  size_t from = FStart - FLine;
  bool ends = !FSeekable;  // somewhere in the file; a pipe tells only when it is read
  for (;;) {
    const AnsiView text = AnsiView(FBuffer).substr(FLine, FEnd - FLine);
    const size_t end = FindEndOfQuotes(text, from, quote, FEndOfFile);
    if (end != AnsiView::npos) {
      const size_t taken = FStart;
      FStart = FLine + end;
      LineNo += std::count(FBuffer.data() + taken, FBuffer.data() + FStart, '\n');
      return FindLineEnd(line);
    }
    if (!FEndOfFile && !ends) ends = EndsBehind(AnsiString(text.substr(from)), quote);
    if (!ends || FEndOfFile) {
      line = text.substr(0, length);
      return false;
    }
    Fill();
  }
}

// The file from its present place on ends the quoted text that has come to `text`.
bool TBlockTextReader::EndsBehind(AnsiString text, AnsiView quote) {
  const int64_t position = FFile.Position();
  bool ends = false;
  for (bool last = false; !ends && !last;) {
    const size_t kept = text.size();
    text.resize(kept + kBlock);
    const size_t n = FFile.Read(text.data() + kept, kBlock);
    text.resize(kept + n);
    last = n < kBlock;
    size_t from = 0;
    ends = FindEndOfQuotes(text, from, quote, last) != AnsiView::npos;
    text.erase(0, from);
  }
  FFile.SetPosition(position);
  return ends;
}

bool TBlockTextReader::Next() {
  AnsiView bytes;
  Line.clear();
  if (!NextBytes(bytes)) return false;
  FEncoding->Decode({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, Line);
  return true;
}

}  // namespace tervak
