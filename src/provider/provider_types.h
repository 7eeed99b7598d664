// What the classes of a provider and their users have in common: the property numbers and the small
// enumerations.
#pragma once

#include "tervak/runtime/exceptions.h"
#include "tervak/runtime/variant.h"

namespace tervak {

// One numbering serves every provider object. SetProp(id, value) and GetProp(id, value) answer the ids that
// the class knows and fail an assertion, whose text is the id, for any other. An override handles its own ids
// and passes the rest to its base. Numbers from 1000 on belong to the provider.
enum TPropertyId : int {
  // Connection
  prUsername = 1,
  prPassword = 2,
  prServer = 3,
  prConnectionTimeout = 4,  // seconds
  prAutoCommit = 5,         // also command
  prConvertEOL = 16,
  prDisconnectedMode = 19,
  prIsolationLevel = 22,  // also transaction
  prDatabase = 24,
  prPort = 25,
  prMaxStringSize = 26,  // read only
  prEnableBCD = 27,      // also command
  prEnableFMTBCD = 28,   // also command
  prDefaultSortType = 34,
  prExtraOptionFlag = 47,
  prUseHttp = 50,
  prHttpUrl = 51,
  prHttpUsername = 52,
  prHttpPassword = 53,
  prHttpTrustServerCertificate = 54,
  prProxyHostname = 55,
  prProxyPort = 56,
  prProxyUsername = 57,
  prProxyPassword = 58,
  prProxySocksVersion = 59,
  prProxyResolveDNS = 60,
  prUseSSL = 61,
  prSSLCA = 62,
  prSSLCert = 63,
  prSSLKey = 64,
  prSSLCipher = 65,
  prSSLIgnoreServerCertificateValidity = 66,
  prSSLIgnoreServerCertificateConstraints = 67,
  prSSLTrustServerCertificate = 68,
  prSSLIgnoreServerCertificateInsecurity = 69,
  prIPVersion = 80,
  prUseUnicode = 90,

  // Transaction
  prTransactionReadOnly = 23,

  // Command
  prParamCheck = 7,
  prSQLType = 8,            // read only: the statement's code
  prCompressBlobMode = 18,  // also record set, which passes it on
  prQuoteNames = 21,
  prIsStoredProc = 31,
  prFieldsAsString = 36,
  prPrefetchRows = 48,
  prCommandTimeout = 89,  // seconds
  prNonBlocking = 92,

  // Record set
  prUniDirectional = 10,
  prFetchRows = 11,
  prFetchAll = 12,
  prLongStrings = 14,
  prFlatBuffers = 15,
  prIndexFieldNames = 17,
  prReadOnly = 30,
  prExtendedFieldsInfo = 37,
  prDefaultValues = 38,
  prFieldOrigins = 39,  // a TFieldOrigins
  prEncryptedFields = 42,
  prOpenNext = 43,  // provider only
  prFullRefresh = 81,
  prSetFieldsReadOnly = 82,
  prKeyFields = 83,
  prUpdatingTable = 84,
  prInsertAllSetFields = 91,

  // Loader
  prResetValues = 95,

  // Dataset service
  prKeySequence = 85,
};

// What was under way when the connection was lost, in increasing order of weight.
enum TConnLostCause : uint8_t {
  clUnknown,
  clExecute,
  clOpen,
  clRefresh,
  clApply,
  clServiceQuery,
  clTransStart,
  clConnectionApply,
  clConnect
};

enum TCRIsolationLevel : uint8_t {
  ilReadCommitted,
  ilReadUnCommitted,
  ilRepeatableRead,
  ilIsolated,
  ilSnapshot,
  ilCustom
};

enum TCRTransactionAction : uint8_t { taCommit, taRollback };

// Ordered: callers compare with < and >.
enum TCursorState : uint8_t {
  csInactive,
  csOpen,
  csParsed,
  csPrepared,
  csBound,
  csExecuteFetchAll,
  csExecuting,
  csExecuted,
  csFetching,
  csFetchingAll,
  csFetched
};

enum TFieldOrigins : uint8_t { foNone, foField, foTableAndField, foTableAliasAndField };

[[noreturn]] void RaiseNotSupported();          // "Operation is not supported by the database"
[[noreturn]] void UnknownProperty(int propId);  // fails the assertion that names the id

}  // namespace tervak
