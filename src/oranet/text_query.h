#pragma once

#include "tervak/oranet/ttc_session.h"

namespace tervak {

// The rows of a query whose columns are short texts, or read well as text. Null is empty.
std::vector<std::vector<String>> QueryTexts(TTCSession& connection, StringView sql,
                                            const std::vector<String>& binds = {});

}  // namespace tervak
