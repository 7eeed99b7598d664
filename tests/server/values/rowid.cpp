#include "server/values/rowid.h"

#include "server/values/errors.h"

namespace tervak::standin {

static constexpr int kRowsOfBlock = 4096, kFile = 4;
static constexpr std::string_view kDigits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

static std::string Base64(int64_t value, int width) {
  std::string out(width, 'A');
  for (int i = width; i-- > 0; value >>= 6) out[i] = kDigits[value & 63];
  return out;
}

static int64_t FromBase64(std::string_view digits) {
  int64_t value = 0;
  for (char c : digits) {
    const size_t digit = kDigits.find(c);
    if (digit == std::string_view::npos) Raise(1410);
    value = value << 6 | static_cast<int64_t>(digit);
  }
  return value;
}

RowAddress::RowAddress(std::string_view text) {
  if (text.size() != 18) Raise(1410);
  object = FromBase64(text.substr(0, 6));
  file = FromBase64(text.substr(6, 3));
  block = FromBase64(text.substr(9, 6));
  row = FromBase64(text.substr(15));
}

std::string RowidText(int64_t object, int64_t row) {
  return Base64(object, 6) + Base64(kFile, 3) + Base64(row / kRowsOfBlock + 1, 6) +
         Base64(row % kRowsOfBlock, 3);
}

int64_t RowNumber(std::string_view rowid) {
  const RowAddress a(rowid);
  return (a.block - 1) * kRowsOfBlock + a.row;
}

}  // namespace tervak::standin
