// Values as text by a format model, as TO_CHAR and TO_DATE take it, and intervals by their one form.
#pragma once

#include "server/values/decimal.h"
#include "server/values/moment.h"

namespace tervak::standin {

std::string FormatMoment(const Moment& moment, std::string_view model);
Moment ParseMoment(std::string_view text, std::string_view model);
std::string FormatNumber(const Decimal& number, std::string_view model);
Decimal ParseNumber(std::string_view text, std::string_view model);
std::string FormatInterval(std::string_view wire);  // +01-02 or +03 04:05:06.000000
std::string ParseIntervalYm(std::string_view text);
std::string ParseIntervalDs(std::string_view text);

}  // namespace tervak::standin
