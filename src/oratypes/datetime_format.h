// Oracle's format models for dates and times, read once and used for many values.
//
// The names of months and days are those of the process's format settings. A format that is not understood
// raises "ORA-01821 date format not recognized".
#pragma once

#include "oratypes/datetime_value.h"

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
    uint8_t Digits;              // of a fraction
    bool LowerFirst, LowerRest;  // the case in which the element was written
    bool BeforePunctuation;
    uint16_t Start, Length;  // a literal's place in FFormat
  };
  struct Fields;
  struct ParseState;
  void Append(const Fields& fields, int fractionDigits, String& into) const;

  String FFormat;
  std::vector<Element> FElements;
};

int WeekOfYearNumber(int year, int month, int day);  // the ISO week

}  // namespace tervak
