#include "tervak/runtime/numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace tervak {

TFormatSettings FormatSettings;

namespace {

String Widen(const char* from, const char* to, char16_t point) {
  String text(from, to);
  if (point != u'.')
    for (char16_t& c : text)
      if (c == u'.') c = point;
  return text;
}

const char16_t* SpecialText(double value) {
  return std::isnan(value) ? u"NAN" : value > 0 ? u"INF" : u"-INF";
}

}  // namespace

int64_t RoundHalfEven(double value) {
  const double rounded = std::nearbyint(value);
  if (!(rounded >= -0x1p63 && rounded < 0x1p63)) throw ERangeError(u"Range check error");
  return static_cast<int64_t>(rounded);
}

String FloatToStr(double value, int digits, const TFormatSettings& settings) {
  if (!std::isfinite(value)) return SpecialText(value);
  if (value == 0) return u"0";
  digits = std::clamp(digits, 1, 17);
  char buffer[40];
  const auto end =
      std::to_chars(buffer, std::end(buffer), std::fabs(value), std::chars_format::scientific, digits - 1)
          .ptr;
  // d.dddde+xx
  const char* e = end;
  while (*--e != 'e') {
  }
  int exponent = 0;
  std::from_chars(e + (e[1] == '+' ? 2 : 1), end, exponent);
  String figures(1, static_cast<char16_t>(buffer[0]));
  for (const char* p = buffer + 2; p < e; ++p) figures += static_cast<char16_t>(*p);
  while (figures.size() > 1 && figures.back() == u'0') figures.pop_back();

  String text;
  if (value < 0) text += u'-';
  if (exponent >= digits || exponent < -4) {
    text += figures[0];
    if (figures.size() > 1) text.append(1, settings.DecimalSeparator).append(figures, 1);
    text.append(1, u'E').append(IntToStr(exponent));
  } else if (exponent < 0) {
    text.append(1, u'0').append(1, settings.DecimalSeparator);
    text.append(static_cast<size_t>(-exponent - 1), u'0').append(figures);
  } else {
    const size_t whole = static_cast<size_t>(exponent) + 1;
    if (figures.size() <= whole) {
      text.append(figures).append(whole - figures.size(), u'0');
    } else {
      text.append(figures, 0, whole).append(1, settings.DecimalSeparator).append(figures, whole);
    }
  }
  return text;
}

String FloatToExactStr(double value, bool isSingle, const TFormatSettings& settings) {
  String text = FloatToStr(value, isSingle ? 7 : 15, settings);
  if (!std::isfinite(value)) return text;
  const double shown = TryStrToFloat(text, settings).value_or(0);  // rounded up, the largest ones are none
  const bool isExact = isSingle ? static_cast<float>(shown) == static_cast<float>(value) : shown == value;
  return isExact ? text : FloatToStr(value, isSingle ? 9 : 17, settings);
}

String FloatToFixed(double value, int decimals, const TFormatSettings& settings) {
  if (!std::isfinite(value)) return SpecialText(value);
  char buffer[400];
  const auto end =
      std::to_chars(buffer, std::end(buffer), value, std::chars_format::fixed, std::clamp(decimals, 0, 60))
          .ptr;
  const char* start = buffer;
  if (*start == '-' &&
      std::none_of(start, static_cast<const char*>(end), [](char c) { return c >= '1' && c <= '9'; }))
    ++start;  // what rounds to zero has no sign
  return Widen(start, end, settings.DecimalSeparator);
}

// Blanks, a sign, digits with a separator, an exponent, blanks; up to a NUL. The digits may be missing on
// either side of the separator, and on both: a lone separator or exponent is 0.
std::optional<double> TryStrToFloat(StringView text, const TFormatSettings& settings) {
  text = text.substr(0, text.find(u'\0'));
  size_t i = 0, end = text.size();
  while (i < end && text[i] <= u' ') ++i;
  while (end > i && text[end - 1] <= u' ') --end;
  const bool negative = i < end && text[i] == u'-';
  if (i < end && (text[i] == u'+' || text[i] == u'-')) ++i;
  if (i == end) return std::nullopt;

  std::string plain = "0";
  int firstDigit = 0;  // decimal exponent of the first digit that is not zero
  bool nonZero = false, point = false;
  for (; i < end; ++i) {
    const char16_t c = text[i];
    if (c >= u'0' && c <= u'9') {
      plain += static_cast<char>(c);
      nonZero |= c != u'0';
      if (!point && nonZero) ++firstDigit;
      if (point && !nonZero) --firstDigit;
    } else if (c == settings.DecimalSeparator && !point) {
      point = true;
      plain += '.';
    } else {
      break;
    }
  }
  int exponent = 0;
  if (i < end && (text[i] == u'e' || text[i] == u'E')) {
    ++i;
    const bool down = i < end && text[i] == u'-';
    if (i < end && (text[i] == u'+' || text[i] == u'-')) ++i;
    for (; i < end && text[i] >= u'0' && text[i] <= u'9'; ++i)
      if (exponent < 100000) exponent = exponent * 10 + (text[i] - u'0');
    if (down) exponent = -exponent;
  }
  if (i != end) return std::nullopt;
  if (!nonZero) return negative ? -0.0 : 0.0;
  if (exponent != 0) plain += 'e' + std::to_string(exponent);
  double value = 0;
  const auto parsed = std::from_chars(plain.data(), plain.data() + plain.size(), value);
  if (parsed.ec == std::errc::result_out_of_range) {
    if (firstDigit + exponent > 0) return std::nullopt;
    value = 0;
  }
  return negative ? -value : value;
}

double StrToFloat(StringView text, const TFormatSettings& settings) {
  if (const auto value = TryStrToFloat(text, settings)) return *value;
  throw EConvertError(Format(u"'%s' is not a valid floating point value", text));
}

String CurrToStr(Currency value, const TFormatSettings& settings) {
  const uint64_t magnitude =
      value.Scaled < 0 ? 0 - static_cast<uint64_t>(value.Scaled) : static_cast<uint64_t>(value.Scaled);
  String text = UIntToStr(magnitude / 10000);
  if (unsigned rest = magnitude % 10000; rest != 0) {
    text += settings.DecimalSeparator;
    for (; rest != 0; rest = rest * 10 % 10000) text += static_cast<char16_t>(u'0' + rest / 1000);
  }
  if (value.Scaled < 0) text.insert(0, 1, u'-');
  return text;
}

Currency StrToCurr(StringView text, const TFormatSettings& settings) {
  // By way of the decimal form: a double has too few digits.
  const auto decimal = TryStrToBcd(text, settings);
  Currency value;
  if (Trim(text).empty() || !decimal || !BcdToCurr(*decimal, value))
    throw EConvertError(Format(u"'%s' is not a valid floating point value", text));
  return value;
}

}  // namespace tervak
