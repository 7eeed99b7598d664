// Dates and time stamps as text by a format model. Every element of a model is a row of one table, with the way it is
// written and the way it is read.
#include <algorithm>
#include <cctype>
#include <cstdint>
#include <cstdlib>
#include <span>

#include "server/values/errors.h"
#include "server/values/formats.h"
#include "server/values/text.h"
#include "server/values/zones.h"

namespace tervak::standin {

namespace {

const char* const kMonths[] = {"JANUARY", "FEBRUARY", "MARCH",     "APRIL",   "MAY",      "JUNE",
                               "JULY",    "AUGUST",   "SEPTEMBER", "OCTOBER", "NOVEMBER", "DECEMBER"};
const char* const kDays[] = {"SUNDAY", "MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY", "SATURDAY"};
constexpr int64_t kJulianEpoch = 2440588;  // the Julian day of 1970-01-01

struct Element;
struct Piece {
  const Element* element = nullptr;  // none: text that stands for itself
  std::string_view text;             // as written: its case decides about names
  int digits = 0;                    // of FF1 to FF9
};

std::string Digits(int64_t value, int width, bool fill) {
  std::string text = std::to_string(std::llabs(value));
  if (fill && static_cast<int>(text.size()) < width) text.insert(0, width - text.size(), '0');
  return (value < 0 ? "-" : "") + text;
}

int Weekday(const Moment& m) { return static_cast<int>(((m.Days() + 4) % 7 + 7) % 7); }  // Sunday 0

int DayOfYear(const Moment& m) {
  Moment january = m;
  january.month = january.day = 1;
  return static_cast<int>(m.Days() - january.Days()) + 1;
}

// The Thursday of a week decides to which year it belongs.
Moment ThursdayOf(const Moment& m) {
  return Moment::FromSeconds((m.Days() - (Weekday(m) + 6) % 7 + 3) * 86400);
}

// ---- writing

class Writer {
 public:
  explicit Writer(const Moment& moment) : m(moment) {}
  void Write(const Piece& next);
  void Number(int64_t value, int width) { out += Digits(value, width, fill); }
  void Name(const std::string& name, size_t width) {
    std::string text = Cased(name);
    if (fill && text.size() < width) text.resize(width, ' ');
    out += text;
  }
  // In capitals, small letters or with a capital, as the element is.
  std::string Cased(const std::string& name) const {
    if (islower(static_cast<uint8_t>(piece.text[0]))) return Lower(name);
    if (piece.text.size() > 1 && islower(static_cast<uint8_t>(piece.text[1])))
      return name.substr(0, 1) + Lower(name.substr(1));
    return name;
  }

  const Moment& m;
  Piece piece;
  bool fill = true;
  std::string out;
};

void WriteHalf(Writer& w) {
  std::string half = w.m.hour < 12 ? "AM" : "PM";
  if (w.piece.text.size() == 4) half = half.substr(0, 1) + ".M.";
  w.out += w.Cased(half);
}

void WriteZone(Writer& w) {
  if (const Region* region = FindRegion(w.m.region)) {
    w.out += region->name;
    return;
  }
  const int zone = std::abs(w.m.zone);
  w.out += (w.m.zone < 0 ? "-" : "+") + Digits(zone / 60, 2, true) + ":" + Digits(zone % 60, 2, true);
}

template <int Moment::*part>
void WritePart(Writer& w) {
  w.Number(w.m.*part, 2);
}

// The last digits of the year.
template <int digits, int power>
void WriteYear(Writer& w) {
  w.Number(std::abs(w.m.year) % power, digits);
}

// ---- reading

class Reader {
 public:
  explicit Reader(std::string_view text) : rest(text) {
    m.year = now.year;
    m.month = now.month;
  }
  void Read(const Piece& next);
  Moment Finish();

  void SkipBlanks() {
    while (!rest.empty() && rest[0] == ' ') rest.remove_prefix(1);
  }
  bool Starts(int (*is)(int)) const { return !rest.empty() && is(static_cast<uint8_t>(rest[0])); }
  int Number(int most);
  int Name(std::span<const char* const> names, int error);  // or its first three letters; from 1
  int Sign();                                               // -1 when there is a minus
  void Literal(std::string_view text);
  int Nearest(int twoDigits) const;  // in the century that makes the year lie nearest
  void Zone();

