#include "tervak/common/variant_equal.h"

namespace tervak {

bool VarEqual(const Variant& a, const Variant& b) {
  if (a.IsStr() && b.IsStr()) return a.ToString() == b.ToString();
  if (a.IsNull() || b.IsNull()) return a.IsNull() && b.IsNull();
  if ((a.IsStr() && a.ToString().empty()) || (b.IsStr() && b.ToString().empty())) return false;
  const bool bytesA = a.Type() == varByteArray, bytesB = b.Type() == varByteArray;
  if (bytesA || bytesB) return bytesA && bytesB && a.ByteArray() == b.ByteArray();
  return a == b;
}

}  // namespace tervak
