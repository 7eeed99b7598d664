// Questions about the digits of a decimal, and its re-scaling.
#pragma once

#include "tervak/runtime/numbers.h"

namespace tervak {

double Power10(unsigned n);

int GetBcdSignificantDigits(const TBcd& value);  // first to last non-zero digit: 1200 has 2; zero has 0
int GetBcdScale(const TBcd& value);              // fraction digits up to the last non-zero one
bool IsBcdInteger(const TBcd& value);

// The value with `precision` digits, `places` of them behind the point; digits without room are cut, not
// rounded. False when one of those was not zero; above 64 digits nothing is written.
bool NormalizeBcd(const TBcd& source, TBcd& dest, int precision, int places);

}  // namespace tervak
