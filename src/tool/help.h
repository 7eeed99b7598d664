// The texts of the banner and of the help pages.
#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

String GetVersionText();  // four numbers
void PrintBanner();
void PrintHelp(const String& line);  // the line that asked, trimmed and in lower case
String GetConnectHelp();             // also what a malformed connect answers; lines end with CR LF

}  // namespace tervak
