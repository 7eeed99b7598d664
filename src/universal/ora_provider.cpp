#include "universal/ora_provider.h"

#include <algorithm>

#include "oracle/oci_command.h"
#include "oracle/oci_record_set.h"
#include "oracle/oci_transaction.h"
#include "oracle/ora_lob.h"
#include "oranet/ora_parser.h"
#include "universal/connection.h"
#include "universal/ora_connection_string.h"
#include "universal/ora_data_set_service.h"
#include "universal/ora_options.h"
#include "universal/ora_pool.h"
#include "universal/ora_script_processor.h"
#include "universal/ora_server_enumerator.h"
#include "universal/ora_sql_formatter.h"
#include "universal/params.h"

namespace tervak {

// --- Classes

TCRConnectionClass TOracleUniProvider::GetConnectionClass() const { return &TOCIConnection::Class; }

TCRConnectionPoolManager* TOracleUniProvider::GetConnectionPoolManager() const {
  return &TOraConnectionPoolManager::Get();
}

std::shared_ptr<TCRConnectionParameters> TOracleUniProvider::CreateConnectionParameters() const {
  return New<TOraConnectionParameters>();
}

Own<TCRServerEnumerator> TOracleUniProvider::CreateServerEnumerator() const {
  return New<TOraServerEnumerator>();
}

TConnectionStringBuilderClass TOracleUniProvider::GetConnectionStringClass() const {
  return &TOraConnectionStringBuilder::Class;
}

TSQLParserClass TOracleUniProvider::GetParserClass() const { return &TOraParser::Class; }

TDataSetServiceClass TOracleUniProvider::GetDataSetServiceClass() const { return &TOraDataSetService::Class; }

TDAScriptProcessorClass TOracleUniProvider::GetScriptProcessorClass() const {
  return &TOraScriptProcessor::Class;
}

const TFieldTypeMap& TOracleUniProvider::GetFieldTypeMap() const {
  static const TOraFieldTypeMap map;
  return map;
}

std::unique_ptr<TUniSqlFormatter> TOracleUniProvider::CreateSqlFormatter() const {
  return std::make_unique<TOraSqlFormatter>();
}

TFieldClass TOracleUniProvider::GetFieldClass(TFieldType type, TDataTypeCode dataType) const {
  if (type != ftOraClob) return {};
  return DefaultFieldClass(dataType == dtWideOraClob ? ftWideMemo : ftMemo);
}

// --- Value objects of parameters

Ref<TSharedObject> TOracleUniProvider::CreateParamObject(const TDAParam& param, bool isUnicode) const {
  switch (param.DataType()) {
    case ftCursor:
      return NewShared<TOraCursor>();
    case ftOraBlob:
      return NewShared<TOraLob>(nullptr, ltBlob, false);
    case ftOraClob:
      return NewShared<TOraLob>(nullptr, param.National ? ltNClob : ltClob, isUnicode);
    default:
      return TUniProvider::CreateParamObject(param, isUnicode);
  }
}

bool TOracleUniProvider::IsParamObject(const TDAParam& param, const TSharedObject& object) const {
  switch (param.DataType()) {
    case ftCursor:
      return IsExactly<TOraCursor>(object);
    case ftOraBlob:
    case ftOraClob:
      return IsExactly<TOraLob>(object);
    default:
      return TUniProvider::IsParamObject(param, object);
  }
}

bool TOracleUniProvider::NeedBlobUnicode(TDAParam& param) const {
  if (param.DataType() != ftOraClob) return TUniProvider::NeedBlobUnicode(param);
  const TUniConnection* connection = static_cast<TUniParam&>(param).GetConnection();
  const auto* session =
      connection ? dynamic_cast<const TOCIConnection*>(connection->InternalConnection()) : nullptr;
  return session && session->SvcCtx() && session->SvcCtx()->UnicodeEnv();
}

// --- Options

void TOracleUniProvider::SetObjectProps(TObject& object, const TStrings& options) const {
  if (IsExactly<TOCIConnection>(object)) {
    auto& connection = static_cast<TOCIConnection&>(object);
    connection.SetProp(prEnableSQLTimeStamp, true);
    connection.SetProp(prIntervalAsString, true);
  } else if (IsExactly<TOCICommand>(object)) {
    static_cast<TOCICommand&>(object).SetProp(prCheckParamHasDefault, false);
  }
  TUniProvider::SetObjectProps(object, options);
  if (IsExactly<TOCIConnection>(object)) UseNamedChannels(static_cast<TOCIConnection&>(object));
}

void TOracleUniProvider::CreateOptions(TOptionsKind kind, TOptionsList& options) {
  using TClasses = std::vector<TClassTest>;
  const auto text = [&](const TClasses& receivers, const char16_t* name, int propId,
                        const char16_t* value = u"") {
    options.Add(std::make_unique<TStringOption>(name, propId, receivers, String(value)));
  };
  const auto number = [&](const TClasses& receivers, const char16_t* name, int propId, int value) {
    options.Add(std::make_unique<TIntegerOption>(name, propId, receivers, value));
  };
  const auto flag = [&](const TClasses& receivers, const char16_t* name, int propId, bool value) {
    options.Add(std::make_unique<TBooleanOption>(name, propId, receivers, value));
  };
  const auto oneOf = [&](const TClasses& receivers, const char16_t* name, int propId,
                         std::span<const StringView> names, uint8_t value) {
    options.Add(std::make_unique<TEnumeratorOption>(name, propId, receivers, value, TEnumType{names}));
  };
  const TClasses connection{IsExactly<TOCIConnection>}, pooled{IsExactly<TOraConnectionParameters>},
      session{connection[0], pooled[0]}, home{connection[0], pooled[0], IsExactly<TOraServerEnumerator>},
      direct{connection[0], pooled[0], home[2], IsExactly<TOraConnectDialogService>},
      command{IsExactly<TOCICommand>}, recordSet{IsExactly<TOCIRecordSet>},
      service{IsExactly<TOraDataSetService>}, transaction{IsExactly<TOCITransaction>};

  switch (kind) {
    case okConnection:
      number(session, u"CharLength", prCharLength, 0);
      text(session, u"Charset", prCharset);
      flag(session, u"UseUnicode", prUseUnicode, false);
      flag(session, u"UnicodeEnvironment", prUnicodeEnvironment, false);
      flag(session, u"UseOCI7", prUseOCI7, false);
      oneOf(session, u"OptimizerMode", prOptimizerMode, OptimizerModeNames, omDefault);
      number(session, u"ConnectionTimeout", prConnectionTimeout, 0);
      flag(session, u"StatementCache", prStatementCache, false);
      number(session, u"StatementCacheSize", prStatementCacheSize, 20);
      text(session, u"ClientIdentifier", prClientIdentifier);
      flag(direct, u"Direct", prDirect, false);
      oneOf(session, u"IPVersion", prIPVersion, IPVersionNames, 0);
      oneOf(session, u"ConnectMode", prConnectMode, ConnectModeNames, cmNormal);
      text(home, u"HomeName", prHomeName);
      text(session, u"Schema", prSchema);
      oneOf(pooled, u"PoolingType", TOraConnectionParameters::prPoolingType, PoolingTypeNames, optLocal);
      text(session, u"DateFormat", prDateFormat);
      text(session, u"DateLanguage", prDateLanguage);
      flag(connection, u"EnableIntegers", prEnableIntegers, true);
      flag(connection, u"EnableLargeint", prEnableLargeint, false);
      number(connection, u"PrecisionSmallint", prPrecisionSmallint, 4);
      number(connection, u"PrecisionInteger", prPrecisionInteger, 9);
      number(connection, u"PrecisionLargeint", prPrecisionLargeint, 18);
      number(connection, u"PrecisionFloat", prPrecisionFloat, 0);
      text(connection, u"PrecisionBCD", prPrecisionBCD, u"14,4");
      text(connection, u"PrecisionFMTBCD", prPrecisionFMTBCD, u"39,39");
      flag(connection, u"ThreadSafety", prThreadSafety, true);
      text(session, u"SSLCipherList", prSSLCipher);
      text(session, u"SSLCACert", prSSLCA);
      text(session, u"SSLKey", prSSLKey);
      text(session, u"SSLCert", prSSLCert);
      text(session, u"SSLServerCertDN", prSSLServerCertDN);
      text(session, u"HttpUrl", prHttpUrl);
      text(session, u"HttpUsername", prHttpUsername);
      text(session, u"HttpPassword", prHttpPassword);
      flag(session, u"HttpTrustServerCertificate", prHttpTrustServerCertificate, false);
      text(session, u"ProxyHostname", prProxyHostname);
      number(session, u"ProxyPort", prProxyPort, 0);
      text(session, u"ProxyUsername", prProxyUsername);
      text(session, u"ProxyPassword", prProxyPassword);
      break;
    case okSQL:
      number(command, u"CommandTimeout", prCommandTimeout, 0);
      flag(command, u"NonBlocking", prNonBlocking, false);
      flag(command, u"StatementCache", prStatementCache, false);
      flag(command, u"TemporaryLobUpdate", prTemporaryLobUpdate, true);
      break;
    case okDataSet:
      flag(recordSet, u"AutoClose", prAutoClose, false);
      flag(command, u"CacheLobs", prCacheLobs, true);
      number(recordSet, u"CommandTimeout", prCommandTimeout, 0);
      flag(recordSet, u"DeferredLobRead", prDeferredLobRead, false);
      flag(recordSet, u"ExtendedFieldsInfo", prExtendedFieldsInfo, false);
      flag(recordSet, u"HideRowId", prHideRowId, true);
      flag(command, u"FieldsAsString", prFieldsAsString, false);
      flag(recordSet, u"FetchAll", prFetchAll, false);
      text(service, u"KeySequence", TOraDataSetService::prKeySequence);
      flag(command, u"NonBlocking", prNonBlocking, false);
      number(command, u"PrefetchLobSize", prPrefetchLobSize, 0);
      number(command, u"PrefetchRows", prPrefetchRows, 0);
      flag(command, u"ProcNamedParams", prProcNamedParams, false);
      flag(command, u"RawAsString", prRawAsString, false);
      flag(command, u"ScrollableCursor", prScrollableCursor, false);
      oneOf(service, u"SequenceMode", TOraDataSetService::prSequenceMode, SequenceModeNames, smPost);
      flag(command, u"StatementCache", prStatementCache, false);
      flag(command, u"TemporaryLobUpdate", prTemporaryLobUpdate, true);
      break;
    case okTransaction:
      text(transaction, u"TransactionName", prTransactionName);
      break;
  }
}

}  // namespace tervak
