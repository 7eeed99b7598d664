// How the tool cuts command lines, and how it shows times. A blank is a character with a code of 32 or below.
#pragma once

#include "tervak/runtime/strings.h"

namespace tervak {

// --- Command lines: tokens end at blanks; double quotes group and are dropped.
std::vector<String> SplitTokens(StringView text);
// The text that SplitTokens cuts back into the same tokens.
String JoinTokens(const std::vector<String>& tokens);

// Fields between delimiters, blanks around them dropped; a quoted field may hold both.
std::vector<String> SplitDelimitedText(StringView text, char16_t delimiter, char16_t quote);

String SubstrBefore(StringView text, StringView separator);  // "" when it does not occur
String SubstrAfter(StringView text, StringView separator);
String DequoteArgument(StringView text);  // "text" -> text; anything else unchanged
bool ContainsText(StringView text, StringView part);

// A value as one file name that stays in its folder.
String SafeFileName(const String& name);

// --- Times.
String MillisecondsToText(double ms);                     // 0 h  1 m  2 s
String FormatDuration(double ms, bool withMilliseconds);  // hh:mm:ss[.zzz]
double EstimateRemaining(double elapsed, int64_t done, int64_t total);
String ExpandDateMacros(const String& text);  // #yyyy# #mm# #dd# #hh# #mi# #ss#
int Percent(int64_t done, int64_t total);     // 0 when the total is unknown

// The lines of a file may end in any way; what stands in literals and procedures is stored with LF.
String WithLineFeeds(const String& text);
String ReadFileText(const String& name);  // the whole text with LF

}  // namespace tervak
