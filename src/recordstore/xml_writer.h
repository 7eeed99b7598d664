#pragma once

#include "tervak/runtime/text.h"

namespace tervak {

TERVAK_EXCEPTION(XmlException, Exception);

String XmlEscapeAttribute(StringView text);

// Writes the attributes of a start tag that stands open at the end of a text.
class XmlTextWriter {
 public:
  explicit XmlTextWriter(String& output, char16_t quote = u'"')
      : FOutput(output), FInsertAt(output.size()), FQuote(quote) {}
  // The tag whose last attribute, or name, ends at `position`; npos = none is open.
  void SetOpenTag(size_t position) { FInsertAt = position; }
  void WriteAttributeString(StringView name, StringView value);  // raises when no tag is open

 private:
  String& FOutput;
  size_t FInsertAt;
  char16_t FQuote;
};

}  // namespace tervak
