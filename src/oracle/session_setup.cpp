// What a connection tells a new session, and what it asks of the server.
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_sql_info.h"
#include "tervak/oracle/safe_names.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/oci_text.h"

namespace tervak {

struct TInternalParam {
  TDataTypeCode DataType;
  TParamDirection Direction;
  int Size = 0;
  Variant Value = {};
};

// Runs a statement of the connection's own. The parameters are those of the text, in their order.
TCRConnection::TInternalCommand TOCIConnection::ExecuteSQL(const String& sql,
                                                           std::initializer_list<TInternalParam> params) {
  TInternalCommand command = GetInternalCommand();
  command->SetSQL(sql);
  Assert(command->Params.Count() == static_cast<int>(params.size()), "Wrong number of parameters");
  int index = 0;
  for (const TInternalParam& param : params) {
    TParamDesc& desc = command->Params[index++];
    desc.SetDataType(param.DataType);
    desc.SetParamType(param.Direction);
    desc.SetSize(param.Size);
    if (!param.Value.IsEmpty()) desc.SetValue(param.Value);
  }
  command->Execute();
  return command;
}

void TOCIConnection::SetUpSession() {
  for (int i = nlsDateLanguage; i <= nlsTimeStampTZFormat; ++i)
    if (FNlsParams[i].IsUserDefined) SendNlsParam(static_cast<TNlsParamType>(i));
  SendOptimizerMode();
  if (!FOptions.Schema.empty()) SetCurrentSchema(FOptions.Schema);
}

void TOCIConnection::CheckConnected() const {
  if (!FConnected) throw Exception(u"Operation is not allowed when the connection is closed");
}

// --- NLS parameters, length of characters

void TOCIConnection::SendNlsParam(TNlsParamType param) {
  static constexpr const char16_t* names[] = {u"NLS_DATE_LANGUAGE", u"NLS_DATE_FORMAT",
                                              u"NLS_NUMERIC_CHARACTERS", u"NLS_TIMESTAMP_FORMAT",
                                              u"NLS_TIMESTAMP_TZ_FORMAT"};
  if (FConnected)
    ExecuteSQL(Format(u"ALTER SESSION SET %s=%s", names[param], QuotedStr(FNlsParams[param].Value)));
}

void TOCIConnection::SetNlsParam(TNlsParamType param, const String& value) {
  TNlsParam& current = FNlsParams[param];
  if (value == current.Value) return;
  const TNlsParam old = std::exchange(current, {value, !value.empty()});
  try {
    if (current.IsUserDefined) SendNlsParam(param);
  } catch (...) {
    current = old;
    throw;
  }
}

String TOCIConnection::GetNlsParam(TNlsParamType param) {
  if (FNlsParams[param].Value.empty()) ReadNlsParams();
  return FNlsParams[param].Value;
}

void TOCIConnection::ReadNlsParams() {
  if (!FConnected) return;
  const TInternalParam text{dtString, pdOutput, 64};  // as the view has them
  try {
    const TInternalCommand command = ExecuteSQL(
        uR"(declare
  cursor NlsParamsCursor is SELECT * FROM nls_session_parameters;
begin
  for NlsRecord in NlsParamsCursor loop
    if NlsRecord.parameter = 'NLS_DATE_LANGUAGE' then
      :NlsDateLanguage := NlsRecord.value;
    elsif NlsRecord.parameter = 'NLS_DATE_FORMAT' then
      :NlsDateFormat := NlsRecord.value;
    elsif NlsRecord.parameter = 'NLS_NUMERIC_CHARACTERS' then
      :NlsNumericCharacters := NlsRecord.value;
    elsif NlsRecord.parameter = 'NLS_TIMESTAMP_FORMAT' then
      :NlsTimeStampFormat := NlsRecord.value;
    elsif NlsRecord.parameter = 'NLS_TIMESTAMP_TZ_FORMAT' then
      :NlsTimeStampTZFormat := NlsRecord.value;
    end if;
  end loop;
end;)",
        {text, text, text, text, text});
    for (int i = nlsDateLanguage; i <= nlsTimeStampTZFormat; ++i)
      FNlsParams[i].Value = command->Params[i].GetValue().ToString();
  } catch (const EFailOver&) {
    throw;
  } catch (const Exception&) {
    // A session that may not ask works all the same.
  }
}

int TOCIConnection::GetCharLength() const {
  return FOptions.CharLength ? FOptions.CharLength : GetMaxCharLength(SystemCharsetId());
}

// --- Optimizer, client identifier

void TOCIConnection::SendOptimizerMode() {
  static constexpr const char16_t* goals[] = {nullptr,          u"FIRST_ROWS_1000", u"FIRST_ROWS_100",
                                              u"FIRST_ROWS_10", u"FIRST_ROWS_1",    u"FIRST_ROWS",
                                              u"ALL_ROWS",      u"CHOOSE",          u"RULE"};
  const int mode = FOptions.OptimizerMode;
  Assert(mode >= omDefault && mode <= omRule, "Unknown optimizer mode");
  if (mode != omDefault) ExecuteSQL(u"ALTER SESSION SET OPTIMIZER_MODE = " + String(goals[mode]));
}

