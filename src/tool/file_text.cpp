#include "tervak/tool/file_text.h"

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "tervak/common/encoding.h"
#include "tervak/runtime/file_name.h"
#include "tervak/runtime/numbers.h"
#include "tervak/runtime/streams.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

constexpr size_t kBlock = 4 << 20;
constexpr int64_t kScanned = 256 << 20;  // longer 8-bit files are extrapolated

// From the byte-order mark; without one by where zero bytes stand.
const Encoding& DetectEncoding(const String& name) {
  char head[4];
  AnsiView text(head, TFileStream(name, TFileMode::Read).Read(head, sizeof head));
  if (const Encoding* const marked = Encoding::TakeMark(text)) return *marked;
  if (text.size() == 4 && head[0] == 0 && head[2] == 0) return Encoding::BigEndianUnicode();
  if (text.size() == 4 && head[1] == 0 && head[3] == 0) return Encoding::Unicode();
  return Encoding::UTF8();
}

TCountLineResult CountWide(const String& name, uint8_t first, uint8_t second) {
  TCountLineResult result;
  TFileStream file(name, TFileMode::Read);
  Bytes block(kBlock);
  uint8_t last[2] = {first, second};  // an empty file ends like a terminated line
  while (size_t n = file.Read(block.data(), block.size())) {
    for (size_t i = 0; i + 1 < n; i += 2) result.LineCount += block[i] == first && block[i + 1] == second;
    last[0] = n > 1 ? block[n - 2] : last[1];
    last[1] = block[n - 1];
  }
  if (last[0] != first || last[1] != second) ++result.LineCount;
  return result;
}

TCountLineResult CountBytes(const String& name) {
  TCountLineResult result;
  TFileStream file(name, TFileMode::Read);
  const int64_t size = file.Size();
  result.Estimated = size > kScanned;
  int64_t left = std::min(size, kScanned), seen = 0, count = 0;
  Bytes block(kBlock);
  uint8_t last[2] = {};
  while (left > 0) {
    size_t n = file.Read(block.data(), static_cast<size_t>(std::min<int64_t>(left, kBlock)));
    if (n == 0) break;
    const uint8_t *p = block.data(), *end = p + n;
    while ((p = static_cast<const uint8_t*>(std::memchr(p, '\n', static_cast<size_t>(end - p)))))
      ++p, ++count;
    last[0] = n > 1 ? end[-2] : last[1];
    last[1] = end[-1];
    left -= static_cast<int64_t>(n);
    seen += static_cast<int64_t>(n);
  }
  if (result.Estimated) {
    result.LineCount =
        RoundHalfEven(static_cast<double>(count) * (static_cast<double>(size) / kScanned) / 1000) * 1000;
  } else {
    result.LineCount = count;
    const bool ended = last[1] == '\n' || (last[1] == 0 && (seen == 1 || last[0] == '\n'));
    if (seen > 0 && !ended) ++result.LineCount;
  }
  if (result.LineCount == 0 && seen > 0) result.LineCount = 1;
  return result;
}

std::vector<std::filesystem::directory_entry> Entries(const String& folder) {
  std::vector<std::filesystem::directory_entry> entries;
  std::error_code error;
  for (std::filesystem::directory_iterator it(FileNameToBytes(folder), error), end; !error && it != end;
       it.increment(error))
    entries.push_back(*it);
  if (error) throw EFileError(Format(u"Cannot read folder \"%s\". %s", folder, error.message()));
  std::sort(entries.begin(), entries.end());
  return entries;
}

}  // namespace

bool IsRegularFile(const String& name) {
  std::error_code none;
  return std::filesystem::is_regular_file(FileNameToBytes(name), none);
}

TCountLineResult GetFileLineCount(const String& name) {
  if (!IsRegularFile(name)) return {};
  const Encoding& encoding = DetectEncoding(name);
  if (&encoding == &Encoding::Unicode()) return CountWide(name, '\n', 0);
  if (&encoding == &Encoding::BigEndianUnicode()) return CountWide(name, 0, '\n');
  return CountBytes(name);
}

void ForEachFile(const String& folder, const String& mask, const std::function<bool(const String&)>& each) {
  const String wanted = mask == u"*" || mask == u"*.*" ? String() : AnsiLowerCase(StringView(mask).substr(1));
  for (auto& entry : Entries(folder)) {
    std::error_code error;
    if (!entry.is_regular_file(error)) continue;  // a pipe would never end
    String name = FileNameFromBytes(entry.path().filename().string());
    if (!AnsiLowerCase(name).ends_with(wanted)) continue;
    if (!each(name)) return;
  }
}

void ForEachFolder(const String& folder, const std::function<bool(const String&)>& each) {
  for (auto& entry : Entries(folder)) {
    std::error_code error;
    if (!entry.is_directory(error) || entry.is_symlink(error)) continue;
    if (!each(FileNameFromBytes(entry.path().filename().string()))) return;
  }
}

int GetFileCount(const String& folder, const String& mask, bool recursive) {
  int count = 0;
  ForEachFile(folder, mask, [&](const String&) { return ++count, true; });
  if (recursive)
    ForEachFolder(folder, [&](const String& name) {
      count += GetFileCount(folder + u'/' + name, mask, true);
      return true;
    });
  return count;
}

}  // namespace tervak
