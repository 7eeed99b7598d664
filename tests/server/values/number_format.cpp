// Numbers as text by a format model.
//
//   FM  no blanks around it     MI  a minus behind it    PR  <negative>     S  a sign, before or behind
//   $ L a currency's sign       EEEE  scientific         X...  hexadecimal  TM  as short as it is
//   9 0 a digit, 0 also where the number has none        , G  groups        . D  the point
#include <cstdio>
#include <cstring>

#include "server/values/errors.h"
#include "server/values/formats.h"
#include "server/values/text.h"

namespace tervak::standin {

namespace {

struct NumberModel {
  explicit NumberModel(std::string_view model);

  bool fill = true, dollar = false, minusBehind = false, signFront = false, signBehind = false;
  bool brackets = false, scientific = false, shortest = false, hexadecimal = false;
  std::string digits;           // what is left of the text, with the point
  std::string whole, fraction;  // before and behind it
  bool point = false;

  size_t Width() const { return digits.size() + 1 + dollar + brackets; }

 private:
  bool Cut(std::string_view word, bool front);
};

bool NumberModel::Cut(std::string_view word, bool front) {
  const size_t at = front ? 0 : digits.size() - std::min(digits.size(), word.size());
  if (digits.compare(at, word.size(), word) != 0) return false;
  digits.erase(at, word.size());
  return true;
}

NumberModel::NumberModel(std::string_view model) : digits(Upper(model)) {
  fill = !Cut("FM", true);
  shortest = digits == "TM" || digits == "TM9";
  if (shortest) return;
  minusBehind = Cut("MI", false);
  brackets = Cut("PR", false);
  signFront = Cut("S", true);
  signBehind = Cut("S", false);
  dollar = Cut("$", true) || Cut("L", true);
  scientific = Cut("EEEE", false);
  hexadecimal = !digits.empty() && digits.find_first_not_of('X') == std::string::npos;
  if (hexadecimal) return;
  const size_t at = digits.find_first_of(".D");
  point = at != std::string::npos;
  whole = digits.substr(0, at);
  if (point) fraction = digits.substr(at + 1);
  for (char c : whole + fraction)
    if (!strchr("90,G", c)) throw OraError(1481, "invalid number format model");
}

std::string Hexadecimal(const Decimal& number, const NumberModel& model) {
  char text[32];
  snprintf(text, sizeof text, "%llX", static_cast<long long>(number.Rounded(0).Int()));
  const std::string digits = text;
  const size_t most = model.digits.size();
  if (digits.size() > most) return std::string(most + 1, '#');
  return model.fill ? std::string(most + 1 - digits.size(), ' ') + digits : digits;
}

std::string Scientific(const Decimal& number, const NumberModel& model) {
  char text[64];
  snprintf(text, sizeof text, "%.*E", static_cast<int>(model.fraction.size()), number.Double());
  return (!model.fill ? "" : number.Negative() ? " " : "  ") + std::string(text);
}

// The digits before the point put into their places, from the right; false when there are too many.
bool FillWhole(const std::string& digits, const std::string& places, std::string& out) {
  const size_t firstZero = std::min(places.find('0'), places.size());
  size_t left = digits.size();
  for (size_t i = places.size(); i-- > 0;) {
    if (places[i] == ',' || places[i] == 'G') {
      if (left > 0 || firstZero < i) out.insert(0, ",");
    } else if (left > 0) {
      out.insert(0, 1, digits[--left]);
    } else if (firstZero <= i) {
      out.insert(0, "0");
    }
  }
  return left == 0;
}

std::string FillFraction(std::string digits, const NumberModel& model) {
  digits.resize(model.fraction.size(), '0');
  if (model.fill) return digits;
  const size_t keep = model.fraction.rfind('0') + 1;  // 0 when there is none
  while (digits.size() > keep && digits.back() == '0') digits.pop_back();
  return digits;
}

std::string Signed(std::string text, bool negative, const NumberModel& model) {
  if (model.brackets) return negative ? "<" + text + ">" : model.fill ? " " + text + " " : text;
  if (model.signBehind) return text + (negative ? "-" : "+");
  if (model.minusBehind) return text + (negative ? "-" : model.fill ? " " : "");
  return (negative ? "-" : model.signFront ? "+" : "") + text;
}

}  // namespace

std::string FormatNumber(const Decimal& number, std::string_view text) {
  const NumberModel model(text);
  if (model.shortest) return number.Text();
  if (model.hexadecimal) return Hexadecimal(number, model);
  if (model.scientific) return Scientific(number, model);
  const Decimal rounded = number.Rounded(static_cast<int>(model.fraction.size()));
  const bool negative = rounded.Negative();
  const std::string all = (negative ? -rounded : rounded).Plain();
  const size_t point = std::min(all.find('.'), all.size());
  std::string digits = all.substr(0, point), out;
  if (digits == "0") digits.clear();
  if (!FillWhole(digits, model.whole, out)) return std::string(model.Width(), '#');
  if (model.point)
    out += "." + FillFraction(all.substr(std::min(point + 1, all.size())), model);
  else if (out.empty())
    out = "0";
  if (model.dollar) out.insert(0, "$");
  out = Signed(out, negative, model);
  if (model.fill && out.size() < model.Width()) out.insert(0, model.Width() - out.size(), ' ');
  return out;
}

Decimal ParseNumber(std::string_view text, std::string_view model) {
  bool hex = !model.empty() && Upper(model).find_first_not_of('X') == std::string::npos;
  std::string plain;
  bool negative = false;
  for (char c : text) {
    if (c == ',' || c == '$' || c == ' ') continue;
    if (c == '-' || c == '<') {
      negative = true;
      continue;
    }
    if (c == '+' || c == '>') continue;
    plain += c;
  }
  Decimal d;
  if (hex) {
    for (char c : plain) {
      if (!isxdigit(static_cast<uint8_t>(c))) Raise(1722);
      d = d * Decimal(16) + Decimal(isdigit(static_cast<uint8_t>(c)) ? c - '0' : toupper(c) - 'A' + 10);
    }
  } else if (!Decimal::Parse(plain, d)) {
    Raise(1722);
  }
  return negative ? -d : d;
}

}  // namespace tervak::standin
