// Reads a text file line by line without holding more than a block of it. Lines end at CR LF, LF or CR; a
// final line break adds no empty line; a byte-order mark is skipped.
#pragma once

#include <functional>

#include "tervak/common/encoding.h"
#include "tervak/runtime/streams.h"

namespace tervak {

class TBlockTextReader {
 public:
  // Opens the file once, so that it may be a pipe. The byte-order mark tells the encoding.
  explicit TBlockTextReader(const String& name);
  bool IsUtf16() const { return FUnit == 2; }

  // The next line as it stands in the file, in bytes without its line end; valid until BeforeRead. False at
  // the end.
  bool NextBytes(AnsiView& line);
  // For a line that ends inside a quoted text: takes in the lines behind it, line ends and all, through the one
  // in which the text ends. When the file never ends it: False, and the line stays as it is; only of a pipe is
  // all that was read kept. Not for UTF-16.
  bool NextInQuotes(AnsiView& line, AnsiView quote);
  bool Next();  // the next line, decoded into Line

  String Line;
  int64_t LineNo = 0;  // lines handed out
  // The lines handed out so far are about to go, but for the one that is being read.
  std::function<void()> BeforeRead;

 private:
  void Fill();
  bool FindLineEnd(AnsiView& line);
  bool EndsBehind(AnsiString text, AnsiView quote);

  TFileStream FFile;
  bool FSeekable;
  const Encoding* FEncoding;
  size_t FUnit;  // bytes a code unit
  size_t FLow;   // where the low one stands in it
  AnsiString FBuffer;
  size_t FLine = 0;             // where the present line begins
  size_t FStart = 0, FEnd = 0;  // what nobody has taken yet
  bool FEndOfFile = false;
};

}  // namespace tervak
