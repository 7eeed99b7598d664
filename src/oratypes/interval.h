// INTERVAL YEAR TO MONTH and INTERVAL DAY TO SECOND values. All fields of a value have the same sign, and
// the bytes order as the values do.
//
//   YEAR TO MONTH, 5 bytes    years + 2^31 (4, big endian), months + 60
//   DAY TO SECOND, 11 bytes   days + 2^31 (4), hours + 60, minutes + 60, seconds + 60, nanoseconds + 2^31 (4)
#pragma once

#include <array>
#include <span>

#include "tervak/runtime/text.h"

namespace tervak {

class TOCIInterval {
 public:
  virtual ~TOCIInterval() = default;

  std::span<const uint8_t> Value() const { return {FValue.data(), FNull ? 0 : Size()}; }  // empty: null
  void SetValue(std::span<const uint8_t> value);  // raises ORA-01867 when the length is wrong
  bool IsNull() const { return FNull; }
  void Clear() { FNull = true; }
  int LeadPrecision = 2;  // digits of the years or days
  int FracPrecision = 6;

  void Assign(const TOCIInterval& other);        // ORA-01870 when the kinds differ
  int Compare(const TOCIInterval& other) const;  // -1, 0, 1; ORA-01870 also for null

  virtual size_t Size() const = 0;
  virtual uint32_t Check() const = 0;  // 0: valid; else the call interface's bits, as TOCIDateTime::Check
  virtual void Parse(StringView text) = 0;
  virtual String ToString(int precision, int scale) const = 0;  // null gives ""

 protected:
  std::array<uint8_t, 11> FValue{};
  bool FNull = true;
};

class TOCIIntervalYM final : public TOCIInterval {
 public:
  void SetYearMonth(int year, int month);          // ORA-01867 for what no byte holds
  void GetYearMonth(int& year, int& month) const;  // zeros for null

  size_t Size() const override { return 5; }
  uint32_t Check() const override;
  void Parse(StringView text) override;                          // "+02-06"
  String ToString(int precision, int scale = 0) const override;  // "+02-06"
};

class TOCIIntervalDS final : public TOCIInterval {
 public:
  void SetDaySecond(int day, int hour, int minute, int second, int nanoseconds);  // likewise
  void GetDaySecond(int& day, int& hour, int& minute, int& second, int& nanoseconds) const;

  size_t Size() const override { return 11; }
  uint32_t Check() const override;
  void Parse(StringView text) override;                      // "1 02:03:04.5", every part is needed
  String ToString(int precision, int scale) const override;  // "+01 02:03:04.500"
};

}  // namespace tervak
