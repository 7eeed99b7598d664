// Object images: how a value of an object type travels, in a row and as a bind.
//
// Recorded were XMLTYPE values with a locator; the rest is general knowledge, written down only here.
//
//   image      flags (80 always, 08 a collection, 04 no prefix), version 01, length of the image;
//              without the 04 a prefix: its length and as many bytes (01 01 when written); then the value
//   object     its attributes, one after another
//   collection flags (00), number of elements, the elements
//   scalar     length and bytes, which are those of a column; FF is null
//   object in an object       its attributes; FD is null
//   collection or XMLTYPE in an object, and any of the three in a collection
//              length and a whole image; FF is null, of an object FD
//   XMLTYPE    version 01, flags (4 bytes; 00100000: four more follow), then to the end the text (flag 4) or
//              the locator of a CLOB with it (flag 1), or of binary XML (flag 10, likely)
//   length     a byte up to F5, or FE and 4 bytes, big endian
//   text       UTF-8, or UTF-16 big endian in the national character set
#pragma once

#include <memory>
#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

class TNetObject;
class TTCSession;

// An empty image is null. Texts of XMLTYPE values may have to be read on `connection` later.
void ReadObjectImage(TNetObject& object, std::span<const uint8_t> image,
                     const std::shared_ptr<TTCSession>& connection);
Bytes WriteObjectImage(TNetObject& object);

struct TXmlImage {
  String Text;
  Bytes Locator;  // not empty: the text lies there
};
TXmlImage ReadXmlImage(std::span<const uint8_t> image);

// What stands before an image in a bind: the type's id in its long form.
Bytes TypeIdForValue(std::span<const uint8_t> id);

}  // namespace tervak
