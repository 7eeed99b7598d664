// Reads a text file line by line without holding more than a block of it. Lines end at CR LF, LF or CR; a
// final line break adds no empty line; a byte-order mark is skipped.
#pragma once

#include <functional>
#include <optional>

#include "runtime/streams.h"
#include "tool/file_text.h"

namespace tervak {

class TBlockTextReader {
 public:
  // Without an encoding the byte-order mark decides, and the system's code page where there is none.
  explicit TBlockTextReader(const String& name, std::optional<TFileEncoding> encoding = std::nullopt);

  // The next line as it stands in the file, in bytes without its line end; valid until BeforeRead. False at
  // the end.
  bool NextBytes(AnsiView& line);
  // For a line that ends inside a quoted text: takes in the lines behind it, line ends and all, through the one
  // in which the text ends. When the file never ends it, that is found without keeping what was read: False,
  // and the line stays as it is. Not for UTF-16.
  bool NextInQuotes(AnsiView& line, AnsiView quote);
  bool Next();  // the same, decoded into Line

  String Line;
  int64_t LineNo = 0;  // lines handed out
  // The lines handed out so far are about to go, but for the one that is being read.
  std::function<void()> BeforeRead;

 private:
  void Fill();
  bool FindLineEnd(AnsiView& line);
  bool EndsBehind(AnsiString text, AnsiView quote);

  TFileStream FFile;
  TFileEncoding FEncoding;
  size_t FUnit;  // bytes a code unit
  AnsiString FBuffer;
  size_t FLine = 0;             // where the present line begins
  size_t FStart = 0, FEnd = 0;  // what nobody has taken yet
  bool FEndOfFile = false;
};

// The first lines, blanks at their ends removed.
std::vector<String> ReadFirstLines(const String& name, size_t count, std::optional<TFileEncoding> encoding);

}  // namespace tervak
