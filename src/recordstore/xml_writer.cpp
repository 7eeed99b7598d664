#include "tervak/recordstore/xml_writer.h"

namespace tervak {

String XmlEscapeAttribute(StringView text) {
  String escaped;
  escaped.reserve(text.size());
  for (char16_t c : text) {
    if (c == u'&' || c == u'\'' || c == u'"' || c == u'<' || c == u'>')
      escaped += Format(u"&#x%s;", LowerCase(IntToHex(c, 2)));
    else
      escaped += c;
  }
  return escaped;
}

void XmlTextWriter::WriteAttributeString(StringView name, StringView value) {
  if (FInsertAt == String::npos)
    throw XmlException(
        u"Token WriteAttributeString in state Content would result in an invalid XML document");
  String attribute = u" ";
  attribute.append(name)
      .append(1, u'=')
      .append(1, FQuote)
      .append(XmlEscapeAttribute(value))
      .append(1, FQuote);
  FOutput.insert(FInsertAt, attribute);
  FInsertAt += attribute.size();
}

}  // namespace tervak
