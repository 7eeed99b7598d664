#include "tervak/oranet/oci_text.h"

#include <algorithm>
#include <cstring>

#include "tervak/runtime/format_settings.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

struct TCodePage {
  uint16_t CodePage, Charset;
};
constexpr TCodePage kCodePages[] = {
    {37, 5},      {437, 4},     {500, 6},     {850, 10},    {852, 150},   {855, 155},   {857, 156},
    {858, 28},    {860, 160},   {861, 161},   {862, 154},   {863, 390},   {865, 190},   {866, 152},
    {869, 385},   {870, 184},   {874, 41},    {921, 176},   {923, 172},   {932, 832},   {936, 852},
    {949, 846},   {950, 867},   {1026, 93},   {1140, 7},    {1141, 189},  {1142, 198},  {1143, 199},
    {1144, 200},  {1145, 98},   {1146, 9},    {1147, 208},  {1148, 27},   {1200, 1000}, {1201, 2000},
    {1250, 170},  {1251, 171},  {1252, 178},  {1253, 174},  {1254, 177},  {1255, 175},  {1256, 560},
    {1257, 179},  {1258, 45},   {10000, 351}, {20106, 11},  {20107, 15},  {20108, 204}, {20127, 1},
    {20273, 180}, {20277, 182}, {20278, 183}, {20280, 181}, {20284, 95},  {20285, 8},   {20297, 186},
    {20420, 70},  {20423, 327}, {20424, 92},  {20866, 196}, {20871, 94},  {20924, 101}, {21866, 51},
    {28591, 31},  {28592, 32},  {28593, 33},  {28594, 34},  {28595, 35},  {28596, 36},  {28597, 37},
    {28599, 39},  {28603, 47},  {28605, 46},  {38598, 38},  {51932, 829}, {51949, 840}, {54936, 854}};

// A quoted part of a format of the platform, as Oracle quotes it. `i` stands on the quote and ends after it.
void CopyLiteral(StringView format, size_t& i, String& model) {
  const char16_t quote = format[i++];
  const size_t end = std::min(format.find(quote, i), format.size());
  model += u'"';
  model += format.substr(i, end - i);
  model += u'"';
  i = end + 1;
}

size_t RunLength(StringView format, size_t i, StringView letters, size_t most) {
  size_t length = 0;
  while (i + length < format.size() && length < most && letters.find(format[i + length]) != StringView::npos)
    ++length;
  return length;
}

// A/P, AMPM or AM/PM in any case: its length, or 0.
size_t HalfDayMark(StringView text) {
  for (StringView mark : {StringView(u"A/P"), StringView(u"AMPM"), StringView(u"AM/PM")})
    if (StartsWithText(text, mark)) return mark.size();
  return 0;
}

bool HasHalfDays(StringView rest) {
  for (size_t i = 0; i < rest.size(); ++i)
    if (rest[i] == u't' || HalfDayMark(rest.substr(i))) return true;
  return false;
}

}  // namespace

StringToOCIText::StringToOCIText(const String& text, bool unicode) {
  if (unicode) {
    FPtr = text.c_str();
    FSize = static_cast<uint32_t>(text.size() * 2);
  } else {
    FOwned = WideToAnsi(text);
    FPtr = FOwned.c_str();
    FSize = static_cast<uint32_t>(FOwned.size());
  }
}

String OCITextToString(const void* text, bool unicode) {
  if (!text) return {};
  if (!unicode) return AnsiToWide(static_cast<const char*>(text));
  uint32_t length = 0;
  const auto* bytes = static_cast<const char*>(text);
  while (bytes[length] || bytes[length + 1]) length += 2;
  return OCITextToStringLen(text, length, true);
}

String OCITextToStringLen(const void* text, uint32_t bytes, bool unicode) {
  if (!text) return {};
  if (!unicode) return AnsiToWide({static_cast<const char*>(text), bytes});
  String wide(bytes / 2, u'\0');
  std::memcpy(wide.data(), text, wide.size() * 2);
  return wide;
}

