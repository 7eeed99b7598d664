#include "tervak/universal/ora_options.h"

#include "tervak/oracle/oci_connection.h"

namespace tervak {

namespace {

constexpr StringView kOptimizerModes[] = {u"omDefault",     u"omFirstRows1000", u"omFirstRows100",
                                          u"omFirstRows10", u"omFirstRows1",    u"omFirstRows",
                                          u"omAllRows",     u"omChoose",        u"omRule"};
constexpr StringView kIPVersions[] = {u"ivIPv4", u"ivIPv6", u"ivIPBoth"};
constexpr StringView kConnectModes[] = {u"cmNormal",    u"cmSysOper", u"cmSysDBA", u"cmSysASM",
                                        u"cmSysBackup", u"cmSysDG",   u"cmSysKM"};
constexpr StringView kPoolingTypes[] = {u"optLocal", u"optOCI", u"optMTS"};
constexpr StringView kSequenceModes[] = {u"smInsert", u"smPost"};

String Pair(int precision, int scale) { return IntToStr(precision) + u"," + IntToStr(scale); }

// In the order in which connection strings name them.
std::vector<TOraOption> ConnectionOptions() {
  constexpr int session = orConnection | orPool;
  const String none;
  const TOCIOptions d;  // has the defaults
  const TNumberPrecisions& p = d.Precisions;
  return {
      {u"Direct", prDirect, d.Direct, session | orServerList | orDialog, u"Direct", 4},
      {{}, prServer, none, 0, u"Data Source;Server", 3},
      {u"HomeName", prHomeName, d.HomeName, session | orServerList, u"Home Name;HomeName;Home"},
      {{}, cpHost, none, 0, u"Host"},
      {{}, cpPort, String(u"1521"), 0, u"Port"},
      {u"IPVersion", prIPVersion, d.IPVersion, session, u"IP Version;IPVersion", 2, kIPVersions},
      {{}, cpServiceName, none, 0, u"Service Name;ServiceName"},
      {{}, cpSID, none, 0, u"SID"},
      {{}, prUsername, none, 0, u"User ID;User;UID;User Name;UserName"},
      {{}, prPassword, none, 0, u"Password;PWD"},
      {u"ConnectMode", prConnectMode, d.ConnectMode, session, u"Connect Mode;ConnectMode", 2, kConnectModes},
      {u"Schema", prSchema, d.Schema, session, u"Schema"},
      {u"Charset", prCharset, d.Charset, session, u"Character Set;CharacterSet;Charset"},
      {u"ConnectionTimeout", prConnectionTimeout, d.ConnectionTimeout, session,
       u"Connection Timeout;ConnectionTimeout;Connect Timeout;ConnectTimeout"},
      {u"UseUnicode", prUseUnicode, d.UseUnicode, session, u"Use Unicode;UseUnicode"},
      {u"UnicodeEnvironment", prUnicodeEnvironment, false, session,
       u"Unicode Environment;UnicodeEnvironment"},
      {u"SSLCACert", prSSLCA, none, session, u"SSL CA Cert;SSL CACert"},
      {u"SSLCert", prSSLCert, none, session, u"SSL Cert"},
      {u"SSLKey", prSSLKey, none, session, u"SSL Key"},
      {u"SSLCipherList", prSSLCipher, none, session,
       u"SSL Cipher List;SSL Cipher;SSL Chipher List;SSL CipherList;SSL ChipherList"},
      {u"SSLServerCertDN", prSSLServerCertDN, none, session,
       u"SSL ServerCertDN;SSL Server CertDN;SSL Server Cert DN;SSLServerCertDN"},
      {u"HttpUrl", prHttpUrl, none, session, u"Http Url"},
      {u"HttpUsername", prHttpUsername, none, session, u"Http User Name;Http Username"},
      {u"HttpPassword", prHttpPassword, none, session, u"Http Password"},
      {u"HttpTrustServerCertificate", prHttpTrustServerCertificate, false, session,
       u"Http Trust Server Certificate;HttpTrustServerCertificate"},
      {u"ProxyHostname", prProxyHostname, none, session, u"Proxy Host Name;Proxy Hostname"},
      {u"ProxyPort", prProxyPort, 0, session, u"Proxy Port"},
      {u"ProxyUsername", prProxyUsername, none, session, u"Proxy User Name;Proxy Username"},
      {u"ProxyPassword", prProxyPassword, none, session, u"Proxy Password"},

      {u"CharLength", prCharLength, d.CharLength, session},
      {u"UseOCI7", prUseOCI7, false, session},
      {u"OptimizerMode", prOptimizerMode, d.OptimizerMode, session, {}, 2, kOptimizerModes},
      {u"StatementCache", prStatementCache, d.StatementCache, session},
      {u"StatementCacheSize", prStatementCacheSize, d.StatementCacheSize, session},
      {u"ClientIdentifier", prClientIdentifier, d.ClientIdentifier, session},
      {u"PoolingType", prPoolingType, 0, orPool, {}, 2, kPoolingTypes},
      {u"DateFormat", prDateFormat, none, session},
      {u"DateLanguage", prDateLanguage, none, session},
      {u"EnableIntegers", prEnableIntegers, d.EnableIntegers, orConnection},
      {u"EnableLargeint", prEnableLargeint, d.EnableLargeint, orConnection},
      {u"PrecisionSmallint", prPrecisionSmallint, p.Smallint, orConnection},
      {u"PrecisionInteger", prPrecisionInteger, p.Integer, orConnection},
      {u"PrecisionLargeint", prPrecisionLargeint, p.LargeInt, orConnection},
      {u"PrecisionFloat", prPrecisionFloat, p.Float, orConnection},
      {u"PrecisionBCD", prPrecisionBCD, Pair(p.BCD, p.BCDScale), orConnection},
      {u"PrecisionFMTBCD", prPrecisionFMTBCD, Pair(p.FmtBCD, p.FmtBCDScale), orConnection},
      {u"ThreadSafety", prThreadSafety, d.ThreadSafety, orConnection},
  };
}

std::vector<TOraOption> DataSetOptions() {
  return {
      {u"AutoClose", prAutoClose, false, orRecordSet},
      {u"CacheLobs", prCacheLobs, true, orCommand},
      {u"CommandTimeout", prCommandTimeout, 0, orRecordSet},
      {u"DeferredLobRead", prDeferredLobRead, false, orRecordSet},
      {u"ExtendedFieldsInfo", prExtendedFieldsInfo, false, orRecordSet, {}, 2, {}, true},
      {u"HideRowId", prHideRowId, true, orRecordSet},
      {u"FieldsAsString", prFieldsAsString, false, orCommand},
      {u"FetchAll", prFetchAll, false, orRecordSet, {}, 2, {}, true},
      {u"KeySequence", prKeySequence, String(), orService},
      {u"NonBlocking", prNonBlocking, false, orCommand, {}, 2, {}, true},
      {u"PrefetchLobSize", prPrefetchLobSize, 0, orCommand},
      {u"PrefetchRows", prPrefetchRows, 0, orCommand},
      {u"ProcNamedParams", prProcNamedParams, false, orCommand},
      {u"RawAsString", prRawAsString, false, orCommand},
      {u"ScrollableCursor", prScrollableCursor, false, orCommand},
      {u"SequenceMode", prSequenceMode, 1, orService, {}, 2, kSequenceModes},
      {u"StatementCache", prStatementCache, false, orCommand},
      {u"TemporaryLobUpdate", prTemporaryLobUpdate, true, orCommand},
  };
}

}  // namespace

const std::vector<TOraOption>& OraOptions(TOptionsKind kind) {
  static const auto& options = *new std::array<std::vector<TOraOption>, kOptionsKinds>{
      ConnectionOptions(),
      {{u"CommandTimeout", prCommandTimeout, 0, orCommand},
       {u"NonBlocking", prNonBlocking, false, orCommand, {}, 2, {}, true},
       {u"StatementCache", prStatementCache, false, orCommand},
       {u"TemporaryLobUpdate", prTemporaryLobUpdate, true, orCommand}},
      DataSetOptions(),
      {{u"TransactionName", prTransactionName, String(), orTransaction}},
      {{u"DirectPath", prDirectPath, true, orLoader},
       {u"QuoteNames", prQuoteNames, false, orLoader, {}, 2, {}, true}},
  };
  return options[kind];
}

}  // namespace tervak