void TOCIConnection::SendClientIdentifier() {
  const String& identifier = FOptions.ClientIdentifier;
  if (TrimLeft(identifier).starts_with(u':'))
    throw Exception(u"The first character of the ClientIdentifier should not be ':'");
  try {
    ExecuteSQL(u"BEGIN DBMS_SESSION.SET_IDENTIFIER(:a); END;",
               {{dtString, pdInput, static_cast<int>(AnsiLength(identifier)), identifier}});
  } catch (const EOraError& error) {
    if (error.ErrorCode != 6550) throw;
    throw EOraError(6550, u"Please execute GRANT EXECUTE ON DBMS_SESSION TO " + FUsername + u" as SYS\r\r" +
                              error.Message());
  }
}

// --- Schema and user

void TOCIConnection::SetCurrentSchema(const String& name) {
  CheckConnected();
  // Kept as it is sent: a name that needs its quotes has them at the next connect, too.
  const String schema = name.empty() ? OracleSQLInfo().QuoteIfNeed(GetDefaultSchema()) : SafeIdentifier(name);
  try {
    ExecuteSQL(u"ALTER SESSION SET CURRENT_SCHEMA = " + schema);
  } catch (const EOraError& error) {
    if (error.ErrorCode != 1435) throw;
    EOraError missing(1435, u"Schema does not exist\n");
    missing.Component = Component;
    throw missing;
  }
  FOptions.Schema = name.empty() ? String() : schema;
  FCachedSchema.clear();
  FSchemaChanged = false;
}

String TOCIConnection::GetCurrentSchema() {
  CheckConnected();
  const auto command = ExecuteSQL(u"begin :Result := SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA'); end;",
                                  {{dtString, pdOutput, 128}});
  return OracleSQLInfo().QuoteIfNeed(command->Params[0].GetValue().ToString());
}

String TOCIConnection::GetCurrentUser() {
  CheckConnected();
  const auto command = ExecuteSQL(u"begin :Result := SYS_CONTEXT('USERENV', 'SESSION_USER'); end;",
                                  {{dtString, pdOutput, 128}});
  return OracleSQLInfo().QuoteIfNeed(command->Params[0].GetValue().ToString());
}

String TOCIConnection::GetDefaultSchema() const {
  const int mode = FOptions.ConnectMode;
  if (mode != cmNormal && mode != cmSysASM) return u"SYS";
  return OracleSQLInfo().NormalizeName(FUsername, false, true);
}

String TOCIConnection::GetCachedSchema() {
  if (FCachedSchema.empty())
    FCachedSchema = FOptions.Schema.empty() || FSchemaChanged
                        ? GetCurrentSchema()
                        : OracleSQLInfo().NormalizeName(FOptions.Schema, false, false);
  return FCachedSchema;
}

String TOCIConnection::GetCachedUser() {
  if (FCachedUser.empty()) FCachedUser = GetCurrentUser();
  return FCachedUser;
}

// --- Version

String TOCIConnection::GetServerVersionFull() {
  if (FOracleVersionFull.empty() && FConnected) {
    char16_t buffer[255] = {};
    const auto size = static_cast<uint32_t>(std::size(buffer)) * GetOCICharSize(FSvcCtx->UnicodeEnv());
    Check(CallServer(*FSvcCtx, [&] {
      return FSvcCtx->OCI8().OCIServerVersion(FSvcCtx->hOCISvcCtx(), FSvcCtx->hOCIError(), buffer, size,
                                              OCI_HTYPE_SVCCTX);
    }));
    FOracleVersionFull = OCITextToString(buffer, FSvcCtx->UnicodeEnv());
  }
  return FOracleVersionFull;
}

// "... Release 19.0.0.0.0 - Production": from the number before the first point to the next blank.
static String ExtractServerVersion(const String& banner) {
  const size_t point = banner.find(u'.');
  if (point == 0 || point == String::npos) return {};
  const auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
  const size_t start = point > 1 && isDigit(banner[point - 2]) ? point - 2 : point - 1;
  const size_t end = banner.find(u' ', start);
  return end == String::npos ? String() : banner.substr(start, end - start);
}

String TOCIConnection::GetServerVersion() { return ExtractServerVersion(GetServerVersionFull()); }

int TOCIConnection::GetOracleVersion() {
  if (FOracleVersion == 0) FOracleVersion = OCIVersionToNumber(GetServerVersion());
  return FOracleVersion;
}

String TOCIConnection::GetClientVersion() {
  if (FOptions.Direct) return u"9.2.0.0.0";
  return GetHome().Version();
}

// --- Keys

