// Reads a text file line by line without holding more than a block of it. Lines end at CR LF, LF or CR; a
// final line break adds no empty line; a byte-order mark is skipped.
#pragma once

#include <optional>

#include "runtime/streams.h"
#include "tool/file_text.h"

namespace tervak {

class TBlockTextReader {
 public:
  // Without an encoding the byte-order mark decides, and the system's code page where there is none.
  explicit TBlockTextReader(const String& name, std::optional<TFileEncoding> encoding = std::nullopt);

  // The next line as it stands in the file, in bytes without its line end; valid until the next call.
  // False at the end.
  bool NextBytes(AnsiView& line);
  bool Next();  // the same, decoded into Line

  String Line;
  int64_t LineNo = 0;  // lines handed out

 private:
  bool Fill();

  TFileStream FFile;
  TFileEncoding FEncoding;
  size_t FUnit;  // bytes a code unit
  AnsiString FBuffer;
  size_t FStart = 0, FEnd = 0;
  bool FEndOfFile = false;
};

// The first lines, blanks at their ends removed.
std::vector<String> ReadFirstLines(const String& name, size_t count, std::optional<TFileEncoding> encoding);

}  // namespace tervak
