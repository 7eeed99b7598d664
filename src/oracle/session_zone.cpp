#include "oracle/session_zone.h"

#include "oratypes/zones.h"
#include "provider/command.h"
#include "runtime/timestamp_offset.h"

namespace tervak {

TSessionZone TSessionZone::Read(TCRConnection& connection) {
  const auto command = connection.GetInternalCommand();
  command->SetSQL(u"begin :result := sessiontimezone || to_char(current_timestamp, ' TZH:TZM'); end;");
  TParamDesc& result = command->Params[0];
  result.SetDataType(dtWideString);
  result.SetParamType(pdOutput);
  result.SetSize(100);
  command->Execute();
  const String text = result.GetValue().ToString();
  StringView name = text;
  const int offset = TakeUtcOffset(name).value_or(LocalUtcOffset());
  return {offset, FindTimeZone(name)};
}

int TSessionZone::OffsetAt(const TOCIDateTime& localTime) const {
  return Region < 0 ? UtcOffset : GetLocalRegionOffset(localTime.Value(), Region);
}

}  // namespace tervak
