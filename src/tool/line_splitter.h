// The lines of a data file as bytes in the system's code page.
#pragma once

#include <vector>

#include "tervak/runtime/types.h"

namespace tervak {

// Cuts a line into fields. A field keeps its inner and trailing blanks and loses its leading ones. The delimiter
// and the quote are texts of one or more characters.
class TLineSplitter {
 public:
  TLineSplitter(AnsiView delimiter, AnsiView quote) : FDelimiter(delimiter), FQuote(quote) {}
  // The fields live until the next call, and no longer than the line.
  const std::vector<AnsiView>& Split(AnsiView line);
  const std::vector<AnsiView>& Fields() const { return FFields; }
  // Those that hold nothing but blanks, which they have lost. A value of a CHAR column may be just that.
  const std::vector<size_t>& BlankFields() const { return FBlankFields; }
  void KeepBlank(size_t field) { FFields[field] = " "; }
  bool IsOpen() const { return FOpen; }  // the line ended inside the quotes of its last field
  bool IsTorn() const { return FTorn; }  // no delimiter stands between closing quotes and further text
  const AnsiString& Quote() const { return FQuote; }

 private:
  AnsiString FDelimiter, FQuote;
  std::vector<AnsiView> FFields;
  std::vector<size_t> FBlankFields;
  AnsiString FUnquoted;  // the text of the quoted ones
  bool FOpen = false, FTorn = false;
};

}  // namespace tervak
