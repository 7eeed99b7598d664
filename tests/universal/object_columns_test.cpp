// Datasets over tables with objects and XML.
#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_object.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

TEST_F(TUniversalTest, ObjectsAreFieldsAndXmlIsText) {
  for (const char16_t* sql :
       {u"create type place_t as object (street varchar2(30), plan xmltype, town varchar2(20))",
        u"create type words_t as varray(2) of varchar2(10)",
        u"create table houses (id number(4) primary key, place place_t, words words_t, doc xmltype)",
        u"insert into houses values (1, place_t('Elm Street', null, 'X'), words_t('a', 'b'), "
        u"xmltype('<a>€</a>'))",
        u"insert into houses values (2, null, null, null)"}) {
    Statement.SetSQL(sql);
    Statement.Execute();
  }
  EXPECT_EQ(Rows(u"select id, place, words, doc from houses order by id"),
            u"1,Elm Street,,X,a,b,<a>€</a>;2,,,,,,");

  Query.SetSQL(u"select id, doc from houses order by id");
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"doc").SetAsString(u"<b/>");
  Query.Post();
  Query.Close();
  EXPECT_EQ(Rows(u"select doc from houses order by id"), u"<b/>;");
}

TEST_F(TUniversalTest, ParametersHoldObjects) {
  for (const char16_t* sql : {u"create type spot_t as object (x number(4), name varchar2(10))",
                              u"create table spots (id number(4), spot spot_t)"}) {
    Statement.SetSQL(sql);
    Statement.Execute();
  }
  Statement.SetSQL(u"insert into spots values (1, :p)");
  TDAParam& param = Statement.ParamByName(u"p");
  param.SetDataType(ftADT);
  param.ParamType = ptInput;
  auto* const spot = dynamic_cast<TOraObject*>(param.GetParamObject());
  ASSERT_NE(spot, nullptr);
  EXPECT_TRUE(param.IsNull());
  spot->AllocObject(u"SPOT_T");
  spot->SetIsNull(false);
  spot->WriteString(u"NAME", u"corner");
  EXPECT_FALSE(param.IsNull());
  Statement.Execute();
  EXPECT_EQ(Rows(u"select id, spot from spots"), u"1,,corner");
}

TEST_F(TUniversalTest, RefsStopNoQuery) {
  for (const char* sql :
       {"create type row_t as object (id number(4))", "create table row_table of row_t",
        "create type link_t as object (id number(4), target ref row_t, note varchar2(5))",
        "create type refs_t as table of ref row_t",
        "create table links (l link_t, r ref row_t, all_refs refs_t)", "insert into row_table values (1)",
        "insert into links select link_t(7, ref(t), 'x'), ref(t), refs_t(ref(t)) from row_table t",
        "insert into links values (null, null, null)"})
    Server->Execute(sql);
  Query.SetSQL(u"select * from links");
  Query.Open();
  const String digits = Query.FieldByName(u"R").AsString();
  EXPECT_EQ(digits.size(), 72u);
  EXPECT_EQ(Query.FieldByName(u"L.ID").AsString(), u"7");
  EXPECT_EQ(Query.FieldByName(u"L.TARGET").AsString(), digits);
  EXPECT_EQ(Query.FieldByName(u"L.NOTE").AsString(), u"x");
  Query.Next();
  EXPECT_TRUE(Query.FieldByName(u"R").IsNull());
  EXPECT_TRUE(Query.FieldByName(u"L.ID").IsNull());
}

