#pragma once

#include "components/dump.h"

namespace tervak {

// Dumps of Oracle tables through a universal connection.
class TOraDump : public TDADump {
 public:
  using TDADump::TDADump;

 protected:
  Own<TDAScript> CreateScript() override;
  bool CanWrite(const TFieldDesc& column) const override;  // not objects, files and ANYDATA
  String GetHeader() override;
  // Line breaks become CHR calls, which no editor or script reader changes.
  void AppendText(String& line, StringView text) const override;
  void AppendTime(String& line, StringView text) const override;  // a year may be before the first
  void AppendReal(String& line, double value) const override;
  StringView EmptyLob(bool isText) const override { return isText ? u"EMPTY_CLOB()" : u"EMPTY_BLOB()"; }
  bool IsTooLong(StringView text) const override;
  bool IsTooLong(const Bytes& bytes) const override { return bytes.size() > 2000; }
  String WithVariables(const String& insert, const std::vector<Variant>& values) const override;
};

}  // namespace tervak
