// Oracle's format models for dates and times, read once and used for many values.
//
// The names of months and days are those of the process's format settings. A format that is not understood
// raises "ORA-01821 date format not recognized".
#pragma once

#include <optional>

#include "tervak/oratypes/datetime_value.h"
#include "tervak/runtime/datetime.h"

namespace tervak {

class TDateTimeFormat {
 public:
  explicit TDateTimeFormat(StringView format);

  // Appends the text of the value in its own zone. Allocates nothing while `into` has the capacity.
  void AppendText(const TOCIDateTime& value, int fractionDigits, String& into) const;
  void AppendText(std::span<const uint8_t> dateOrTimestamp, int fractionDigits, String& into) const;
  void Parse(StringView text, TOCIDateTime& into) const;  // raises what Oracle raises

 private:
  struct Element {
    uint8_t Kind;
    uint8_t Digits;              // that the element stands for; a fraction's 0: as many as the caller says
    uint8_t Width;               // digits that are written at least
    bool Fill;                   // names are padded
    bool LowerFirst, LowerRest;  // the case in which the element was written
    uint16_t Start, Length;      // a literal's place in FLiterals
  };
  void Append(std::span<const uint8_t> value, std::optional<int> zoneMinutes, int fractionDigits,
              String& into) const;

  String FLiterals;
  std::vector<Element> FElements;
};

// Weeks begin on Sunday at 0:00; the first one holds the year's first Thursday.
int WeekOfYearNumber(TDateTime value);

}  // namespace tervak
