#include "server/translator/sql_text.h"
#include "server/values/bytes.h"

#include "server/values/text.h"

namespace tervak::standin {

static std::string Doubled(std::string_view text, char quote) {
  std::string out(1, quote);
  for (char c : text) out.append(c == quote ? 2 : 1, c);
  return out + quote;
}

std::string Quote(std::string_view name) { return Doubled(name, '"'); }
std::string QuoteText(std::string_view text) { return Doubled(text, '\''); }
std::string QuoteBytes(std::string_view bytes) { return "X'" + Hex(bytes) + "'"; }

}  // namespace tervak::standin
