#include "universal/ora_dump.h"

#include <cmath>

#include "runtime/hex.h"
#include "universal/script.h"

namespace tervak {

Own<TDAScript> TOraDump::CreateScript() { return New<TUniScript>(); }

String TOraDump::GetHeader() {
  return u"ALTER SESSION SET NLS_DATE_FORMAT = 'YYYY-MM-DD HH24:MI:SS';\r\n"
         u"ALTER SESSION SET NLS_TIMESTAMP_FORMAT = 'YYYY-MM-DD HH24:MI:SSXFF';\r\n"
         u"ALTER SESSION SET NLS_TIMESTAMP_TZ_FORMAT = 'YYYY-MM-DD HH24:MI:SSXFF TZH:TZM';\r\n"
         u"ALTER SESSION SET NLS_NUMERIC_CHARACTERS = '.,';\r\n";
}

void TOraDump::AppendText(String& line, StringView text) const {
  constexpr size_t kPiece = 1000;  // characters, of up to 4 bytes
  const bool isLong = text.size() > kPiece;
  const char16_t* separator = u"";
  while (!text.empty()) {
    StringView piece = text.substr(0, kPiece);
    if (text.size() > kPiece && (piece.back() & 0xFC00) == 0xD800) piece.remove_suffix(1);
    text.remove_prefix(piece.size());
    line += std::exchange(separator, u" || ");
    if (isLong) line += u"TO_CLOB(";
    const char16_t* inner = u"";
    while (!piece.empty()) {
      line += std::exchange(inner, u" || ");
      const size_t plain = std::min(piece.find_first_of(u"\r\n"), piece.size());
      if (plain == 0) {
        line += piece[0] == u'\n' ? u"CHR(10)" : u"CHR(13)";
        piece.remove_prefix(1);
      } else {
        TDADump::AppendText(line, piece.substr(0, plain));
        piece.remove_prefix(plain);
      }
    }
    if (isLong) line += u")";
  }
}

// A PL/SQL block, whose literals take up to 32767 digits.
String TOraDump::WithVariables(const String& insert, const std::vector<Bytes>& values) const {
  constexpr size_t kPiece = 16000;
  String declare = u"DECLARE\r\n", block = u"BEGIN\r\n";
  for (size_t i = 0; i < values.size(); ++i) {
    const String name = u"LONG" + IntToStr(i + 1);
    declare += u"  " + name + u" BLOB;\r\n";
    block += u"  DBMS_LOB.CREATETEMPORARY(" + name + u", TRUE);\r\n";
    for (std::span<const uint8_t> rest = values[i]; !rest.empty();) {
      const auto piece = rest.first(std::min(rest.size(), kPiece));
      rest = rest.subspan(piece.size());
      block += u"  DBMS_LOB.WRITEAPPEND(" + name + u", " + IntToStr(piece.size()) + u", HEXTORAW('";
      AppendHex(block, piece);
      block += u"'));\r\n";
    }
  }
  return declare + block + u"  " + insert + u"\r\nEND;\r\n/";
}

// The session's formats, which the header sets, have no sign.
void TOraDump::AppendTime(String& line, StringView text) const {
  if (!text.starts_with(u'-')) return TDADump::AppendText(line, text);
  const bool isStamp = text.find(u'.') != text.npos,
             zoned = text.size() > 6 && text[text.size() - 3] == u':' && text[text.size() - 7] == u' ';
  line += zoned ? u"TO_TIMESTAMP_TZ(" : isStamp ? u"TO_TIMESTAMP(" : u"TO_DATE(";
  TDADump::AppendText(line, text);
  line += u", 'SYYYY-MM-DD HH24:MI:SS";
  if (isStamp) line += u".FF";
  if (zoned) line += u" TZH:TZM";
  line += u"')";
}

// What no NUMBER can be needs the form of a BINARY_DOUBLE.
void TOraDump::AppendReal(String& line, double value) const {
  if (std::isnan(value)) {
    line += u"BINARY_DOUBLE_NAN";
  } else if (std::isinf(value)) {
    line += value > 0 ? u"BINARY_DOUBLE_INFINITY" : u"-BINARY_DOUBLE_INFINITY";
  } else {
    TDADump::AppendReal(line, value);
    if (value != 0 && (std::fabs(value) >= 1e125 || std::fabs(value) < 1e-125)) line += u'd';
  }
}

}  // namespace tervak
