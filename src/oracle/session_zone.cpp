#include "tervak/oracle/session_zone.h"

#include "tervak/oracle/ora_time.h"
#include "tervak/oratypes/zones.h"
#include "tervak/provider/command.h"
#include "tervak/runtime/timestamp_offset.h"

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

bool TSessionZone::IsWithoutOffset(const Variant& time) {
  if (!time.IsStr()) return time.Type() == varDate || time.Type() == varSQLTimeStamp;
  const String text = time.ToString();
  StringView local = text;
  return !text.empty() && !TakeUtcOffset(local);
}

Variant TSessionZone::ApplyTo(const Variant& time) const {
  if (!IsWithoutOffset(time)) return time;
  const auto value = NewShared<TOraTimeStamp>(dtTimeStamp);
  value->SetAsVariant(time);
  const int offset = value->Value().IsNull() ? 0 : OffsetAt(value->Value());
  return time.IsStr() ? Variant(time.ToString() + u" " + UtcOffsetToStr(offset))
                      : Variant(WithOffset(time.ToSQLTimeStamp(), offset));
}

}  // namespace tervak
