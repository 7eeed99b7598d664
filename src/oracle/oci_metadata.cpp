#include "tervak/oracle/oci_metadata.h"

#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/oci_sql_info.h"

namespace tervak {

const TCRMetaDataClass::Record TOCIMetaData::Class{"TOCIMetaData", nullptr,
                                                   MakerOf<TOCIMetaData, TCRMetaData>};

// --- The kinds

// How a query's text takes the conditions: with a word in front or behind, unless there are none.
enum TConditionPlace { cpWhere, cpBeforeMore, cpAfterMore };

struct TOCIMetaData::TKind {
  struct TCondition {
    const char16_t *Column, *Restriction;
    bool WhenEmpty = false;
  };
  const char16_t* Name;                       // in lower case
  std::vector<const char16_t*> Restrictions;  // as listed; empty: the base's
  // The first is the owner of the objects, which SCOPE=LOCAL sets.
  std::vector<TCondition> Conditions;
  const char16_t *SchemaOrder, *Order;
  TConditionPlace Place;
  const char16_t* Query;  // takes the conditions, the types when there are any, and the order
};

const TOCIMetaData::TKind* TOCIMetaData::FindKind(StringView name) {
  static const auto& kinds = *new std::vector<TKind>{
      {u"tables",
       {},
       {{u"OWNER", u"TABLE_SCHEMA"}, {u"OBJECT_NAME", u"TABLE_NAME"}},
       u"OWNER",
       u"OWNER, OBJECT_NAME",
       cpBeforeMore,
       uR"(SELECT '' TABLE_CATALOG, OWNER TABLE_SCHEMA, OBJECT_NAME TABLE_NAME, OBJECT_TYPE TABLE_TYPE,
                  CREATED, LAST_DDL_TIME
           FROM SYS.ALL_OBJECTS
           WHERE %s OBJECT_TYPE IN (%s)
           ORDER BY %s)"},
      {u"columns",
       {},
       {{u"OWNER", u"TABLE_SCHEMA"}, {u"TABLE_NAME", u"TABLE_NAME"}, {u"COLUMN_NAME", u"COLUMN_NAME"}},
       u"OWNER",
       u"OWNER, TABLE_NAME, COLUMN_ID",
       cpWhere,
       uR"(SELECT '' TABLE_CATALOG, OWNER TABLE_SCHEMA, TABLE_NAME, COLUMN_NAME, COLUMN_ID POSITION,
                  DATA_TYPE, DATA_LENGTH, DATA_PRECISION, DATA_SCALE, DECODE(NULLABLE, 'Y', 1, 0) NULLABLE,
                  DATA_TYPE_MOD, DATA_TYPE_OWNER
           FROM SYS.ALL_TAB_COLUMNS %s
           ORDER BY %s)"},
      {u"procedures",
       {u"PROCEDURE_CATALOG", u"PROCEDURE_SCHEMA", u"PROCEDURE_PACKAGE", u"PROCEDURE_NAME",
        u"PROCEDURE_TYPE"},
       {{u"OWNER", u"PROCEDURE_SCHEMA"}, {u"OBJECT_NAME", u"PROCEDURE_NAME"}},
       u"PROCEDURE_SCHEMA",
       u"PROCEDURE_SCHEMA, PROCEDURE_PACKAGE, PROCEDURE_NAME",
       cpBeforeMore,
       nullptr},
      {u"procedureparameters",
       {u"PROCEDURE_CATALOG", u"PROCEDURE_SCHEMA", u"PROCEDURE_PACKAGE", u"PROCEDURE_NAME",
        u"PARAMETER_NAME"},
       {{u"OWNER", u"PROCEDURE_SCHEMA"},
        {u"PACKAGE_NAME", u"PROCEDURE_PACKAGE", true},
        {u"OBJECT_NAME", u"PROCEDURE_NAME"},
        {u"ARGUMENT_NAME", u"PARAMETER_NAME"}},
       u"OWNER",
       u"OWNER, OBJECT_NAME, OVERLOAD, POSITION",
       cpBeforeMore,
       uR"(SELECT '' PROCEDURE_CATALOG, OWNER PROCEDURE_SCHEMA, OBJECT_NAME PROCEDURE_NAME,
                  ARGUMENT_NAME PARAMETER_NAME, POSITION, IN_OUT DIRECTION, DATA_TYPE, DATA_LENGTH,
                  DATA_PRECISION, DATA_SCALE, TYPE_OWNER, TYPE_NAME, TYPE_SUBNAME, TYPE_LINK
           FROM SYS.ALL_ARGUMENTS
           WHERE %s DATA_LEVEL = 0 AND (ARGUMENT_NAME IS NOT NULL OR POSITION = 0)
           ORDER BY %s)"},
      {u"indexes",
       {},
       {{u"OWNER", u"INDEX_SCHEMA"},
        {u"TABLE_OWNER", u"TABLE_SCHEMA"},
        {u"TABLE_NAME", u"TABLE_NAME"},
        {u"INDEX_NAME", u"INDEX_NAME"}},
       u"OWNER",
       u"OWNER, TABLE_OWNER, TABLE_NAME, INDEX_NAME",
       cpWhere,
       uR"(SELECT '' TABLE_CATALOG, TABLE_OWNER TABLE_SCHEMA, TABLE_NAME, '' INDEX_CATALOG,
                  OWNER INDEX_SCHEMA, INDEX_NAME, DECODE(UNIQUENESS, 'UNIQUE', 1, 0) "UNIQUE", INDEX_TYPE,
                  TO_DATE(NULL) CREATED, TO_DATE(NULL) LAST_DDL_TIME, STATUS
           FROM SYS.ALL_INDEXES %s
           ORDER BY %s)"},
      {u"indexcolumns",
       {},
       {{u"IC.INDEX_OWNER", u"INDEX_SCHEMA"},
        {u"IC.TABLE_OWNER", u"TABLE_SCHEMA"},
        {u"IC.TABLE_NAME", u"TABLE_NAME"},
        {u"IC.INDEX_NAME", u"INDEX_NAME"}},
       u"IC.INDEX_OWNER",
       u"INDEX_OWNER, TABLE_OWNER, TABLE_NAME, INDEX_NAME, COLUMN_POSITION",
       cpWhere,
       uR"(SELECT '' TABLE_CATALOG, IC.TABLE_OWNER TABLE_SCHEMA, IC.TABLE_NAME, '' INDEX_CATALOG,
                  IC.INDEX_OWNER INDEX_SCHEMA, IC.INDEX_NAME, IC.COLUMN_NAME, IC.COLUMN_POSITION,
                  DECODE(IC.DESCEND, 'ASC', 0, 1) DESCENDING
           FROM SYS.ALL_IND_COLUMNS IC %s
           ORDER BY %s)"},
      {u"constraints",
       {},
       {{u"OWNER", u"TABLE_SCHEMA"},
        {u"TABLE_NAME", u"TABLE_NAME"},
        {u"CONSTRAINT_NAME", u"CONSTRAINT_NAME"}},
       u"OWNER",
       u"OWNER, TABLE_NAME, CONSTRAINT_NAME",
       cpWhere,
       uR"(SELECT '' TABLE_CATALOG, OWNER TABLE_SCHEMA, TABLE_NAME, CONSTRAINT_NAME,
                  DECODE(CONSTRAINT_TYPE, 'C', 'CHECK', 'P', 'PRIMARY KEY', 'U', 'UNIQUE',
                         'R', 'FOREIGN KEY', 'UNKNOWN') CONSTRAINT_TYPE,
                  '' INDEX_CATALOG, INDEX_OWNER INDEX_SCHEMA, INDEX_NAME, R_OWNER REFERRED_TABLE_OWNER,
                  R_CONSTRAINT_NAME REFERRED_CONSTRAINT_NAME, DECODE(STATUS, 'ENABLED', 1, 0) ENABLED
           FROM SYS.ALL_CONSTRAINTS %s
           ORDER BY %s)"},
      {u"constraintcolumns",
       {},
       {{u"AC.OWNER", u"TABLE_SCHEMA"},
        {u"AC.TABLE_NAME", u"TABLE_NAME"},
        {u"AC.CONSTRAINT_NAME", u"CONSTRAINT_NAME"},
        {u"ACC.COLUMN_NAME", u"COLUMN_NAME"}},
       u"AC.OWNER",
       u"AC.OWNER, AC.TABLE_NAME, AC.CONSTRAINT_NAME, ACC.POSITION",
       cpAfterMore,
       uR"(SELECT '' TABLE_CATALOG, AC.OWNER TABLE_SCHEMA, AC.TABLE_NAME TABLE_NAME,
                  AC.CONSTRAINT_NAME CONSTRAINT_NAME, ACC.COLUMN_NAME COLUMN_NAME, ACC.POSITION POSITION
           FROM SYS.ALL_CONSTRAINTS AC, SYS.ALL_CONS_COLUMNS ACC
           WHERE AC.CONSTRAINT_NAME = ACC.CONSTRAINT_NAME AND AC.OWNER = ACC.OWNER %s
           ORDER BY %s)"},
      {u"users",
       {u"USER_NAME"},
       {{u"USERNAME", u"USER_NAME"}},
       nullptr,
       u"USERNAME",
       cpWhere,
       uR"(SELECT USERNAME USER_NAME, CREATED
           FROM SYS.ALL_USERS %s
           ORDER BY %s)"},
      {u"packages",
       {u"PACKAGE_CATALOG", u"PACKAGE_SCHEMA", u"PACKAGE_NAME", u"CURRENT_SCHEMA"},
       {{u"OWNER", u"PACKAGE_SCHEMA"}, {u"OBJECT_NAME", u"PACKAGE_NAME"}},
       u"OWNER",
       u"OWNER, OBJECT_NAME",
       cpBeforeMore,
       uR"(SELECT '' PACKAGE_CATALOG, OWNER PACKAGE_SCHEMA, OBJECT_NAME PACKAGE_NAME, CREATED,
                  LAST_DDL_TIME, STATUS
           FROM SYS.ALL_OBJECTS
           WHERE %s OBJECT_TYPE = 'PACKAGE'
           ORDER BY %s)"},
      {u"userdefinedtypes",
       {u"TYPE_CATALOG", u"TYPE_SCHEMA", u"TYPE_NAME"},
       {{u"OWNER", u"TYPE_SCHEMA"}, {u"OBJECT_NAME", u"TYPE_NAME"}},
       u"OWNER",
       u"OWNER, OBJECT_NAME",
       cpBeforeMore,
       uR"(SELECT '' TYPE_CATALOG, OWNER TYPE_SCHEMA, OBJECT_NAME TYPE_NAME, CREATED, LAST_DDL_TIME, STATUS
           FROM SYS.ALL_OBJECTS
           WHERE %s OBJECT_TYPE = 'TYPE'
           ORDER BY %s)"},
      {u"sequences",
       {u"SEQUENCE_CATALOG", u"SEQUENCE_SCHEMA", u"SEQUENCE_NAME"},
       {{u"OWNER", u"SEQUENCE_SCHEMA"}, {u"OBJECT_NAME", u"SEQUENCE_NAME"}},
       u"OWNER",
       u"OWNER, OBJECT_NAME",
       cpBeforeMore,
       uR"(SELECT '' SEQUENCE_CATALOG, OWNER SEQUENCE_SCHEMA, OBJECT_NAME SEQUENCE_NAME, CREATED,
                  LAST_DDL_TIME
           FROM SYS.ALL_OBJECTS
           WHERE %s OBJECT_TYPE IN ('SEQUENCE')
           ORDER BY %s)"},
      {u"synonyms",
       {u"SYNONYM_CATALOG", u"SYNONYM_SCHEMA", u"SYNONYM_NAME"},
       {{u"OWNER", u"SYNONYM_SCHEMA"}, {u"OBJECT_NAME", u"SYNONYM_NAME"}},
       u"OWNER",
       u"OWNER, OBJECT_NAME",
       cpBeforeMore,
       uR"(SELECT '' SYNONYM_CATALOG, OWNER SYNONYM_SCHEMA, OBJECT_NAME SYNONYM_NAME, CREATED, LAST_DDL_TIME
           FROM SYS.ALL_OBJECTS
           WHERE %s OBJECT_TYPE IN ('SYNONYM')
           ORDER BY %s)"},
  };
  for (const TKind& kind : kinds)
    if (name == kind.Name) return &kind;
  return nullptr;
}

void TOCIMetaData::GetMetaDataKindsList(TStrings& list) const {
  TCRMetaData::GetMetaDataKindsList(list);
  for (const char16_t* kind :
       {u"DataTypes", u"Users", u"UserDefinedTypes", u"Packages", u"Sequences", u"Synonyms"})
    list.Add(kind);
}

void TOCIMetaData::GetRestrictionNames(TStrings& list, const String& kind) const {
  const TKind* const found = FindKind(kind);
  if (!found || found->Restrictions.empty()) return TCRMetaData::GetRestrictionNames(list, kind);
  list.Clear();
  for (const char16_t* name : found->Restrictions) list.Add(name);
}

// --- Queries

Own<TCRRecordSet> TOCIMetaData::CreateResultSet() {
  Own<TCRRecordSet> data = TOCIRecordSetClass::Get().Make();
  data->GetCommand().SetProp(prPrecisionInteger, 39);
  data->GetCommand().SetProp(prUseDefaultDataTypes, true);
  return data;
}

TOCIConnection& TOCIMetaData::Connection() {
  return static_cast<TOCIRecordSet&>(ResultSet()).Command().Connection();
}

TMemData& TOCIMetaData::Open(const String& sql) {
  ResultSet().SetCommandSQL(sql);
  ResultSet().Open();
  return ResultSet();
}

struct TOCIMetaData::TConditions {
  String Where, Order;
};

TOCIMetaData::TConditions TOCIMetaData::GetConditions(const TKind& kind, const TStrings& restrictions) {
  TConditions result;
  const auto value = [&](const char16_t* name) { return Trim(restrictions.Value(name)); };
  const bool isLocal = kind.SchemaOrder && SameText(value(u"SCOPE"), u"LOCAL");
  for (const TKind::TCondition& condition : kind.Conditions) {
    const bool isOwner = &condition == &kind.Conditions.front();
    AddWhere(result.Where, condition.Column,
             isOwner && isLocal ? Connection().GetCachedSchema() : value(condition.Restriction),
             condition.WhenEmpty);
  }
  if (kind.SchemaOrder && !isLocal && value(kind.Conditions.front().Restriction).empty()) {
    const String schema = OracleSQLInfo().UnQuote(Connection().GetCachedSchema());
    result.Order = Format(u"DECODE(%s, %s, 0, 'PUBLIC', 1, 2), ", kind.SchemaOrder, QuotedStr(schema));
  }
  result.Order += kind.Order;
  return result;
}

static String Placed(TConditionPlace place, const String& where) {
  if (where.empty()) return {};
  return place == cpWhere ? u"WHERE " + where : place == cpAfterMore ? u"AND " + where : where + u" AND ";
}

TMemData& TOCIMetaData::GetMetaData(const String& kindName, const TStrings& restrictions) {
  const TKind* const kind = FindKind(kindName);
  if (kindName == u"procedures") return GetProcedures(restrictions);
  if (kindName == u"indexcolumns")
    if (const String unique = Trim(restrictions.Value(u"UNIQUE")); unique == u"0" || unique == u"1")
      return GetIndexColumns(restrictions);
  if (!kind || !kind->Query) return TCRMetaData::GetMetaData(kindName, restrictions);
  TConditions conditions = GetConditions(*kind, restrictions);
  if (kindName == u"tables")
    return Open(Format(kind->Query, Placed(kind->Place, conditions.Where),
                       TypesList(restrictions, u"TABLE_TYPE", {u"TABLE", u"VIEW", u"SYNONYM"}),
                       conditions.Order));
  if (kindName == u"constraints") {
    const String types = ConstraintTypes(restrictions);
    if (!types.empty()) conditions.Where += (conditions.Where.empty() ? u"" : u" AND ") + types;
  }
  return Open(Format(kind->Query, Placed(kind->Place, conditions.Where), conditions.Order));
}

String TOCIMetaData::TypesList(const TStrings& restrictions, const char16_t* name,
                               std::initializer_list<StringView> allowed) {
  const std::vector<bool> selected = ParseTypesList(restrictions.Value(name), allowed);
  String list;
  for (size_t i = 0; i < allowed.size(); ++i)
    if (selected[i]) list += (list.empty() ? u"" : u", ") + QuotedStr(allowed.begin()[i]);
  return list.empty() ? u"''" : list;
}

// UNKNOWN stands for every type without a name here.
String TOCIMetaData::ConstraintTypes(const TStrings& restrictions) {
  const std::vector<bool> selected =
      ParseTypesList(restrictions.Value(u"CONSTRAINT_TYPE"),
                     {u"CHECK", u"PRIMARY KEY", u"UNIQUE", u"FOREIGN KEY", u"UNKNOWN"});
  const bool unknown = selected.back();
  String list;
  for (size_t i = 0; i < 4; ++i)
    if (selected[i] != unknown) list += (list.empty() ? u"'" : u", '") + String(1, u"CPUR"[i]) + u"'";
  if (list.empty()) return unknown ? u"" : u"0 = 1";
  return (unknown ? u"NOT CONSTRAINT_TYPE IN (" : u"CONSTRAINT_TYPE IN (") + list + u")";
}

TMemData& TOCIMetaData::GetProcedures(const TStrings& restrictions) {
  const TKind& kind = *FindKind(u"procedures");
  const TConditions conditions = GetConditions(kind, restrictions);
  const String package = Trim(restrictions.Value(u"PROCEDURE_PACKAGE"));
  const bool onlyStandalone = package == u"\"\"";
  String sql;
  if (package.empty() || onlyStandalone)
    sql = Format(
        uR"(SELECT '' PROCEDURE_CATALOG, OWNER PROCEDURE_SCHEMA, OBJECT_NAME PROCEDURE_NAME,
                   OBJECT_TYPE PROCEDURE_TYPE, '' PROCEDURE_PACKAGE, CREATED, LAST_DDL_TIME, STATUS,
                   NULL OVERLOAD
            FROM SYS.ALL_OBJECTS
            WHERE %s OBJECT_TYPE IN (%s))",
        Placed(kind.Place, conditions.Where),
        TypesList(restrictions, u"PROCEDURE_TYPE", {u"PROCEDURE", u"FUNCTION"}));
  if (!onlyStandalone) {
    if (!sql.empty()) sql += u"\nUNION ALL\n";
    // Servers from 11 on may have no arguments for a procedure without parameters; older ones have a row for it, and
    // do not tell overloads apart in ALL_PROCEDURES.
    const char16_t* const withoutParameters = Connection().GetOracleVersion() < 11000 ? u"" : uR"(
                        UNION ALL
                        SELECT OWNER, OBJECT_NAME, PROCEDURE_NAME, OVERLOAD, 1
                        FROM SYS.ALL_PROCEDURES
                        WHERE OBJECT_TYPE = 'PACKAGE' AND PROCEDURE_NAME IS NOT NULL)";
    String where = conditions.Where;
    if (package.empty())
      where += where.empty() ? u"PACKAGE_NAME is not NULL" : u" AND PACKAGE_NAME is not NULL";
    else
      AddWhere(where, u"PACKAGE_NAME", package);
    // A function's result has the position 0.
    const std::vector<bool> types =
        ParseTypesList(restrictions.Value(u"PROCEDURE_TYPE"), {u"PROCEDURE", u"FUNCTION"});
    const char16_t* const filter = types[0] && types[1] ? u""
                                   : types[0]           ? u"WHERE POSITION = 1"
                                   : types[1]           ? u"WHERE POSITION = 0"
                                                        : u"WHERE 1 = 0";
    sql += Format(
        uR"(SELECT '' PROCEDURE_CATALOG, OWNER PROCEDURE_SCHEMA, OBJECT_NAME PROCEDURE_NAME,
                   DECODE(POSITION, 0, 'FUNCTION', 'PROCEDURE') PROCEDURE_TYPE,
                   PACKAGE_NAME PROCEDURE_PACKAGE, TO_DATE(NULL) CREATED, TO_DATE(NULL) LAST_DDL_TIME,
                   '' STATUS, OVERLOAD
            FROM (SELECT OWNER, PACKAGE_NAME, OBJECT_NAME, OVERLOAD, MIN(POSITION) POSITION
                  FROM (SELECT OWNER, PACKAGE_NAME, OBJECT_NAME, OVERLOAD, POSITION
                        FROM SYS.ALL_ARGUMENTS
                        WHERE DATA_LEVEL = 0%s)
                  WHERE %s
                  GROUP BY OWNER, PACKAGE_NAME, OBJECT_NAME, OVERLOAD)
            %s)",
        withoutParameters, where, filter);
  }
  return Open(u"SELECT * FROM (" + sql + u")\nORDER BY " + conditions.Order);
}