String TOCIConnection::GetDBKeyList(const String& tableName) {
  TSQLObjectInfo table;
  const TOCISQLInfo& sqlInfo = OracleSQLInfo();
  sqlInfo.SplitObjectName(tableName, table);
  const String owner =
      sqlInfo.NormalizeName(table.Schema.empty() ? FCachedSchema : table.Schema, false, true);
  const auto command = ExecuteSQL(
      uR"(DECLARE
  T_OWNER VARCHAR2(128);
  T_NAME VARCHAR2(128);
  OLD_INDEX_OWNER VARCHAR2(128) := NULL;
  OLD_INDEX_NAME VARCHAR2(128) := NULL;
  FOUND NUMBER;
BEGIN
  :KEY_LIST := NULL;
  IF :TABLE_OWNER IS NULL THEN
    :TABLE_OWNER := SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA');
  END IF;
  T_OWNER := :TABLE_OWNER;
  T_NAME := :TABLE_NAME;
  FOR SYNONYMS IN 0 .. 9 LOOP
    FOR cc IN (
      SELECT /*+ RULE */ cc.COLUMN_NAME
      FROM ALL_CONSTRAINTS c, ALL_CONS_COLUMNS cc
      WHERE c.OWNER = T_OWNER AND c.TABLE_NAME = T_NAME AND c.CONSTRAINT_TYPE = 'P' AND
            c.OWNER = cc.OWNER AND c.CONSTRAINT_NAME = cc.CONSTRAINT_NAME
      ORDER BY cc.POSITION
    ) LOOP
      IF :KEY_LIST IS NULL THEN
        :KEY_LIST := cc.COLUMN_NAME;
      ELSE
        :KEY_LIST := :KEY_LIST || ';' || cc.COLUMN_NAME;
      END IF;
    END LOOP;
    IF :KEY_LIST IS NOT NULL THEN
      RETURN;
    END IF;
    FOR ic IN (
      SELECT /*+ RULE */ ic.INDEX_OWNER, ic.INDEX_NAME, ic.COLUMN_NAME
      FROM ALL_INDEXES i, ALL_IND_COLUMNS ic
      WHERE i.TABLE_OWNER = T_OWNER AND i.TABLE_NAME = T_NAME AND i.UNIQUENESS = 'UNIQUE' AND
            i.OWNER = ic.INDEX_OWNER AND i.INDEX_NAME = ic.INDEX_NAME
      ORDER BY DECODE(IC.INDEX_OWNER, T_OWNER, 1, 'PUBLIC', 2, 3),
               IC.INDEX_OWNER, IC.TABLE_OWNER, IC.TABLE_NAME, IC.INDEX_NAME, IC.COLUMN_POSITION
    ) LOOP
      IF (OLD_INDEX_OWNER IS NULL) AND (OLD_INDEX_NAME IS NULL) THEN
        :KEY_LIST := ic.COLUMN_NAME;
      ELSE
        IF (OLD_INDEX_OWNER != ic.INDEX_OWNER) OR (OLD_INDEX_NAME != ic.INDEX_NAME) THEN
          EXIT;
        END IF;
        :KEY_LIST := :KEY_LIST || ';' || ic.COLUMN_NAME;
      END IF;
      OLD_INDEX_OWNER := ic.INDEX_OWNER;
      OLD_INDEX_NAME := ic.INDEX_NAME;
    END LOOP;
    IF :KEY_LIST IS NOT NULL THEN
      RETURN;
    END IF;
    SELECT COUNT(*) INTO FOUND FROM ALL_OBJECTS
    WHERE OWNER = T_OWNER AND OBJECT_NAME = T_NAME AND OBJECT_TYPE IN ('TABLE', 'VIEW');
    IF FOUND > 0 THEN
      RETURN;
    END IF;
    FOR s IN (
      SELECT TABLE_OWNER, TABLE_NAME, DB_LINK
      FROM ALL_SYNONYMS
      WHERE SYNONYM_NAME = T_NAME AND OWNER IN (T_OWNER, 'PUBLIC')
      ORDER BY DECODE(OWNER, 'PUBLIC', 1, 0)
    ) LOOP
      IF s.DB_LINK IS NOT NULL THEN
        RETURN;
      END IF;
      T_OWNER := s.TABLE_OWNER;
      T_NAME := s.TABLE_NAME;
      FOUND := 1;
      EXIT;
    END LOOP;
    IF FOUND = 0 THEN
      RETURN;
    END IF;
  END LOOP;
END;)",
      {{dtString, pdOutput, 32 * 129},  // columns of a key, and the longest name with its ";"
       {dtString, pdInputOutput, 129, owner.empty() ? Variant::Null() : Variant(owner)},
       {dtString, pdInput, 129, sqlInfo.NormalizeName(table.Name, false, true)}});
  if (owner.empty()) FCachedSchema = sqlInfo.QuoteIfNeed(command->Params[1].GetValue().ToString());
  return command->Params[0].GetValue().ToString();
}

}  // namespace tervak
