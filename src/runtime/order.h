#pragma once

namespace tervak {

// -1, 0 or 1.
template <class T>
int Order(const T& a, const T& b) {
  return a < b ? -1 : b < a ? 1 : 0;
}

// NaN lies above all numbers and equals itself, as on the server.
inline int Order(double a, double b) {
  if (a < b) return -1;
  if (b < a) return 1;
  return a == b ? 0 : (a != a) - (b != b);
}

}  // namespace tervak
