// SQL functions of numbers.
#include <cmath>

#include "server/functions/function_call.h"

namespace tervak::standin {

namespace {

// Exact for whole exponents that are not too large.
Decimal Power(const Decimal& base, const Decimal& exponent) {
  const bool whole = Compare(exponent, exponent.Truncated(0)) == 0;
  if (!whole || exponent.Negative() || Compare(exponent, Decimal(200)) > 0)
    return Decimal::FromDouble(std::pow(base.Double(), exponent.Double()));
  Decimal result(1);
  for (int64_t i = exponent.Int(); i > 0; --i) result = result * base;
  return result;
}

Decimal Mod(const Decimal& a, const Decimal& b) { return b.IsZero() ? a : a - b * (a / b).Truncated(0); }

// The next whole number in a direction.
Decimal Next(const Decimal& d, int direction) {
  const Decimal whole = d.Truncated(0);
  return Compare(d, whole) == direction ? whole + Decimal(direction) : whole;
}

template <double (*function)(double)>
void Real(Call& c) {
  c.Put(Decimal::FromDouble(function(c.Number(0).Double())));
}

const NamedFunction kFunctions[] = {
    {{"ABS", "n", 'n', 0}, [](Call& c) { c.Put(c.Number(0).Negative() ? -c.Number(0) : c.Number(0)); }},
    {{"SIGN", "n", 'n', 0}, [](Call& c) { c.Put(Compare(c.Number(0), Decimal())); }},
    {{"CEIL", "n", 'n', 0}, [](Call& c) { c.Put(Next(c.Number(0), 1)); }},
    {{"FLOOR", "n", 'n', 0}, [](Call& c) { c.Put(Next(c.Number(0), -1)); }},
    {{"MOD", "nn", 'n', 0}, [](Call& c) { c.Put(Mod(c.Number(0), c.Number(1))); }},
    {{"POWER", "nn", 'n', 0}, [](Call& c) { c.Put(Power(c.Number(0), c.Number(1))); }},
    {{"SQRT", "n", 'n', 0}, Real<std::sqrt>},
    {{"EXP", "n", 'n', 0}, Real<std::exp>},
    {{"LN", "n", 'n', 0}, Real<std::log>},
    {{"SIN", "n", 'n', 0}, Real<std::sin>},
    {{"COS", "n", 'n', 0}, Real<std::cos>},
    {{"TAN", "n", 'n', 0}, Real<std::tan>},
    {{"LOG", "nn", 'n', 0}, [](Call& c) {
       c.Put(Decimal::FromDouble(std::log(c.Number(1).Double()) / std::log(c.Number(0).Double())));
     }}};

}  // namespace

std::span<const NamedFunction> NumberFunctions() { return kFunctions; }

}  // namespace tervak::standin