TEST_F(TUniversalTest, FilesAndAnyDataAreRead) {
  Server->Execute("create table papers (id number(4) primary key, f bfile, a sys.anydata)");
  Server->Execute("insert into papers values (1, null, sys.anydata.convertnumber(12.5))");
  Server->Execute(
      "insert into papers values (2, bfilename('D', 'none'), sys.anydata.convertvarchar2('word'))");
  Server->Execute("insert into papers values (3, null, null)");
  EXPECT_EQ(Rows(u"select id, f, a from papers order by id"), u"1,,12.5;2,,word;3,,");
  Query.SetSQL(u"select id, f, a from papers order by id");
  Query.Open();
  Query.Append();
  Query.FieldByName(u"id").SetAsString(u"4");
  Query.Post();
  Query.Close();
  EXPECT_EQ(Rows(u"select id, f, a from papers where id > 3"), u"4,,");
  Connection.Options.SetDisconnectedMode(true);  // the session ends before they are read
  EXPECT_EQ(Rows(u"select id, f, a from papers where id < 3 order by id"), u"1,,12.5;2,,word");
  Query.DataTypeMap().AddRule(u"F", ftString, 10);
  EXPECT_EQ(Rows(u"select id, f, a from papers where id = 2"), u"2,,word");
}

TEST_F(TUniversalTest, AnyDataOfEveryKindHasAText) {
  for (const char* sql : {"create type cave_t as object (x number)",
                          "create table finds (id number(4) primary key, a sys.anydata)",
                          "insert into finds values (1, sys.anydata.convertobject(cave_t(1)))",
                          "insert into finds values (2, sys.anydata.convertnumber(5))",
                          "insert into finds values (3, sys.anydata.convertvarchar2('word'))"})
    Server->Execute(sql);
  EXPECT_EQ(Rows(u"select id, a from finds order by id"), u"1,(SCOTT.CAVE_T);2,5;3,word");
  Query.SetSQL(u"select id, a from finds order by id");
  Query.Open();
  Query.SetFiltered(true);
  for (const auto& [filter, count] : std::initializer_list<std::pair<const char16_t*, int>>{
           {u"a = 'word'", 1}, {u"a = '5'", 1}, {u"a = 5", 1}, {u"a > 4", 1}, {u"a <> 'word'", 2}}) {
    Query.SetFilter(filter);
    EXPECT_EQ(Query.GetRecordCount(), count) << ToUtf8(filter);
  }
  Query.SetFiltered(false);
  EXPECT_EQ(MessageOf([&] { Query.SetIndexFieldNames(u"A"); }), u"Values of type ANYDATA cannot be compared");
}

TEST_F(TUniversalTest, ProceduresByNameTakeObjectsTablesAndXml) {
  for (const char* sql :
       {"create type part_t as object (id number(9), note clob)", "create type parts_t as table of part_t",
        "create procedure fit(p in out part_t, l parts_t, x in out xmltype, n out nvarchar2, a in out "
        "sys.anydata) is begin n := 'Ω'; "
        "end;"})
    Server->Execute(sql);
  Statement.InternalCreateProcCall(u"fit", true);
  auto part = [&]() -> TOraObject& {
    return dynamic_cast<TOraObject&>(*Statement.ParamByName(u"p").GetParamObject());
  };
  part().WriteInteger(u"ID", 5);
  part().ReadObject<TOraLob>(u"NOTE").SetAsWideString(u"a note");
  Statement.ParamByName(u"x").SetAsString(u"<a/>");
  Statement.ParamByName(u"a").SetValue(2.5);
  for (int i = 0; i < 2; ++i) {
    Statement.Execute();
    EXPECT_TRUE(Statement.Command()->Params[3].GetNational());
    EXPECT_EQ(part().ReadObject<TOraLob>(u"NOTE").GetAsWideString(), u"a note");
    EXPECT_EQ(Statement.ParamByName(u"x").AsString(), u"<a/>");
    EXPECT_EQ(Statement.ParamByName(u"n").AsString(), u"Ω");
    EXPECT_EQ(Statement.ParamByName(u"a").AsString(), u"2.5");
    EXPECT_EQ(Statement.Command()->Params[2].GetDataType(), dtXML);
  }
}