  const Moment now = Moment::Now();
  Moment m;
  Piece piece;
  std::string_view rest;
  bool pm = false, am = false;
  int zoneSign = 1;
  int64_t julian = -1;
  const Region* region = nullptr;
  int dayOfYear = 0, secondsOfDay = -1;
};

int Reader::Number(int most) {
  SkipBlanks();
  if (rest.empty()) Raise(1840);
  if (!Starts(isdigit)) Raise(1858);
  int value = 0;
  for (int n = 0; n < most && Starts(isdigit); ++n) {
    value = value * 10 + rest[0] - '0';
    rest.remove_prefix(1);
  }
  return value;
}

int Reader::Name(std::span<const char* const> names, int error) {
  for (size_t i = 0; i < names.size(); ++i) {
    const std::string_view full = names[i];
    for (size_t length : {full.size(), size_t{3}})
      if (rest.size() >= length && Upper(rest.substr(0, length)) == full.substr(0, length)) {
        rest.remove_prefix(length);
        return static_cast<int>(i) + 1;
      }
  }
  Raise(error);
}

int Reader::Sign() {
  if (rest.empty() || (rest[0] != '+' && rest[0] != '-')) return 1;
  const int sign = rest[0] == '-' ? -1 : 1;
  rest.remove_prefix(1);
  return sign;
}

// A punctuation mark may stand for another one, or be missing before a digit.
void Reader::Literal(std::string_view text) {
  if (text.size() == 1 && !isalnum(static_cast<uint8_t>(text[0]))) {
    if (rest[0] == text[0] || (Starts(ispunct) && text[0] != ' '))
      rest.remove_prefix(1);
    else if (!Starts(isdigit) && rest[0] != ' ')
      Raise(1861);
  } else if (rest.starts_with(text)) {
    rest.remove_prefix(text.size());
  } else {
    Raise(1861);
  }
}

int Reader::Nearest(int y) const {
  int century = now.year / 100 * 100;
  if (y < 50 && now.year % 100 >= 50) century += 100;
  if (y >= 50 && now.year % 100 < 50) century -= 100;
  return century + y;
}

// A region's name or an offset.
void Reader::Zone() {
  SkipBlanks();
  if (Starts(isalpha)) {
    const size_t length = std::min(rest.find(' '), rest.size());
    region = FindRegion(rest.substr(0, length));
    if (!region) throw OraError(1882, "timezone region not found");
    rest.remove_prefix(length);
    return;
  }
  zoneSign = Sign();
  m.zone = Number(2) * zoneSign * 60;
  if (rest.empty() || rest[0] != ':') return;
  rest.remove_prefix(1);
  m.zone += Number(2) * zoneSign;
}

Moment Reader::Finish() {
  SkipBlanks();
  if (!rest.empty()) Raise(1830);
  if (pm && m.hour < 12) m.hour += 12;
  if (am && m.hour == 12) m.hour = 0;
  if (secondsOfDay >= 0)
    m.hour = secondsOfDay / 3600, m.minute = secondsOfDay / 60 % 60, m.second = secondsOfDay % 60;
  if (dayOfYear > 0) {
    m.month = m.day = 1;
    int zone = m.zone, nanos = m.nanos;
    m = Moment::FromSeconds(m.Seconds() + (dayOfYear - 1) * 86400LL);
    m.zone = zone, m.nanos = nanos;
  }
  if (julian >= 0) {
    Moment d = Moment::FromSeconds((julian - kJulianEpoch) * 86400);
    m.year = d.year, m.month = d.month, m.day = d.day;
  }
  m.Check();
  if (region) {
    m.region = region->number;
    m.zone = region->OffsetAt(m.Seconds() - region->minutes * 60);
  }
  return m;
}

template <int Moment::*part>
void ReadPart(Reader& r) {
  r.m.*part = r.Number(2);
}
void ReadFullYear(Reader& r) { r.m.year = r.Number(4); }
// The digits that the text leaves out are those of this year.
template <int digits, int power>
void ReadYear(Reader& r) {
  r.m.year = r.now.year / power * power + r.Number(digits);
}
// Two digits, or a whole year all the same.
template <bool nearest>
void ReadShortYear(Reader& r) {
  const size_t before = r.rest.size();
  const int y = r.Number(4);
  r.m.year = before - r.rest.size() > 2 ? y : nearest ? r.Nearest(y) : r.now.year / 100 * 100 + y;
}
void ReadSignedYear(Reader& r) {
  r.SkipBlanks();
  const int sign = !r.rest.empty() && r.rest[0] == '-' ? r.Sign() : 1;
  r.m.year = r.Number(4) * sign;
}
void ReadMonthName(Reader& r) { r.m.month = r.Name(kMonths, 1843); }
void ReadMonth(Reader& r) { r.Starts(isalpha) ? ReadMonthName(r) : ReadPart<&Moment::month>(r); }
void ReadDayName(Reader& r) { r.Name(kDays, 1846); }
void ReadHalf(Reader& r) {
  if (r.rest.size() < r.piece.text.size()) Raise(1855);
  (toupper(r.rest[0]) == 'P' ? r.pm : r.am) = true;
  r.rest.remove_prefix(r.piece.text.size());
}
void ReadFraction(Reader& r) {
  const size_t before = r.rest.size();
  int64_t value = r.Number(r.piece.digits ? r.piece.digits : 9);
  for (size_t n = before - r.rest.size(); n < 9; ++n) value *= 10;
  r.m.nanos = static_cast<int>(value);
}
void ReadZoneHour(Reader& r) {
  r.SkipBlanks();
  r.zoneSign = r.Sign();
  r.m.zone = r.Number(2) * r.zoneSign * 60;
}

// ---- the elements

enum Ends { kNeeded, kMayBeMissing };  // at the text's end: times may be missing there

struct Element {
  const char* name;
  void (*write)(Writer&);
  void (*read)(Reader&) = nullptr;  // none: it is for writing only
  Ends ends = kNeeded;
};

// Longer names first.
const Element kElements[] = {
    {"SYYYY", [](Writer& w) { w.out += w.m.year >= 0 && w.fill ? " " : "", w.Number(w.m.year, 4); },
     ReadSignedYear},
    {"YYYY", WriteYear<4, 10000>, ReadFullYear},
    {"YYY", WriteYear<3, 1000>, ReadYear<3, 1000>},
    {"YY", WriteYear<2, 100>, ReadShortYear<false>},
    {"RRRR", WriteYear<4, 10000>, ReadShortYear<true>},
    {"RR", WriteYear<2, 100>, ReadShortYear<true>},
    {"IYYY", [](Writer& w) { w.Number(ThursdayOf(w.m).year, 4); }, ReadFullYear},
    {"MONTH", [](Writer& w) { w.Name(kMonths[w.m.month - 1], 9); }, ReadMonthName},
    {"MON", [](Writer& w) { w.Name(std::string(kMonths[w.m.month - 1], 3), 3); }, ReadMonthName},
    {"MM", WritePart<&Moment::month>, ReadMonth},
    {"MI", WritePart<&Moment::minute>, ReadPart<&Moment::minute>, kMayBeMissing},
    {"DDD", [](Writer& w) { w.Number(DayOfYear(w.m), 3); }, [](Reader& r) { r.dayOfYear = r.Number(3); }},
    {"DD", WritePart<&Moment::day>, ReadPart<&Moment::day>},
    {"DAY", [](Writer& w) { w.Name(kDays[Weekday(w.m)], 9); }, ReadDayName},
    {"DY", [](Writer& w) { w.Name(std::string(kDays[Weekday(w.m)], 3), 3); }, ReadDayName},
    {"HH24", WritePart<&Moment::hour>, ReadPart<&Moment::hour>, kMayBeMissing},
    {"HH12", [](Writer& w) { w.Number((w.m.hour + 11) % 12 + 1, 2); }, ReadPart<&Moment::hour>,
     kMayBeMissing},
    {"HH", [](Writer& w) { w.Number((w.m.hour + 11) % 12 + 1, 2); }, ReadPart<&Moment::hour>, kMayBeMissing},
    {"SSSSS", [](Writer& w) { w.Number(w.m.hour * 3600 + w.m.minute * 60 + w.m.second, 5); },
     [](Reader& r) { r.secondsOfDay = r.Number(5); }, kMayBeMissing},
    {"SS", WritePart<&Moment::second>, ReadPart<&Moment::second>, kMayBeMissing},
    {"FF",
     [](Writer& w) { w.out += Digits(w.m.nanos, 9, true).substr(0, w.piece.digits ? w.piece.digits : 6); },
     ReadFraction, kMayBeMissing},
    {"A.M.", WriteHalf, ReadHalf},
    {"P.M.", WriteHalf, ReadHalf},
    {"AM", WriteHalf, ReadHalf},
    {"PM", WriteHalf, ReadHalf},
    {"TZH", [](Writer& w) { w.out += w.m.zone < 0 ? "-" : "+", w.Number(std::abs(w.m.zone) / 60, 2); },
     ReadZoneHour},
    {"TZM", [](Writer& w) { w.Number(std::abs(w.m.zone) % 60, 2); },
     [](Reader& r) { r.m.zone += r.Number(2) * r.zoneSign; }},
    {"TZR", WriteZone, [](Reader& r) { r.Zone(); }},
    {"WW", [](Writer& w) { w.Number((DayOfYear(w.m) + 6) / 7, 2); }},
    {"IW", [](Writer& w) { w.Number((DayOfYear(ThursdayOf(w.m)) + 6) / 7, 2); }},
    {"CC", [](Writer& w) { w.Number((w.m.year + 99) / 100, 2); }},
    {"FM", [](Writer& w) { w.fill = !w.fill; }, [](Reader&) {}, kMayBeMissing},
    {"FX", [](Writer&) {}, [](Reader&) {}, kMayBeMissing},
    {"Y", WriteYear<1, 10>, ReadYear<1, 10>},
    {"D", [](Writer& w) { w.Number(Weekday(w.m) + 1, 1); }, [](Reader& r) { r.Number(1); }},
    {"Q", [](Writer& w) { w.Number((w.m.month + 2) / 3, 1); }},
    {"W", [](Writer& w) { w.Number((w.m.day + 6) / 7, 1); }},
    {"J", [](Writer& w) { w.Number(w.m.Days() + kJulianEpoch, 7); },
     [](Reader& r) { r.julian = r.Number(7); }},
    {"X", [](Writer& w) { w.out += '.'; },
     [](Reader& r) {
       if (r.rest[0] == '.') r.rest.remove_prefix(1);
     },
     kMayBeMissing}};

bool StartsWith(std::string_view model, std::string_view name) {
  return model.size() >= name.size() &&
         std::equal(name.begin(), name.end(), model.begin(), [](char a, char b) { return a == toupper(b); });
}

// Takes the next piece off the model.
Piece Next(std::string_view& model) {
  Piece p;
  size_t length = 1;
  if (model[0] == '"') {
    const size_t end = model.find('"', 1);
    if (end == std::string_view::npos) Raise(1821);
    p.text = model.substr(1, end - 1);
    length = end + 1;
  } else if (!isalnum(static_cast<uint8_t>(model[0]))) {
    p.text = model.substr(0, 1);
  } else {
    p.element = std::find_if(std::begin(kElements), std::end(kElements),
                             [&](const Element& e) { return StartsWith(model, e.name); });
    if (p.element == std::end(kElements)) Raise(1821);
    const std::string_view name = p.element->name;
    length = name.size();
    p.text = model.substr(0, length);
    if (name == "FF" && length < model.size() && model[length] >= '1' && model[length] <= '9')
      p.digits = model[length++] - '0';
  }
  model.remove_prefix(length);
  return p;
}

void Writer::Write(const Piece& next) {
  piece = next;
  piece.element ? piece.element->write(*this) : void(out += piece.text);
}

void Reader::Read(const Piece& next) {
  piece = next;
  if (rest.empty()) {
    if (!piece.element || piece.element->ends == kMayBeMissing) return;
    Raise(1840);
  }
  if (!piece.element) return Literal(piece.text);
  if (!piece.element->read) Raise(1821);
  piece.element->read(*this);
}

}  // namespace

std::string FormatMoment(const Moment& m, std::string_view model) {
  Writer writer(m);
  while (!model.empty()) writer.Write(Next(model));
  return writer.out;
}

Moment ParseMoment(std::string_view text, std::string_view model) {
  Reader reader(text);
  while (!model.empty()) reader.Read(Next(model));
  return reader.Finish();
}

}  // namespace tervak::standin
