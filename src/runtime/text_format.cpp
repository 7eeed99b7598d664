#include <algorithm>

#include "tervak/runtime/numbers.h"
#include "tervak/runtime/text.h"

namespace tervak {
namespace {

[[noreturn]] void BadFormat(StringView format, bool missing) {
  throw EConvertError(missing ? u"No argument for format '" + String(format) + u"'"
                              : u"Format '" + String(format) + u"' invalid or incompatible with argument");
}

template <class T>
String Digits(T value, unsigned base, const char* digits = "0123456789ABCDEF") {
  char16_t buffer[24];
  char16_t* p = std::end(buffer);
  do {
    *--p = static_cast<char16_t>(digits[value % base]);
    value /= base;
  } while (value != 0);
  return String(p, std::end(buffer));
}

uint64_t Magnitude(int64_t value) {
  return value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
}

void WithThousands(String& number) {
  const size_t first = number.starts_with(u'-') ? 1 : 0;
  size_t point = number.find(FormatSettings.DecimalSeparator);
  if (point == String::npos) point = number.size();
  while (point > first + 3) {
    point -= 3;
    number.insert(point, 1, FormatSettings.ThousandSeparator);
  }
}

// The bits of an integer text, with the width that `Unsigned` has.
template <class Signed, class Unsigned>
std::optional<Signed> ParseInteger(StringView text) {
  size_t i = 0;
  while (i < text.size() && text[i] == u' ') ++i;
  bool negative = false;
  if (i < text.size() && (text[i] == u'+' || text[i] == u'-')) negative = text[i++] == u'-';
  unsigned base = 10;
  const StringView rest = text.substr(i);
  if (rest.starts_with(u'$') || rest.starts_with(u'x') || rest.starts_with(u'X')) {
    base = 16, i += 1;
  } else if (rest.starts_with(u"0x") || rest.starts_with(u"0X")) {
    base = 16, i += 2;
  }
  if (i == text.size()) return std::nullopt;
  // A hexadecimal text is a bit pattern; a decimal one must lie in the range.
  const Unsigned limit = base == 16 ? ~Unsigned{0} : static_cast<Unsigned>((~Unsigned{0} >> 1) + negative);
  Unsigned value = 0;
  for (; i < text.size(); ++i) {
    const char16_t c = text[i];
    unsigned digit;
    if (c >= u'0' && c <= u'9') {
      digit = c - u'0';
    } else if (const char16_t lower = c | 32; base == 16 && lower >= u'a' && lower <= u'f') {
      digit = lower - u'a' + 10u;
    } else {
      return std::nullopt;
    }
    if (value > (limit - digit) / base) return std::nullopt;
    value = value * base + digit;
  }
  return static_cast<Signed>(negative ? 0 - value : value);
}

}  // namespace

String FormatArgs(StringView format, std::span<const FormatArg> args) {
  String result;
  size_t next = 0;
  for (size_t i = 0; i < format.size();) {
    const size_t percent = std::min(format.find(u'%', i), format.size());
    result.append(format.substr(i, percent - i));
    if (percent == format.size()) break;
    i = percent + 1;
    auto number = [&]() -> int {
      int value = -1;
      for (; i < format.size() && format[i] >= u'0' && format[i] <= u'9'; ++i) {
        value = std::max(value, 0) * 10 + (format[i] - u'0');
        if (value > 100000) BadFormat(format, false);
      }
      return value;
    };
    if (i < format.size() && format[i] == u'%') {
      result += u'%', ++i;
      continue;
    }
    int width = number();
    if (width >= 0 && i < format.size() && format[i] == u':') {
      next = static_cast<size_t>(width), width = -1, ++i;
    }
    const bool left = i < format.size() && format[i] == u'-';
    if (left) ++i;
    if (width < 0) width = number();
    int precision = -1;
    if (i < format.size() && format[i] == u'.') ++i, precision = std::max(number(), 0);
    if (i == format.size()) BadFormat(format, false);
    const char16_t type = format[i++] | 32;
    if (next >= args.size()) BadFormat(format, true);
    const FormatArg& arg = args[next++];

    String text;
    const bool integer = arg.GetKind() == FormatArg::kInt || arg.GetKind() == FormatArg::kUInt;
    if (type == u's' && arg.GetKind() == FormatArg::kText) {
      text = precision < 0 ? arg.Text() : arg.Text().substr(0, static_cast<size_t>(precision));
    } else if ((type == u'd' || type == u'u' || type == u'x') && integer) {
      const bool negative = type == u'd' && arg.GetKind() == FormatArg::kInt && arg.Int() < 0;
      text =
          Digits(negative ? Magnitude(arg.Int()) : static_cast<uint64_t>(arg.Int()), type == u'x' ? 16 : 10);
      if (precision > static_cast<int>(text.size()))
        text.insert(0, static_cast<size_t>(precision) - text.size(), u'0');
      if (negative) text.insert(0, 1, u'-');
    } else if ((type == u'f' || type == u'n') && arg.GetKind() == FormatArg::kFloat) {
      text = FloatToFixed(arg.Float(), precision < 0 ? 2 : precision);
      if (type == u'n') WithThousands(text);
    } else if (type == u'g' && arg.GetKind() == FormatArg::kFloat) {
      text = FloatToStr(arg.Float(), precision < 0 ? 15 : precision);
    } else {
      BadFormat(format, false);
    }
    const size_t blanks =
        width > static_cast<int>(text.size()) ? static_cast<size_t>(width) - text.size() : 0;
    if (!left) result.append(blanks, u' ');
    result += text;
    if (left) result.append(blanks, u' ');
  }
  return result;
}

String IntToStr(int64_t value) {
  String text = Digits(Magnitude(value), 10);
  if (value < 0) text.insert(0, 1, u'-');
  return text;
}

String UIntToStr(uint64_t value) { return Digits(value, 10); }

String IntToHex(uint64_t value, int digits) {
  String text = Digits(value, 16);
  if (digits > static_cast<int>(text.size())) text.insert(0, static_cast<size_t>(digits) - text.size(), u'0');
  return text;
}

std::optional<int32_t> TryStrToInt(StringView text) { return ParseInteger<int32_t, uint32_t>(text); }
std::optional<int64_t> TryStrToInt64(StringView text) { return ParseInteger<int64_t, uint64_t>(text); }

int32_t StrToInt(StringView text) {
  if (const auto value = TryStrToInt(text)) return *value;
  throw EConvertError(Format(u"'%s' is not a valid integer value", text));
}

int64_t StrToInt64(StringView text) {
  if (const auto value = TryStrToInt64(text)) return *value;
  throw EConvertError(Format(u"'%s' is not a valid integer value", text));
}

int32_t StrToIntDef(StringView text, int32_t fallback) { return TryStrToInt(text).value_or(fallback); }

String BoolToStr(bool value) { return value ? u"True" : u"False"; }

std::optional<bool> TryStrToBool(StringView text) {
  if (const auto number = TryStrToFloat(text)) return *number != 0;
  if (SameText(text, u"True")) return true;
  if (SameText(text, u"False")) return false;
  return std::nullopt;
}

bool StrToBool(StringView text) {
  if (const auto value = TryStrToBool(text)) return *value;
  throw EConvertError(Format(u"'%s' is not a valid boolean value", text));
}

}  // namespace tervak
