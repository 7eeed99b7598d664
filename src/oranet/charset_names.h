#pragma once

#include "tervak/common/encoding.h"

namespace tervak {

uint16_t CharsetIdByName(const String& name);  // raises "Unknown charset"

uint16_t SystemCharsetId();  // of the system's 8-bit code page

// How text in that character set of a bind, define or LOB transfer is written. csSession: the system's code
// page. Raises when the client has no such encoding.
const Encoding& CharsetEncoding(uint16_t charsetId);

}  // namespace tervak
