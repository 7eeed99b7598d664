// The numbers of Oracle's own options, on top of those of provider_types.h.
#pragma once

#include "tervak/provider/provider_types.h"

namespace tervak {

enum TOraPropertyId : int {
  // Connection. (*) matters to a client library only; Direct mode takes it and does without.
  prThreadSafety = 1002,
  prDateFormat = 1006,  // to prNumericCharacters: NLS parameters of the session
  prConnectMode = 1008,
  prCharLength = 1009,  // bytes of a character, 0 = those of the system's code page
  prEnableIntegers = 1011,
  prInternalName = 1012,  // (*)
  prCharset = 1015,
  prDateLanguage = 1016,
  prTimeStampFormat = 1017,
  prTimeStampTZFormat = 1018,
  prNumericCharacters = 1021,
  prEnableNumbers = 1022,
  prPrecisionInteger = 1024,  // also command, as the other precisions
  prPrecisionFloat = 1025,
  prDisconnectMode = 1027,
  prStatementCache = 1033,      // (*), also command
  prStatementCacheSize = 1034,  // (*)
  prHomeName = 1042,
  prDirect = 1043,
  prClientIdentifier = 1044,
  prOptimizerMode = 1045,
  prUseOCI7 = 1046,  // without effect: no client that can be loaded needs the old calls
  prSchema = 1047,
  prEnableSQLTimeStamp = 1048,
  prIntervalAsString = 1049,
  prPrecisionSmallint = 1050,
  prPrecisionLargeint = 1051,
  prPrecisionBCD = 1052,  // text: precision, comma, scale
  prPrecisionFMTBCD = 1053,
  prEnableLargeint = 1057,
  prUnicodeEnvironment = 1058,
  prEnableWideOraClob = 1060,
  prUnicodeAsNational = 1065,
  prSubscriptionPort = 1067,  // (*)
  prSSLServerCertDN = 1073,

  // Command
  prErrorOffset = 1004,
  prCacheLobs = 1010,
  prScrollableCursor = 1013,
  prStoreRowId = 1014,
  prRawAsString = 1019,
  prNumberAsString = 1020,
  prTimeStampAsString = 1101,  // YYYY-MM-DD HH24:MI:SS with the column's fraction digits and its zone
  prLocalTimeOffset = 1104,    // such text of a time WITH LOCAL TIME ZONE tells the session's
  prTemporaryLobUpdate = 1026,
  prCheckParamHasDefault = 1054,
  prUseDefaultDataTypes = 1056,
  prProcNamedParams = 1068,
  prPrefetchLobSize = 1070,

  // Record set
  prAutoClose = 1003,        // the cursor closes once every row is fetched
  prDeferredLobRead = 1007,  // LOBs are read when they are first needed
  prHideRowId = 1069,        // kept for the layers above
  prHasObjectFields = 1032,  // of any kind that IsObjectType tells; cannot be set

  // Of the layers above: pool, dataset service
  prPoolingType = 1102,
  prSequenceMode = 1103,

  // Loader
  prDirectPath = 1059,

  // Alerter; times in seconds
  prAlertTimeOut = 1061,
  prAlertInterval = 1062,
  prAlertEventType = 1063,  // a TOraEventType
  prAlertSelfEvents = 1064,

  // Transaction
  prInactiveTimeOut = 1028,
  prResumeTimeOut = 1029,
  prTransactionName = 1030,
  prResume = 1040,
  prRollbackSegment = 1041,
};

}  // namespace tervak
