#pragma once

#include "tervak/common/parser.h"

namespace tervak {

// A file of text, to be read whole or piece by piece. A byte-order mark tells its encoding; without one it is in
// the system's code page. Blanks and control characters at its end are left out.
class TTextFile {
 public:
  explicit TTextFile(const String& name);  // raises also for bytes that are no text

  // Lives no longer than the file.
  TParserInput Input() const { return TParserInput(*FStream, FSize, *FEncoding); }
  String Text() const;
  int PercentRead() const;

 private:
  void Measure(const String& name);

  std::unique_ptr<TStream> FStream;
  const Encoding* FEncoding = &Encoding::Default();
  int64_t FStart = 0, FSize = 0;  // of the text
};

}  // namespace tervak
