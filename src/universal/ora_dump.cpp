#include "universal/ora_dump.h"

#include <cmath>

#include "oracle/ora_data_types.h"
#include "runtime/hex.h"
#include "universal/script.h"

namespace tervak {

Own<TDAScript> TOraDump::CreateScript() { return New<TUniScript>(); }

bool TOraDump::CanWrite(const TFieldDesc& column) const {
  const TDataTypeCode type = column.DataType();
  return type == dtXML ||
         !(IsObjectType(type) || type == dtBFile || type == dtCFile || column.SubDataType() == dtReference);
}

String TOraDump::GetHeader() {
  return u"ALTER SESSION SET NLS_DATE_FORMAT = 'YYYY-MM-DD HH24:MI:SS';\r\n"
         u"ALTER SESSION SET NLS_TIMESTAMP_FORMAT = 'YYYY-MM-DD HH24:MI:SSXFF';\r\n"
         u"ALTER SESSION SET NLS_TIMESTAMP_TZ_FORMAT = 'YYYY-MM-DD HH24:MI:SSXFF TZH:TZM';\r\n"
         u"ALTER SESSION SET NLS_NUMERIC_CHARACTERS = '.,';\r\n";
}

namespace {

// Of one literal: characters, of up to 4 bytes, and line breaks, each of which makes the expression deeper.
constexpr size_t kMostCharacters = 1000;
constexpr int kMostBreaks = 20;

// The beginning of a text that one literal takes.
StringView Piece(StringView text) {
  StringView piece = text.substr(0, kMostCharacters);
  if (text.size() > kMostCharacters && (piece.back() & 0xFC00) == 0xD800) piece.remove_suffix(1);
  size_t end = 0;
  for (int breaks = 0; breaks < kMostBreaks; ++breaks) {
    end = piece.find_first_of(u"\r\n", end);
    if (end == piece.npos) return piece;
    ++end;
  }
  return piece.substr(0, end);
}

}  // namespace

bool TOraDump::IsTooLong(StringView text) const { return Piece(text).size() < text.size(); }

void TOraDump::AppendText(String& line, StringView text) const {
  if (text.empty()) line += u"''";
  const char16_t* separator = u"";
  while (!text.empty()) {
    line += std::exchange(separator, u" || ");
    const size_t plain = std::min(text.find_first_of(u"\r\n"), text.size());
    if (plain == 0) {
      line += text[0] == u'\n' ? u"CHR(10)" : u"CHR(13)";
      text.remove_prefix(1);
    } else {
      TDADump::AppendText(line, text.substr(0, plain));
      text.remove_prefix(plain);
    }
  }
}

// A PL/SQL block, whose literals take up to 32767 bytes.
String TOraDump::WithVariables(const String& insert, const std::vector<Variant>& values) const {
  String declare = u"DECLARE\r\n", block = u"BEGIN\r\n";
  for (size_t i = 0; i < values.size(); ++i) {
    const String name = u"LONG" + IntToStr(i + 1);
    const bool isText = values[i].IsStr();
    declare += u"  " + name + (isText ? u" CLOB;\r\n" : u" BLOB;\r\n");
    block += u"  DBMS_LOB.CREATETEMPORARY(" + name + u", TRUE);\r\n";
    const String text = isText ? values[i].ToString() : String();
    const Bytes bytes = isText ? Bytes() : values[i].ByteArray();
    for (StringView rest = text; !rest.empty();) {
      const StringView piece = Piece(rest);
      rest.remove_prefix(piece.size());
      block += u"  DBMS_LOB.APPEND(" + name + u", TO_CLOB(";
      AppendText(block, piece);
      block += u"));\r\n";
    }
    for (std::span<const uint8_t> rest = bytes; !rest.empty();) {
      const auto piece = rest.first(std::min<size_t>(rest.size(), 16000));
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
