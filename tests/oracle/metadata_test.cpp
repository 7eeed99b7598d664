// Answers from the data dictionary: requests for metadata, and where the columns of a query come from.
#include "tervak/provider/metadata.h"
#include "oracle_fixture.h"
#include "tervak/oracle/oci_record_set.h"

namespace tervak {
namespace {

class OraMetaData : public TOracleTest {
 protected:
  void SetUp() override {
    TOracleTest::SetUp();
    if (std::exchange(Made, true)) return;
    Run(u"create table team (id number(4) primary key, name varchar2(20) default 'none')");
    Run(u"create table member (id number(4), team_id number(4) references team, constraint member_u unique "
        u"(team_id, id))");
    Run(u"create index member_i on member (id)");
    Run(u"create view both_v as select m.id from member m");
    Run(u"create synonym crew for team");
    Run(u"create public synonym people for scott.member");
    Run(u"create sequence counter");
    Run(u"create or replace function area (a number, b number) return number is begin return a * b; end;");
    Run(u"create or replace package tools is procedure clean; procedure clean (n number); function now "
        u"return date; "
        u"end;");
  }
  static void SetUpTestSuite() { TOracleTest::SetUpTestSuite(), Made = false; }

  // The given columns of the answer: a line each, "|" between them.
  std::string Read(const String& kind, const TStrings& restrictions, const String& columns) {
    const Own<TCRMetaData> metaData = Connection->GetMetaDataClass().Make();
    const Own<TMemData> rows = metaData->OpenMetaData(Connection.get(), nullptr, kind, restrictions);
    TStrings names;
    names.SetText(StringReplace(columns, u" ", u"\n"));
    String text;
    RecBufHolder record(*rows);
    for (rows->GetNextRecord(record); !rows->GetEOF(); rows->GetNextRecord(record)) {
      for (size_t i = 0; i < names.Count(); ++i)
        text += (i ? u"|" : u"") + rows->GetFieldAsVariant(rows->FieldByName(names[i]), record).ToString();
      text += u"\n";
    }
    return ToUtf8(text);
  }
  static inline bool Made = false;
};

TEST_F(OraMetaData, AnswersEveryKind) {
  const struct {
    const char16_t* Kind;
    TStrings Restrictions;
    const char16_t* Columns;
    const char* Expected;
  } cases[] = {
      {u"Tables",
       {u"SCOPE=local", u"TABLE_NAME=team"},
       u"TABLE_SCHEMA TABLE_NAME TABLE_TYPE",
       "SCOTT|TEAM|TABLE\n"},
      {u"tables", {u"TABLE_SCHEMA=SCOTT", u"TABLE_TYPE=view,synonym"}, u"TABLE_NAME", "BOTH_V\nCREW\n"},
      {u"tables", {u"TABLE_TYPE=cluster"}, u"TABLE_NAME", ""},
      {u"tables", {u"TABLE_NAME=it's"}, u"TABLE_NAME", ""},
      {u"columns",
       {u"TABLE_NAME=TEAM"},
       u"COLUMN_NAME POSITION DATA_TYPE DATA_PRECISION NULLABLE",
       "ID|1|NUMBER|4|0\nNAME|2|VARCHAR2||1\n"},
      {u"procedures",
       {u"SCOPE=LOCAL", u"PROCEDURE_PACKAGE=\"\""},
       u"PROCEDURE_NAME PROCEDURE_TYPE",
       "AREA|FUNCTION\n"},
      {u"procedures",
       {u"SCOPE=LOCAL"},
       u"PROCEDURE_PACKAGE PROCEDURE_NAME PROCEDURE_TYPE OVERLOAD",
       "TOOLS|CLEAN|PROCEDURE|1\nTOOLS|CLEAN|PROCEDURE|2\nTOOLS|NOW|FUNCTION|\n|AREA|FUNCTION|\n"},
      {u"procedures", {u"PROCEDURE_PACKAGE=TOOLS", u"PROCEDURE_TYPE=function"}, u"PROCEDURE_NAME", "NOW\n"},
      {u"procedureparameters",
       {u"PROCEDURE_NAME=AREA"},
       u"PARAMETER_NAME POSITION DIRECTION",
       "|0|OUT\nA|1|IN\nB|2|IN\n"},
      {u"indexes", {u"TABLE_NAME=MEMBER"}, u"INDEX_NAME UNIQUE", "MEMBER_I|0\nMEMBER_U|1\n"},
      {u"indexcolumns",
       {u"TABLE_NAME=MEMBER"},
       u"INDEX_NAME COLUMN_NAME COLUMN_POSITION DESCENDING",
       "MEMBER_I|ID|1|0\nMEMBER_U|TEAM_ID|1|0\nMEMBER_U|ID|2|0\n"},
      {u"indexcolumns", {u"TABLE_NAME=MEMBER", u"UNIQUE=1"}, u"COLUMN_NAME", "TEAM_ID\nID\n"},
      {u"constraints",
       {u"TABLE_NAME=MEMBER", u"CONSTRAINT_TYPE=unique"},
       u"CONSTRAINT_NAME CONSTRAINT_TYPE ENABLED",
       "MEMBER_U|UNIQUE|1\n"},
      {u"constraints", {u"TABLE_NAME=MEMBER", u"CONSTRAINT_TYPE=UNKNOWN"}, u"CONSTRAINT_NAME", ""},
      {u"constraints",
       {u"TABLE_NAME=MEMBER", u"CONSTRAINT_TYPE=unknown,unique"},
       u"CONSTRAINT_NAME",
       "MEMBER_U\n"},
      {u"constraintcolumns", {u"CONSTRAINT_NAME=MEMBER_U"}, u"COLUMN_NAME POSITION", "TEAM_ID|1\nID|2\n"},
      {u"users", {u"USER_NAME=scott"}, u"USER_NAME", "SCOTT\n"},
      {u"packages", {u"SCOPE=LOCAL"}, u"PACKAGE_NAME", "TOOLS\n"},
      {u"userdefinedtypes", {u"SCOPE=LOCAL"}, u"TYPE_NAME", ""},
      {u"sequences", {u"SCOPE=LOCAL"}, u"SEQUENCE_NAME", "COUNTER\n"},
      {u"synonyms", {u"SCOPE=LOCAL"}, u"SYNONYM_NAME", "CREW\n"},
      {u"restrictions",
       {u"METADATA_NAME=synonyms"},
       u"RESTRICTION_NAME",
       "SYNONYM_CATALOG\nSYNONYM_SCHEMA\nSYNONYM_NAME\n"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Read(c.Kind, c.Restrictions, c.Columns), c.Expected) << ToUtf8(c.Kind);
  EXPECT_THROW(Read(u"DataTypes", {}, u""), Exception);  // listed, but not there
}

// The current schema's objects come first, then PUBLIC's.
TEST_F(OraMetaData, PutsNearObjectsFirst) {
  const std::string all = Read(u"synonyms", {}, u"SYNONYM_SCHEMA");
  EXPECT_EQ(all, "SCOTT\nPUBLIC\n");
}

class ColumnOrigins : public OraMetaData {
 protected:
  // "field=table.column", separated by blanks; then the default value in brackets.
  std::string Origins(const String& sql, TFieldOrigins origins, bool defaults = false) {
    const Own<TCRRecordSet> data = TOCIRecordSetClass::Get().Make();
    data->SetConnection(Connection.get());
    data->SetProp(prFieldOrigins, int{origins});
    data->SetProp(prDefaultValues, defaults);
    data->SetProp(prExtendedFieldsInfo, true);
    data->SetCommandSQL(sql);
    data->Open();
    data->InitUpdatingTable();
    String text;
    for (const TFieldDesc* desc : data->Fields()) {
      const auto& field = static_cast<const TCRFieldDesc&>(*desc);
      text += (text.empty() ? u"" : u" ") + field.Name() + u"=" +
              (field.TableInfo ? field.TableInfo->TableName : u"?") + u"." + field.ActualName();
      if (defaults && !field.DefaultExpr.empty()) text += u"[" + Trim(field.DefaultExpr) + u"]";
    }
    return ToUtf8(text);
  }
};

TEST_F(ColumnOrigins, AreFoundInTheDictionary) {
  const struct {
    const char16_t* Query;
    const char* Expected;
    bool Defaults = false;
  } cases[] = {
      {u"select * from member, team", "ID=MEMBER.ID TEAM_ID=MEMBER.TEAM_ID ID_1=TEAM.ID NAME=TEAM.NAME"},
      {u"select * from team, member", "ID=TEAM.ID NAME=TEAM.NAME ID_1=MEMBER.ID TEAM_ID=MEMBER.TEAM_ID"},
      {u"select t.*, m.team_id x, 1 one from member m, team t",
       "ID=TEAM.ID NAME=TEAM.NAME X=MEMBER.TEAM_ID ONE=?.ONE"},
      {u"select name, team_id from crew, people", "NAME=CREW.NAME TEAM_ID=PEOPLE.TEAM_ID"},
      {u"select * from crew", "ID=CREW.ID NAME=CREW.NAME['none']", true},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Origins(c.Query, foTableAndField, c.Defaults), c.Expected) << ToUtf8(c.Query);
}

// One query for all local tables, and none about synonyms when nothing is left to explain.
TEST_F(ColumnOrigins, TakeFewQueries) {
  const auto count = [&](const char* view) {
    long queries = 0;
    for (const std::string& sql : Server->TakeStatements()) queries += sql.find(view) != std::string::npos;
    return queries;
  };
  Origins(u"select * from team, member", foTableAndField);
  EXPECT_EQ(count("sys.all_"), 1);
}

}  // namespace
}  // namespace tervak
