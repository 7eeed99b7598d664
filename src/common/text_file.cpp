#include "tervak/common/text_file.h"

#include <sys/stat.h>

#include <algorithm>

#include "tervak/runtime/text.h"

namespace tervak {

static std::unique_ptr<TStream> Open(const String& name) {
  auto file = std::make_unique<TFileStream>(name, TFileMode::Read);
  struct stat info;
  if (::fstat(file->Handle(), &info) == 0 && S_ISREG(info.st_mode)) return file;
  auto all = std::make_unique<TMemoryStream>();  // a pipe can be read only once
  all->LoadFromFile(name);
  return all;
}

TTextFile::TTextFile(const String& name) : FStream(Open(name)) {
  char head[3] = {};
  const size_t read = FStream->Read(head, sizeof head);
  AnsiView text(head, read);
  if (const Encoding* const marked = Encoding::TakeMark(text)) FEncoding = marked;
  FStart = static_cast<int64_t>(read - text.size());
  FStream->SetPosition(FStart);
  if (FStart == 2)
    FSize = FStream->Size() - FStart;
  else
    Measure(name);
  FStream->SetPosition(FStart);
}

// Reads all of it once, so that nobody works with a part of a text whose rest is none.
void TTextFile::Measure(const String& name) {
  AnsiString block;
  size_t tail = 0;  // of the last block: a character that is not complete
  int64_t passed = 0, line = 1;
  for (bool last = false; !last;) {
    constexpr size_t kBlock = 1 << 20;
    block.resize(tail + kBlock);
    const size_t read = FStream->Read(block.data() + tail, kBlock);
    block.resize(tail + read);
    last = read < kBlock;
    const std::span<const uint8_t> bytes(reinterpret_cast<const uint8_t*>(block.data()), block.size());
    tail = last ? 0 : FEncoding->IncompleteTail(bytes);
    const AnsiView text = AnsiView(block).substr(0, block.size() - tail);
    const size_t valid = ValidAnsiLength(text);
    line += std::count(text.begin(), text.begin() + static_cast<ptrdiff_t>(valid), '\n');
    if (valid < text.size())
      throw Exception(
          Format(u"File \"%s\" is not valid text in the system's code page: line %d.", name, line));
    for (size_t i = text.size(); i > 0; --i) {
      if (static_cast<uint8_t>(text[i - 1]) <= 32) continue;
      FSize = passed + static_cast<int64_t>(i);
      break;
    }
    passed += static_cast<int64_t>(text.size());
    block.erase(0, text.size());
  }
}

String TTextFile::Text() const {
  Bytes bytes(static_cast<size_t>(FSize));
  FStream->SetPosition(FStart);
  FStream->ReadExact(bytes.data(), bytes.size());
  FStream->SetPosition(FStart);
  return FEncoding->GetString(bytes);
}

int TTextFile::PercentRead() const {
  return static_cast<int>((FStream->Position() - FStart) * 100 / std::max<int64_t>(FSize, 1));
}

}  // namespace tervak
