// How the tool cuts command lines and data lines, and how it puts names and values into SQL.
// Positions are 1-based. A blank is a character with a code of 32 or below.
#pragma once

#include "runtime/strings.h"

namespace tervak {

// --- Command lines: tokens end at blanks; double quotes group and are dropped.
struct TToken {
  String Text;
  size_t Next;  // where collecting stopped
};
TToken NextToken(StringView text, size_t from = 0);  // 0-based; an empty token = no more
std::vector<String> SplitTokens(StringView text);
// The text that SplitTokens cuts back into the same tokens.
String JoinTokens(const std::vector<String>& tokens);

// Fields between delimiters, blanks around them dropped; a quoted field may hold both.
std::vector<String> SplitDelimitedText(StringView text, char16_t delimiter, char16_t quote);

// Cuts the lines of a data file, which are bytes in the system's code page, into fields. A field keeps its
// inner and trailing blanks and loses its leading ones. The delimiter and the quote are whole characters of
// one or more bytes.
class TLineSplitter {
 public:
  TLineSplitter(AnsiView delimiter, AnsiView quote) : FDelimiter(delimiter), FQuote(quote) {}
  // The fields live until the next call, and no longer than the line.
  const std::vector<AnsiView>& Split(AnsiView line);
  const std::vector<AnsiView>& Fields() const { return FFields; }
  bool IsOpen() const { return FOpen; }  // the line ended inside the quotes of its last field
  const AnsiString& Quote() const { return FQuote; }

 private:
  AnsiString FDelimiter, FQuote;
  std::vector<AnsiView> FFields;
  AnsiString FUnquoted;  // the text of the quoted ones
  bool FOpen = false;
};

bool IsValidAnsi(AnsiView text);  // the bytes are characters of the system's code page

String SubstrBefore(StringView text, StringView separator);  // "" when it does not occur
String SubstrAfter(StringView text, StringView separator);
String DequoteArgument(StringView text);  // "text" -> text; anything else unchanged
bool StartsWith(StringView text, StringView prefix);
bool EndsWith(StringView text, StringView suffix);
bool ContainsText(StringView text, StringView part);

// --- Names and values in SQL.
String SqlIdentifier(const String& name);      // quoted when it is neither plain nor quoted already
String SqlName(const String& dictionaryName);  // that names exactly this, whatever its case and words
String SqlLiteral(const String& text);         // in single quotes, inner ones doubled
String SafeFileName(const String& name);       // a value as one file name that stays in its folder

// --- Logon texts: user/password@server, cut at the first "/" and the last "@".
struct TLogon {
  String User, Password, Server;
};
TLogon SplitLogon(const String& text);
String MaskLogon(const String& text);     // s****/******@server
String MaskConnects(const String& text);  // the logons behind CONNECT in statements or comments
bool HoldsLogon(const String& text);      // a CONNECT, or user/password@ anywhere

// --- Times.
String MillisecondsToText(double ms);                     // 0 h  1 m  2 s
String FormatDuration(double ms, bool withMilliseconds);  // hh:mm:ss[.zzz]
double EstimateRemaining(double elapsed, int64_t done, int64_t total);
String ExpandDateMacros(const String& text);  // #yyyy# #mm# #dd# #hh# #mi# #ss#
int Percent(int64_t done, int64_t total);     // 0 when the total is unknown

String ReadFileText(const String& name);  // the whole text, every line ended by LF

}  // namespace tervak
