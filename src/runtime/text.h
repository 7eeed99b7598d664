// Text: conversion, case, search, formatting and number texts.
#pragma once

#include <optional>
#include <span>

#include "tervak/runtime/exceptions.h"

namespace tervak {

// --- UTF-8 and UTF-16. Malformed input becomes U+FFFD; nothing raises.
String FromUtf8(AnsiView text);
AnsiString ToUtf8(StringView text);
void AppendUtf8(AnsiString& into, StringView text);     // both have a fast path for ASCII and allocate
void AppendFromUtf8(String& into, AnsiView text);       // nothing while `into` has the capacity
void AppendCleanUtf8(AnsiString& into, AnsiView text);  // UTF-8 from outside
size_t Utf16Length(AnsiView text);                      // of well-formed UTF-8
size_t AsciiLength(AnsiView text);                      // bytes before the first that is not ASCII

// --- The system's 8-bit code page: UTF-8 (65001) unless a test sets another one.
int SystemCodePage();
void SetSystemCodePage(int codePage);
String AnsiToWide(AnsiView text);
AnsiString WideToAnsi(StringView text);
size_t ValidAnsiLength(AnsiView text);  // bytes in front of the first that is no character
inline bool IsValidAnsi(AnsiView text) { return ValidAnsiLength(text) == text.size(); }
size_t AnsiLength(StringView text);  // bytes that WideToAnsi(text) has
size_t AnsiCut(AnsiView text,
               size_t maxBytes);  // the largest length <= maxBytes that ends between characters

// --- Case. Upper/lower fold ASCII only; the Ansi forms use simple Unicode case mapping.
String UpperCase(StringView text);
String LowerCase(StringView text);
String AnsiUpperCase(StringView text);
String AnsiLowerCase(StringView text);
bool SameText(StringView a, StringView b);  // ASCII, ignoring case
int CompareText(StringView a, StringView b);
bool AnsiSameText(StringView a, StringView b);           // simple Unicode folding
bool StartsWithText(StringView text, StringView start);  // likewise
int AnsiCompareText(StringView a, StringView b);
size_t HashText(StringView text);  // equal for texts that AnsiSameText calls equal
int LocaleCompare(StringView a, StringView b, bool ignoreCase);  // collation: -1, 0, 1

// --- Pieces. Positions are 1-based, 0 = not found; Copy clamps and never throws. Blank = code <= 32.
String Trim(StringView text);
String TrimLeft(StringView text);
String TrimRight(StringView text);
size_t Pos(StringView part, StringView text, size_t from = 1);
String Copy(StringView text, size_t position, size_t count = String::npos);
String StringReplace(StringView text, StringView from, StringView to, bool all = true,
                     bool ignoreCase = false);
String QuotedStr(StringView text, char16_t quote = u'\'');    // inner quotes doubled
String DequotedStr(StringView text, char16_t quote = u'\'');  // unchanged unless it begins with the quote

// --- Format: %s, %d, %u, %x, %f, %g, %n with [index:][-][width][.precision]; %.4d pads with zeros.
// Too few arguments or a wrong kind raise EConvertError; surplus ones are ignored.
class FormatArg {
 public:
  enum Kind { kInt, kUInt, kFloat, kText };
  FormatArg(int v) : FKind(kInt), FInt(v) {}
  FormatArg(long v) : FKind(kInt), FInt(v) {}
  FormatArg(long long v) : FKind(kInt), FInt(v) {}
  FormatArg(unsigned v) : FKind(kUInt), FInt(v) {}
  FormatArg(unsigned long v) : FKind(kUInt), FInt(static_cast<int64_t>(v)) {}
  FormatArg(unsigned long long v) : FKind(kUInt), FInt(static_cast<int64_t>(v)) {}
  FormatArg(double v) : FKind(kFloat), FFloat(v) {}
  FormatArg(StringView v) : FKind(kText), FText(v) {}
  FormatArg(const String& v) : FKind(kText), FText(v) {}
  FormatArg(const char16_t* v) : FKind(kText), FText(v) {}
  FormatArg(const char* v) : FKind(kText), FOwned(FromUtf8(v)), FText(FOwned) {}
  FormatArg(const AnsiString& v) : FKind(kText), FOwned(FromUtf8(v)), FText(FOwned) {}
  FormatArg(const FormatArg&) = delete;

  Kind GetKind() const { return FKind; }
  int64_t Int() const { return FInt; }
  double Float() const { return FFloat; }
  StringView Text() const { return FText; }

 private:
  Kind FKind;
  int64_t FInt = 0;
  double FFloat = 0;
  String FOwned;
  StringView FText;
};
String FormatArgs(StringView format, std::span<const FormatArg> args);
template <class... A>
String Format(StringView format, const A&... args) {
  if constexpr (sizeof...(A) == 0) {
    return FormatArgs(format, {});
  } else {
    const FormatArg list[] = {FormatArg(args)...};
    return FormatArgs(format, list);
  }
}

// --- Integers. Text: blanks in front, a sign, decimal digits, or hexadecimal after "$", "x" or "0x".
String IntToStr(int64_t value);
String UIntToStr(uint64_t value);
String IntToHex(uint64_t value, int digits);  // upper case, at least `digits`
std::optional<int32_t> TryStrToInt(StringView text);
std::optional<int64_t> TryStrToInt64(StringView text);
int32_t StrToInt(StringView text);  // raises "'%s' is not a valid integer value"
int64_t StrToInt64(StringView text);
int32_t StrToIntDef(StringView text, int32_t fallback);

// --- Booleans: "True"/"False" in any case, or a number (0 is False).
String BoolToStr(bool value);
std::optional<bool> TryStrToBool(StringView text);
bool StrToBool(StringView text);  // raises "'%s' is not a valid boolean value"

}  // namespace tervak