TEST_F(TUniversalTest, AttributesAreDescribedAsColumnsAre) {
  for (const char* sql :
       {"create type thing_t as object (a sys.anydata, f bfile, d xmltype, g raw(16), note varchar2(10))",
        "create table thing_box (id number(4) primary key, t thing_t)",
        "insert into thing_box values (1, thing_t(sys.anydata.convertnumber(5), null, xmltype('<a/>'), "
        "hextoraw('00112233445566778899AABBCCDDEEFF'), '12'))"})
    Server->Execute(sql);
  Query.DataTypeMap().AddRule(u"G", ftGuid);
  Query.DataTypeMap().AddDBTypeRule(odVarchar2, -1, -1, -1, -1, ftInteger);
  Query.SetSQL(u"select id, t from thing_box");
  Query.Open();
  const auto field = [&](const char16_t* name) -> TField& { return Query.FieldByName(name); };
  EXPECT_EQ(field(u"T.A").AsString(), u"5");
  EXPECT_EQ(field(u"T.D").AsString(), u"<a/>");
  EXPECT_EQ(field(u"T.NOTE").DataType(), ftInteger);
  EXPECT_EQ(field(u"T.G").AsString(), u"{00112233-4455-6677-8899-AABBCCDDEEFF}");
  Query.Edit();
  for (const char16_t* name : {u"T.A", u"T.F"})
    EXPECT_EQ(MessageOf([&] { field(name).SetAsString(u"x"); }),
              u"Field '" + String(name) + u"' cannot be modified");
  field(u"T.D").SetAsString(u"<b/>");
  field(u"T.G").SetAsString(u"{11112233-4455-6677-8899-AABBCCDDEEFF}");
  Query.Post();
  Query.Close();
  Query.Open();
  EXPECT_EQ(field(u"T.D").AsString(), u"<b/>");
  EXPECT_EQ(field(u"T.G").AsString(), u"{11112233-4455-6677-8899-AABBCCDDEEFF}");
  EXPECT_EQ(field(u"T.A").AsString(), u"5");
  Query.Edit();
  field(u"T.D").Clear();
  Query.Cancel();
  EXPECT_EQ(field(u"T.D").AsString(), u"<b/>");
}

// An attribute has the name of another column.
TEST_F(TUniversalTest, ARefreshedRecordKeepsItsObjects) {
  for (const char* sql :
       {"create type few_t as varray(2) of number", "create type holder_t as object (v few_t, id number(4))",
        "create table held (id number(4) primary key, v few_t, o holder_t)",
        "insert into held values (1, few_t(1, 2), holder_t(few_t(7, 8), 9))"})
    Server->Execute(sql);
  Query.SetSQL(u"select id, v, o from held");
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"O.V[1]").SetAsString(u"5");
  Query.Post();
  Query.RefreshRecord();
  String row;
  for (TField* field : Query.Fields()) row += field->AsString() + u",";
  EXPECT_EQ(row, u"1,1,2,7,5,9,");
}

TEST_F(TUniversalTest, TimesAndIntervalsInObjectsAreFields) {
  for (const char* sql :
       {"create type moment_t as object (at timestamp(3), far timestamp with time zone, took interval day to "
        "second, born date)",
        "create type moments_t as varray(2) of moment_t",
        "create table events (id number(4) primary key, m moment_t, ms moments_t)",
        "insert into events values (1, moment_t(timestamp '2024-01-02 03:04:05.678', timestamp '2024-01-02 "
        "00:00:00 -08:00', interval '1 2:3:4.5' day to second, date '2024-01-02'), null)",
        "insert into events values (2, null, null)"})
    Server->Execute(sql);
  EXPECT_EQ(Rows(u"select m from events order by id"),
            u"2024-01-02 03:04:05.678,2024-01-02 -08:00,+01 02:03:04.500000,2024-01-02;,,,");
  const std::pair<const char16_t*, const char16_t*> values[] = {{u"M.AT", u"2024-02-29 10:00:00.125"},
                                                                {u"M.FAR", u"2024-02-29 10:00:00 +05:30"},
                                                                {u"M.TOOK", u"-02 00:00:01.000000"},
                                                                {u"MS[1].AT", u"2024-02-29"}};
  Query.SetSQL(u"select id, m, ms from events order by id");
  for (Query.Open(); !Query.Eof(); Query.Next()) {
    Query.Edit();
    for (const auto& [name, value] : values) Query.FieldByName(name).SetAsString(value);
    Query.Post();
  }
  Query.Close();
  for (Query.Open(); !Query.Eof(); Query.Next())
    for (const auto& [name, value] : values) EXPECT_EQ(Query.FieldByName(name).AsString(), value);
  Query.First();
  Query.Edit();
  Query.FieldByName(u"M.FAR").SetAsString(u"2024-02-29 10:00:00.000123 +05:30");
  Query.Post();
  EXPECT_EQ(Rows(u"select to_char(e.m.far, 'HH24:MI:SS.FF6 TZH:TZM') from events e where id = 1"),
            u"10:00:00.000123 +05:30");
}

