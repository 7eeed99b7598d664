#include "tervak/oracle/oci_connection.h"
#include "tervak/provider/option_table.h"
#include "tervak/runtime/text.h"

namespace tervak {

static void ParsePrecision(const String& text, int& precision, int& scale) {
  const size_t comma = text.find(u',');
  const int newPrecision = StrToInt(Trim(StringView(text).substr(0, comma)));
  scale = comma == String::npos ? 0 : StrToInt(Trim(StringView(text).substr(comma + 1)));
  precision = newPrecision;
}

bool TNumberPrecisions::SetProp(int propId, const Variant& value) {
  switch (propId) {
    case prPrecisionSmallint:
      Smallint = value.ToInt32();
      return true;
    case prPrecisionInteger:
      Integer = value.ToInt32();
      return true;
    case prPrecisionLargeint:
      LargeInt = value.ToInt32();
      return true;
    case prPrecisionFloat:
      Float = value.ToInt32();
      return true;
    case prPrecisionBCD:
      ParsePrecision(value.ToString(), BCD, BCDScale);
      return true;
    case prPrecisionFMTBCD:
      ParsePrecision(value.ToString(), FmtBCD, FmtBCDScale);
      return true;
    default:
      return false;
  }
}

using O = TOCIOptions;
static constexpr TOptionRow<O> Stored[] = {
    {prConnectionTimeout, &O::ConnectionTimeout},
    {prIPVersion, &O::IPVersion},
    {prUseUnicode, &O::UseUnicode},
    {prThreadSafety, &O::ThreadSafety},
    {prConnectMode, &O::ConnectMode},
    {prEnableIntegers, &O::EnableIntegers},
    {prEnableLargeint, &O::EnableLargeint},
    {prEnableNumbers, &O::EnableNumbers},
    {prEnableWideOraClob, &O::EnableWideOraClob},
    {prEnableSQLTimeStamp, &O::EnableSQLTimeStamp},
    {prIntervalAsString, &O::IntervalAsString},
    {prStatementCache, &O::StatementCache},
    {prStatementCacheSize, &O::StatementCacheSize},
    {prUnicodeAsNational, &O::UnicodeAsNational},
    {prInternalName, &O::InternalName},
    {prDisconnectMode, &O::DisconnectMode},
    {prDirect, &O::Direct},
    {prCharset, &O::Charset},
    {prCharLength, &O::CharLength},
    // These have an effect when they are set, and are read here.
    {prHomeName, &O::HomeName},
    {prSubscriptionPort, &O::SubscriptionPort},
    {prSchema, &O::Schema},
    {prClientIdentifier, &O::ClientIdentifier},
    {prOptimizerMode, &O::OptimizerMode},
};

static std::optional<TNlsParamType> NlsParamOf(int propId) {
  switch (propId) {
    case prDateLanguage:
      return nlsDateLanguage;
    case prDateFormat:
      return nlsDateFormat;
    case prNumericCharacters:
      return nlsNumericCharacters;
    case prTimeStampFormat:
      return nlsTimeStampFormat;
    case prTimeStampTZFormat:
      return nlsTimeStampTZFormat;
  }
  return std::nullopt;
}

// Sets the option and, when it had another value before, tells the server. What the server refuses is not kept.
template <class T, class Tell>
static void Change(T& option, T value, Tell tell) {
  if (option == value) return;
  std::swap(option, value);
  try {
    tell();
  } catch (...) {
    option = std::move(value);
    throw;
  }
}

bool TOCIConnection::SetProp(int propId, const Variant& value) {
  if (const auto nls = NlsParamOf(propId)) {
    SetNlsParam(*nls, value.ToString());
    return true;
  }
  switch (propId) {
    case prHomeName:
      if (value.ToString() != FOptions.HomeName) Disconnect();
      FOptions.HomeName = value.ToString();
      return true;
    case prUnicodeEnvironment:
      if (value.ToBoolean() != FUnicodeEnvironment) Disconnect();
      FUnicodeEnvironment = value.ToBoolean();
      return true;
    case prClientIdentifier:
      Change(FOptions.ClientIdentifier, value.ToString(), [&] {
        if (FConnected) SendClientIdentifier();
      });
      return true;
    case prOptimizerMode:
      Change(FOptions.OptimizerMode, value.ToInt32(), [&] {
        if (FConnected) SendOptimizerMode();
      });
      return true;
    case prSchema:
      Change(FOptions.Schema, value.ToString(), [&] {
        if (FConnected) SetCurrentSchema(String(FOptions.Schema));
      });
      return true;
    case prSSLServerCertDN:
      FSSLOptions.ServerCertDN = value.ToString();
      return true;
    case prSubscriptionPort:
      if (value.ToInt32() != FOptions.SubscriptionPort) Disconnect();
      FOptions.SubscriptionPort = value.ToInt32();
      return true;
    case prStatementCacheSize:
      Change(FOptions.StatementCacheSize, value.ToInt32(), [&] { SendStatementCacheSize(); });
      return true;
    case prUseOCI7:
      return true;
  }
  return FOptions.Precisions.SetProp(propId, value) ||
         SetOption<TOCIOptions>(Stored, FOptions, propId, value) || TCRConnection::SetProp(propId, value);
}

bool TOCIConnection::GetProp(int propId, Variant& value) {
  value.Clear();
  if (const auto nls = NlsParamOf(propId)) {
    value = GetNlsParam(*nls);
    return true;
  }
  switch (propId) {
    case prMaxStringSize:
      value = GetMaxStringSize();
      return true;
    case prUnicodeEnvironment:
      value = FUnicodeEnvironment;
      return true;
    case prSSLServerCertDN:
      value = FSSLOptions.ServerCertDN;
      return true;
  }
  return GetOption<TOCIOptions>(Stored, FOptions, propId, value) || TCRConnection::GetProp(propId, value);
}

}  // namespace tervak
