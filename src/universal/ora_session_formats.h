#pragma once

#include "tervak/components/connection.h"

namespace tervak {

// While it lives, the session reads dates by the Gregorian calendar and, if asked to, numbers with a decimal point.
// Then it has its own calendar, decimal mark and formats again, whatever was changed meanwhile.
class TSessionFormats {
 public:
  enum TDecimalMark { dmOwn, dmPoint };
  TSessionFormats(TCustomDAConnection& connection, TDecimalMark mark);
  ~TSessionFormats();
  TSessionFormats(const TSessionFormats&) = delete;
  TSessionFormats& operator=(const TSessionFormats&) = delete;

 private:
  void Set(const String& calendar, const String& numericCharacters);

  TCustomDAConnection& FConnection;
  int FLostSessions;
  String FCalendar, FNumericCharacters;
  String FFormats;  // as ALTER SESSION has them
};

}  // namespace tervak
