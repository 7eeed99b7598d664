// Names of files are bytes to the system, mostly but not always UTF-8. In a String, each byte that belongs to no
// character is U+DC00 plus the byte, so that the name finds its file again.
#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

String FileNameFromBytes(AnsiView bytes);
AnsiString FileNameToBytes(StringView name);

}  // namespace tervak