uint16_t OCIVersionToNumber(StringView text) {
  const String trimmed = Trim(text);
  text = trimmed;
  int number = 0;
  bool full = false;  // a part had no room, so that those behind it count no more
  for (int part = 0; part < 4; ++part) {
    const size_t point = std::min(text.find(u'.'), text.size());
    const int value = StrToIntDef(text.substr(0, point), 0);
    full = full || (part > 0 && value > 9);
    number = number * 10 + (full ? 9 : std::clamp(value, 0, 64));
    text = text.substr(std::min(point + 1, text.size()));
  }
  return static_cast<uint16_t>(number);
}

int GetMaxCharLength(uint16_t id) {
  switch (id) {
    case 830:
    case 831:
    case 870:
    case 871:
      return 3;
    case 854:
    case 860:
    case 861:
    case 863:
    case 872:
    case 873:
    case 1860:
    case 1863:
      return 4;
  }
  return id >= 800 ? 2 : 1;
}

uint16_t GetUTF8CharsetId(uint16_t version) {
  return version >= 9000 ? 873 : version >= 8000 ? 871 : version >= 7000 ? 870 : 0;
}

uint16_t CodePageToCharsetId(int codePage, uint16_t version) {
  if (codePage == 65001) return GetUTF8CharsetId(version);
  for (const TCodePage& entry : kCodePages)
    if (entry.CodePage == codePage) return entry.Charset;
  return 0;
}

String GetOraDateFormat() {
  const String& format = FormatSettings.ShortDateFormat;
  static constexpr const char16_t* kDays[] = {u"fmDDfm", u"DD", u"DY", u"fmDAYfm"};
  static constexpr const char16_t* kMonths[] = {u"fmMMfm", u"MM", u"MON", u"MONTH"};
  String model;
  for (size_t i = 0; i < format.size();) {
    const char16_t c = format[i];
    if (c == u'\'' || c == u'"') {
      CopyLiteral(format, i, model);
    } else if (const size_t days = RunLength(format, i, u"dD", 4)) {
      model += kDays[days - 1];
      i += days;
    } else if (const size_t months = RunLength(format, i, u"mM", 4)) {
      model += kMonths[months - 1];
      i += months;
    } else {
      model += c == u'/'                ? String(1, FormatSettings.DateSeparator)
               : c == u'g' || c == u'G' ? String(u"E")
                                        : UpperCase(StringView(&c, 1));
      ++i;
    }
  }
  return model;
}

String GetOraTimeFormat(uint8_t precision) {
  const String& format = FormatSettings.LongTimeFormat;
  const bool ownFraction = format.find_first_of(u"zZ") != String::npos;
  const String fraction =
      precision > 0 && !ownFraction ? String(1, FormatSettings.DecimalSeparator) + u"FF" : String();
  String model;
  for (size_t i = 0; i < format.size();) {
    const char16_t c = format[i];
    if (c == u'\'' || c == u'"') {
      CopyLiteral(format, i, model);
    } else if (const size_t hours = RunLength(format, i, u"hH", 2)) {
      const StringView rest = StringView(format).substr(std::min(i + 2, format.size()));
      const String part = String(u"HH") + (HasHalfDays(rest) ? u"12" : u"24");
      model += hours == 2 ? part : u"fm" + part + u"fm";
      i += hours;
    } else if (const size_t minutes = RunLength(format, i, u"nNmM", 2)) {
      model += minutes == 2 ? u"MI" : u"fmMIfm";
      i += minutes;
    } else if (const size_t seconds = RunLength(format, i, u"sS", 2)) {
      model += seconds == 2 ? u"SS" + fraction : u"fmSS" + fraction + u"fm";
      i += seconds;
    } else if (const size_t parts = RunLength(format, i, u"zZ", format.size())) {
      model += u"FF";
      i += parts;
    } else if (const size_t marks = RunLength(format, i, u"tT", format.size())) {
      model += u"AM";
      i += marks;
    } else if (const size_t mark = HalfDayMark(StringView(format).substr(i))) {
      model += u"AM";
      i += mark;
    } else {
      model += c == u':' ? String(1, FormatSettings.TimeSeparator) : UpperCase(StringView(&c, 1));
      ++i;
    }
  }
  return model;
}

String GetOraTimeStampFormat(uint8_t precision) {
  return GetOraDateFormat() + u" " + GetOraTimeFormat(precision);
}

String GetOraTimeStampTZFormat(uint8_t) { return GetOraTimeStampFormat(6) + u" TZH:TZM"; }

}  // namespace tervak
