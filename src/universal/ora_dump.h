#pragma once

#include "components/dump.h"

namespace tervak {

// Dumps of Oracle tables through a universal connection.
class TOraDump : public TDADump {
 public:
  using TDADump::TDADump;

 protected:
  Own<TDAScript> CreateScript() override;
  String GetHeader() override;
  // Line breaks become CHR calls, which no editor or script reader changes; texts that are too long for a
  // literal are put together from several.
  void AppendText(String& line, StringView text) const override;
  void AppendTime(String& line, StringView text) const override;  // a year may be before the first
  void AppendReal(String& line, double value) const override;
  size_t LongestBytes() const override { return 2000; }
  String WithVariables(const String& insert, const std::vector<Bytes>& values) const override;
};

}  // namespace tervak