TEST_F(TUniversalTest, LocalTimesInObjectsAreTheSessions) {
  for (const char16_t* sql :
       {u"create type local_t as object (t timestamp with local time zone)",
        u"create table locals (o local_t, a sys.anydata)", u"alter session set time_zone = '-09:30'",
        u"insert into locals values (local_t(timestamp '2024-03-01 05:00:00 +05:30'), "
        u"sys.anydata.converttimestampltz(timestamp '2024-03-01 05:00:00 +05:30'))"}) {
    Statement.SetSQL(sql);
    Statement.Execute();
  }
  EXPECT_EQ(Rows(u"select o, a from locals"), u"2024-02-29 14:00:00,2024-02-29 14:00:00");
  Query.SetSQL(u"select o, rowid from locals");
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"O.T").SetAsString(u"2024-02-29 18:30:00");
  Query.Post();
  EXPECT_EQ(Rows(u"select to_char(l.o.t at time zone '+00:00', 'DD HH24:MI') from locals l"), u"01 04:00");
  Connection.Disconnect();
  Connection.Options.SetDisconnectedMode(true);  // the session ends before they are read
  EXPECT_EQ(Rows(u"select o from locals"), Rows(u"select l.o.t from locals l"));
}

TEST_F(TUniversalTest, NumbersInObjectsKeepTheirDigitsAsText) {
  const String digits = u"12345678901234567890123456789012345678";
  for (const String& sql : {String(u"create type sum_t as object (n number, b binary_double, i number(*,0))"),
                            String(u"create type sums_t as varray(2) of number"),
                            String(u"create table sums (s sum_t, v sums_t)"),
                            u"insert into sums values (sum_t(" + digits + u", 0.5, " + digits +
                                u"), sums_t(" + digits + u", -.5))"}) {
    Statement.SetSQL(sql);
    Statement.Execute();
  }
  const String all = digits + u",0.5," + digits + u"," + digits + u",-0.5";
  EXPECT_EQ(Rows(u"select s, v from sums"), all);
  Query.DataTypeMap().AddDBTypeRule(odNumber, -1, -1, -1, -1, ftFMTBcd);
  EXPECT_EQ(Rows(u"select s, v from sums"), all);
  Query.DataTypeMap().Clear();
  Query.SetLocalUpdate(true);
  for (const bool exact : {true, false}) {
    Connection.Options.SetEnableFMTBCD(exact);
    EXPECT_EQ(Rows(u"select s, v from sums"), all);
    Query.Open();
    Query.Edit();
    Query.FieldByName(u"S.N").SetAsString(u"-" + digits);
    Query.Post();
    EXPECT_EQ(Query.FieldByName(u"S.N").AsString(), u"-" + digits);
    Query.Close();
  }
  Query.CheckRecordSet();
  Query.Command()->SetProp(prNumberAsString, true);
  EXPECT_EQ(Rows(u"select s, v from sums"), all);
  Query.SetSQL(u"select s, v from sums");
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"S.N").SetAsString(u"-" + digits);
  Query.Post();
  EXPECT_EQ(Query.FieldByName(u"S.N").AsString(), u"-" + digits);
}

}  // namespace
}  // namespace tervak
