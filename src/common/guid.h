// GUIDs as texts of 38 characters, "{00000000-0000-0000-0000-000000000000}".
#pragma once

#include <array>
#include <optional>

#include "tervak/runtime/types.h"

namespace tervak {

struct TGuid {  // the first three groups are numbers in the machine's byte order
  uint32_t D1 = 0;
  uint16_t D2 = 0, D3 = 0;
  std::array<uint8_t, 8> D4{};
  bool operator==(const TGuid&) const = default;
};
static_assert(sizeof(TGuid) == 16);

std::optional<TGuid> TryStrToGuid(StringView text);
String InBraces(String text);  // a GUID's text may come without them
String GuidToString(const TGuid& guid);

}  // namespace tervak
