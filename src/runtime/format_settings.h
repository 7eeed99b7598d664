// How dates and numbers look as text, unless a call says otherwise.
#pragma once

#include <array>

#include "tervak/runtime/types.h"

namespace tervak {

struct TFormatSettings {
  char16_t DecimalSeparator = u'.';
  char16_t ThousandSeparator = u',';
  char16_t DateSeparator = u'-';
  char16_t TimeSeparator = u':';
  String ShortDateFormat = u"yyyy-mm-dd";
  String LongDateFormat = u"dd mmmm yyyy";
  String ShortTimeFormat = u"hh:nn";
  String LongTimeFormat = u"hh:nn:ss";
  String TimeAMString = u"AM";
  String TimePMString = u"PM";
  int TwoDigitYearCenturyWindow = 50;
  std::array<String, 12> ShortMonthNames = {u"Jan", u"Feb", u"Mar", u"Apr", u"May", u"Jun",
                                            u"Jul", u"Aug", u"Sep", u"Oct", u"Nov", u"Dec"};
  std::array<String, 12> LongMonthNames = {u"January",   u"February", u"March",    u"April",
                                           u"May",       u"June",     u"July",     u"August",
                                           u"September", u"October",  u"November", u"December"};
  std::array<String, 7> ShortDayNames = {u"Sun", u"Mon", u"Tue", u"Wed",
                                         u"Thu", u"Fri", u"Sat"};  // from Sunday
  std::array<String, 7> LongDayNames = {u"Sunday",   u"Monday", u"Tuesday", u"Wednesday",
                                        u"Thursday", u"Friday", u"Saturday"};
};

extern TFormatSettings FormatSettings;  // the process-wide one; copies can be passed in

}  // namespace tervak
