#pragma once

#include "tervak/oratypes/datetime_value.h"
#include "tervak/provider/connection.h"
#include "tervak/runtime/variant.h"

namespace tervak {

struct TSessionZone {
  int UtcOffset = 0;  // now, in minutes
  int Region = -1;    // in ZoneRegions: it has the offsets of other times

  static TSessionZone Read(TCRConnection& connection);  // asks the server
  int OffsetAt(const TOCIDateTime& localTime) const;
  static bool IsWithoutOffset(const Variant& time);
  // Gives a time that has no offset the session's, which it has in every statement; others stay.
  Variant ApplyTo(const Variant& time) const;
};

}  // namespace tervak