// With UNIQUE=1 or 0: the indexes of keys first.
TMemData& TOCIMetaData::GetIndexColumns(const TStrings& restrictions) {
  TKind kind = *FindKind(u"indexcolumns");
  kind.Order =
      u"DECODE(C.CONSTRAINT_TYPE, 'P', 1, 'U', 2, 3), IC.INDEX_OWNER, IC.TABLE_OWNER, IC.TABLE_NAME, "
      u"IC.INDEX_NAME, IC.COLUMN_POSITION";
  TConditions conditions = GetConditions(kind, restrictions);
  const bool unique = Trim(restrictions.Value(u"UNIQUE")) == u"1";
  AddWhere(conditions.Where, u"I.UNIQUENESS", unique ? u"UNIQUE" : u"NONUNIQUE");
  return Open(
      Format(uR"(SELECT '' TABLE_CATALOG, IC.TABLE_OWNER TABLE_SCHEMA, IC.TABLE_NAME, '' INDEX_CATALOG,
                 IC.INDEX_OWNER INDEX_SCHEMA, IC.INDEX_NAME, IC.COLUMN_NAME, IC.COLUMN_POSITION,
                 DECODE(IC.DESCEND, 'ASC', 0, 1) DESCENDING
          FROM SYS.ALL_IND_COLUMNS IC, SYS.ALL_INDEXES I, SYS.ALL_CONSTRAINTS C
          WHERE %s AND I.OWNER = IC.INDEX_OWNER AND I.INDEX_NAME = IC.INDEX_NAME AND
                C.TABLE_NAME (+) = IC.TABLE_NAME AND C.INDEX_NAME (+) = IC.INDEX_NAME AND
                C.OWNER (+) = IC.TABLE_OWNER
          ORDER BY %s)",
             conditions.Where, conditions.Order));
}

}  // namespace tervak
