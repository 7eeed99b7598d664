// Records whose keys come first and whose other fields follow when they are read.
#include "tervak/runtime/hex.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

class TSmartFetchTest : public TUniversalTest {
 protected:
  void SetUp() override {
    Server->Execute("create table t (id number(4) primary key, name varchar2(60), c clob, n number)");
    for (int i = 1; i <= 30; ++i)
      Server->Execute("insert into t values (" + std::to_string(i) + ", rpad('name', 40, '" +
                      std::to_string(i % 10) + "'), 'text " + std::to_string(i) + "', " +
                      (i % 2 ? "null" : std::to_string(i * i)) + ")");
    Query.SetSQL(u"select * from t where id > :least order by id");
    Query.ParamByName(u"least").SetAsInteger(0);
    Query.SetFetchRows(10);
    Query.SmartFetch.SetEnabled(true);
  }
  void TearDown() override {
    Query.Close();
    Connection.Disconnect();
    Server->Execute("drop table t");
  }
  size_t Queries() {  // sent since the last call
    size_t count = 0;
    for (const std::string& text : Server->TakeStatements()) count += text.starts_with("select");
    return count;
  }
  String Text() { return Query.FieldByName(u"C").AsString(); }
};

TEST_F(TSmartFetchTest, TheRestComesWithItsNeighbours) {
  Query.SmartFetch.SetPrefetchedFields(u"NAME");
  Query.Open();
  EXPECT_EQ(Query.GetRecordCount(), 30);
  Queries();
  int sum = 0;
  for (; !Query.Eof(); Query.Next()) sum += Query.FieldByName(u"ID").AsInteger();
  EXPECT_EQ(sum, 465);
  EXPECT_TRUE(Query.Locate(u"NAME", Query.FieldByName(u"NAME").Value()));
  EXPECT_EQ(Queries(), 0u);  // these fields are there

  for (const bool liveBlock : {true, false}) {
    Query.Close();
    Query.SmartFetch.SetLiveBlock(liveBlock);
    Query.Open();
    Queries();
    String numbers;
    for (int i = 1; !Query.Eof(); Query.Next(), ++i) {
      ASSERT_EQ(Text(), u"text " + IntToStr(i));
      numbers += Query.FieldByName(u"N").IsNull() ? u"-" : u"+";
    }
    EXPECT_EQ(numbers.substr(0, 6), u"-+-+-+");
    EXPECT_EQ(Queries(), 3u);
    EXPECT_EQ(Text(), u"text 30");
    Query.First();
    EXPECT_EQ(Text(), u"text 1");
    EXPECT_EQ(Queries(), liveBlock ? 1u : 0u);
  }
}

TEST_F(TSmartFetchTest, WhatIsGoneLeavesTheDataset) {
  Query.Open();
  Server->Execute("delete from t where id in (1, 2, 5, 30)");
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 3);
  EXPECT_EQ(Query.GetRecordCount(), 27);  // the last record was not looked for yet
  Query.Last();
  EXPECT_TRUE(Query.Eof());
  EXPECT_EQ(Text(), u"text 29");
  EXPECT_EQ(Query.GetRecordCount(), 26);
  Server->Execute("delete from t");
  Query.First();
  Query.MoveBy(14);
  EXPECT_EQ(Text(), u"");
}

TEST_F(TSmartFetchTest, RecordsAreEditedFilteredAndRefreshed) {
  Query.Open();
  Query.MoveBy(20);
  Query.Edit();
  Query.FieldByName(u"C").SetAsString(u"changed");
  Query.Post();
  Query.First();
  EXPECT_EQ(Text(), u"text 1");
  Query.MoveBy(20);
  EXPECT_EQ(Text(), u"changed");
  EXPECT_FALSE(Query.Locate(u"N", 5));  // this reads all the others
  Query.Edit();
  Query.FieldByName(u"C").SetAsString(u"again");
  Query.Post();
  EXPECT_EQ(Text(), u"again");
  EXPECT_EQ(Query.FieldByName(u"N").AsString(), u"");
  Query.SetFilter(u"N > 100");
  Query.SetFiltered(true);
  EXPECT_EQ(Query.GetRecordCount(), 10);
  Query.First();
  EXPECT_EQ(Text(), u"text 12");
  Query.SetFiltered(false);
  Query.Refresh();
  Query.RefreshRecord();  // of which only the key is here
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 12);
  Query.Append();
  Query.FieldByName(u"ID").SetValue(99);
  Query.Post();
  EXPECT_EQ(Query.GetRecordCount(), 31);
  Query.Delete();
  EXPECT_EQ(Text(), u"text 30");
}

TEST_F(TSmartFetchTest, ARefreshedRecordGoesToItsPlace) {
  Query.SmartFetch.SetLiveBlock(false);
  Query.SmartFetch.SetPrefetchedFields(u"NAME");
  Query.SetIndexFieldNames(u"NAME");
  Query.Open();
  Server->Execute("update t set name = 'z' where id = 1");
  Query.Locate(u"ID", 1);
  Query.RefreshRecord();
  Query.Last();
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 1);
}

TEST_F(TSmartFetchTest, OldValuesStayWhenTheBlockMovesOn) {
  Query.SetCachedUpdates(true);
  Query.Open();
  EXPECT_EQ(Text(), u"text 1");
  Query.Delete();
  Query.CommitUpdates();  // the next old values take the memory of the record that is gone
  Query.Edit();
  Query.FieldByName(u"NAME").SetAsString(u"changed");
  Query.Post();
  Query.Last();
  EXPECT_EQ(Text(), u"text 30");
  Query.First();
  Queries();
  EXPECT_EQ(Query.FieldByName(u"NAME").OldValue().ToString().substr(0, 4), u"name");
  Query.CommitUpdates();
  EXPECT_EQ(Queries(), 0u);  // nothing had to be read again
  EXPECT_EQ(Query.FieldByName(u"NAME").AsString(), u"changed");
}

TEST_F(TSmartFetchTest, CalculatedFieldsReadOnBehindADeletion) {
  Server->Execute("update t set name = rpad('long', 60, 'x')");
  for (const char16_t* name : {u"ID", u"NAME"}) {
    TField* const field = Query.Fields().Add(DefaultFieldClass(name[0] == 'I' ? ftInteger : ftString).Make());
    field->SetFieldName(name);
    field->SetSize(60);
  }
  TField* const field = Query.Fields().Add(New<TStringField>());
  field->SetFieldName(u"START");
  field->SetSize(4);
  field->FieldKind = fkCalculated;
  Query.OnCalcFields = [&](TDataSet& data) {
    field->SetAsString(data.FieldByName(u"NAME").AsString().substr(0, 4));
  };
  Query.SetFetchRows(1);  // so that the next record comes when it is calculated
  Query.Open();
  for (int i = 0; i < 5; ++i) Query.Delete();
  EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 6);
  EXPECT_EQ(field->AsString(), u"long");
}

// Its handler reads the record, and others, while values of records come and go.
TEST_F(TSmartFetchTest, CalculatedFieldsStayWhenTheBlockMovesOn) {
  for (const char16_t* name : {u"ID", u"NAME", u"NEXT"}) {
    TField* const field = Query.Fields().Add(DefaultFieldClass(name[0] == 'I' ? ftInteger : ftString).Make());
    field->SetFieldName(name);
    field->SetSize(60);
    if (String(name) == u"NEXT") field->FieldKind = fkCalculated;
  }
  Server->Execute("update t set name = rpad(id, 40, 'x')");
  Query.OnCalcFields = [&](TDataSet& data) {
    const String own = data.FieldByName(u"NAME").AsString();
    const Variant next = Query.Lookup(u"ID", data.FieldByName(u"ID").AsInteger() % 30 + 1, u"NAME");
    data.FieldByName(u"NEXT").SetAsString(own.substr(0, 2) + next.ToString().substr(0, 2));
  };
  Query.SetFetchRows(2);
  Query.SetCachedUpdates(true);
  Query.Open();
  for (int id = 10; id < 28; ++id) {
    ASSERT_TRUE(Query.Locate(u"ID", id));
    EXPECT_TRUE(id % 2 || Query.Lookup(u"NAME", u"nobody", u"ID").IsNull());
    EXPECT_TRUE(id % 3 || !Query.Locate(u"NAME", u"nobody"));
    Query.Edit();
    Query.FieldByName(u"NAME").SetAsString(String(40, u'y'));
    if (id % 4 < 2) {
      Query.Cancel();
    } else {
      Query.Post();
      Query.RevertRecord();
    }
    EXPECT_EQ(Query.FieldByName(u"NEXT").AsString(), IntToStr(id) + IntToStr(id + 1));
    Query.Append();
    Query.FieldByName(u"ID").SetValue(100);
    Query.FieldByName(u"NAME").SetAsString(String(40, u'z'));
    Query.Post();
    id % 2 ? Query.RevertRecord() : Query.CancelUpdates();
    EXPECT_EQ(Query.FieldByName(u"NAME").AsString(), u"30" + String(38, u'x'));
  }
}

TEST_F(TSmartFetchTest, OrdersMayNameTheSelectList) {
  const struct {
    const char16_t *Columns, *Order;
  } cases[] = {{u"name, id, n", u"2 desc"}, {u"name, id, n as no", u"nvl(n, 0), no, \"ID\" desc"}};
  for (const auto& c : cases) {
    Query.SetSQL(String(u"select ") + c.Columns + u" from t where id in (3, 5, 7) order by " + c.Order);
    Query.Open();
    EXPECT_EQ(Query.GetRecordCount(), 3);
    EXPECT_EQ(Query.FieldByName(u"ID").AsInteger(), 7) << ToUtf8(c.Order);
    Query.Close();
  }
  Query.SetSQL(u"select distinct id, n from t");
  EXPECT_EQ(MessageOf([&] { Query.Open(); }), u"A query with DISTINCT can't be read in the SmartFetch mode");
}

TEST_F(TSmartFetchTest, RefusesWhatDoesNotGoTogether) {
  EXPECT_EQ(MessageOf([&] { Query.Prepare(); }), u"Prepare can't be called in the SmartFetch mode");
  EXPECT_EQ(MessageOf([&] { Query.SetIndexFieldNames(u"N"); }),
            u"IndexFieldNames must be empty when LiveBlock is True in SmartFetch mode");
  Query.SmartFetch.SetPrefetchedFields(u"NOTHING");
  EXPECT_EQ(MessageOf([&] { Query.Open(); }), u"Field NOTHING not found");
  Query.SmartFetch.SetPrefetchedFields({});
  Query.SetSQL(u"select name from t");
  EXPECT_EQ(MessageOf([&] { Query.Open(); }), u"Key fields not found");
  for (const char16_t* sql :
       {u"select * from t union select * from t", u"begin open :c for select name from t; end;"}) {
    Query.SetSQL(sql);
    if (Query.Params().Count() > 0) Query.Params()[0].SetDataType(ftCursor);
    EXPECT_EQ(MessageOf([&] { Query.Open(); }), u"Only SELECT statement is allowed");
  }
  Query.SmartFetch.SetEnabled(false);
  Query.SetSQL(u"select name from t");
  Query.Open();
  EXPECT_EQ(Query.GetRecordCount(), 10);
}

// --- Beside a plain dataset

// Every type of column, with type rules and encryption on and off: the same values, and the same bytes in the
// table after an update that writes them all.
TEST_F(TUniversalTest, ASmartDataSetEqualsAPlainOne) {
  const struct {
    const char* Type;
    const char* Value;
    TFieldType Rule = ftUnknown;  // for the runs with rules
    int Length = -1;
  } columns[] = {
      {"number", "12345678901234567890123456789012345678", ftString, 40},
      {"number(20)", "12345678901234567891", ftString, 40},
      {"number(38)", "99999999999999999999999999999999999999", ftFMTBcd, 38},
      {"number(9)", "-77", ftLargeint},
      {"number(12,2)", "1234.5", ftWideString, 20},
      {"float(126)", "0.1234567890123456789"},
      {"binary_float", "1.5"},
      {"binary_double", "-2.25"},
      {"varchar2(300)", "'Größe'"},
      {"char(200)", "'fixed'"},
      {"nvarchar2(200)", "'ü€'"},
      {"varchar2(20)", "'42'", ftInteger},
      {"date", "date '2024-02-29'", ftString, 30},
      {"timestamp(6)", "timestamp '2024-02-29 13:45:59.123456'"},
      {"timestamp(9) with time zone", "timestamp '2024-02-29 13:45:59.123456789 +05:30'"},
      {"interval day to second", "interval '1 02:03:04.5' day to second"},
      {"interval year to month", "interval '2-3' year to month"},
      {"raw(100)", "hextoraw('00FF')"},
      {"clob", "'a text'"},
      {"nclob", "'ein größerer'"},
      {"blob", "hextoraw('0102')"},
  };
  std::string table = "create table mixed (id number(20) primary key", values, exact;
  for (size_t i = 0; i < std::size(columns); ++i) {
    table += ", c" + std::to_string(i) + " " + columns[i].Type;
    values += std::string(", ") + columns[i].Value;
    const std::string type = columns[i].Type, name = "c" + std::to_string(i);
    const char* const zone = type.ends_with("zone") ? " TZH:TZM" : "";
    exact += type.starts_with("number") || type.starts_with("float") ? ", to_char(" + name + ")"
             : type.starts_with("timestamp")
                 ? ", to_char(" + name + ", 'YYYY-MM-DD HH24:MI:SS.FF9" + zone + "')"
                 : ", " + name;
  }
  Server->Execute(table + ")");
  Made<TUniEncryptor> encryptor;
  encryptor.SetKey(Bytes(32, 7));
  encryptor.Searchable = true;  // so that equal values have equal bytes
  const auto all = [](TCustomDADataSet& dataSet) {
    String text;
    for (TField* field : dataSet.Fields()) {
      const Variant value = field->Value();
      text += IntToStr(field->DataType()) + u":" +
              (value.Type() == varByteArray ? FromUtf8(ToHex(value.ByteArray())) : value.ToString()) + u"; ";
    }
    return text;
  };
  for (int mode = 0; mode < 8; ++mode) {
    SCOPED_TRACE(mode);
    Connection.SpecificOptions.SetValue(u"UseUnicode", mode & 4 ? u"True" : u"False");
    const bool hasRules = mode & 1, isEncrypted = mode & 2;
    const String fields = u"C8, C9; C10; C17; C18; C19; C20";
    Made<TUniQuery> plain;
    plain.SetConnection(&Connection);
    plain.SetSQL(FromUtf8("select to_char(id)" + exact + " from mixed order by id"));
    const auto bytes = [&] {
      String text;
      for (plain.Open(); !plain.Eof(); plain.Next()) text += all(plain) + u"\r\n";
      plain.Close();
      return text;
    };
    String shown[2], stored[2];
    for (const bool smart : {false, true}) {
      SCOPED_TRACE(smart);
      Server->Execute("delete from mixed");
      for (const char* id : {"12345678901234567891", "12345678901234567892"})  // equal as doubles
        Server->Execute(std::string("insert into mixed values (") + id + values + ")");
      if (isEncrypted) Connection.EncryptTable(u"mixed", encryptor, fields);
      const String before = bytes();
      Made<TUniQuery> query;
      query.SetConnection(&Connection);
      query.SmartFetch.SetEnabled(smart);
      if (isEncrypted) {
        query.Encryption.SetEncryptor(&encryptor);
        query.Encryption.SetFields(fields);
      }
      for (size_t i = 0; hasRules && i < std::size(columns); ++i)
        if (columns[i].Rule != ftUnknown)
          query.DataTypeMap().AddRule(u"C" + IntToStr(static_cast<int>(i)), columns[i].Rule,
                                      columns[i].Length);
      query.SetSQL(u"select * from mixed order by id");
      query.Open();
      shown[smart] = all(query);
      query.Next();
      query.Options.UpdateAllFields = true;
      query.Edit();
      query.FieldByName(u"C3").SetValue(5);
      query.Post();
      query.RefreshRecord();
      EXPECT_EQ(query.FieldByName(u"C3").AsInteger(), 5);
      EXPECT_EQ(query.GetRecordCount(), 2);
      query.Close();
      stored[smart] = bytes();
      EXPECT_EQ(StringReplace(stored[smart], u":5;", u":-77;"), before);
    }
    EXPECT_EQ(shown[1], shown[0]);
    EXPECT_EQ(stored[1], stored[0]);
  }
  Connection.Disconnect();
  Server->Execute("drop table mixed");
}

// Neighbours that the program's own types cannot tell apart.
TEST_F(TUniversalTest, KeysKeepAllTheirDigits) {
  const std::pair<const char*, std::vector<const char*>> keys[] = {
      {"number(38)", {"12345678901234567890123456789012345678", "12345678901234567890123456789012345679"}},
      {"number", {"-0.12345678901234567891", "-0.12345678901234567892"}},
      {"timestamp(6)", {"timestamp '2024-02-29 13:45:59.123456'", "timestamp '2024-02-29 13:45:59.123457'"}},
      {"timestamp(6) with time zone",
       {"timestamp '2024-02-29 13:45:59.123456 +05:30'", "timestamp '2024-02-29 13:45:59.123457 -08:00'"}}};
  for (const auto& [type, values] : keys)
    for (const char* const mode : {"plain", "smart", "cached"}) {
      SCOPED_TRACE(std::string(type) + ", " + mode);
      const bool smart = mode == std::string("smart"), cached = mode == std::string("cached");
      const auto apply = [&] {
        if (cached) Query.ApplyUpdates(), Query.CommitUpdates();
      };
      Server->Execute(std::string("create table keyed (id ") + type + " primary key, v varchar2(10))");
      for (const char* value : values)
        Server->Execute(std::string("insert into keyed values (") + value + ", 'old')");
      Query.SmartFetch.SetEnabled(smart);
      Query.SetCachedUpdates(cached);
      Query.SetSQL(u"select * from keyed order by id");
      const String error = MessageOf([&] {
        Query.Open();
        Query.LockMode = lmPessimistic;
        Query.Last();
        Query.Edit();
        Query.FieldByName(u"V").SetAsString(u"new");
        Query.Post();
        apply();
        EXPECT_EQ(Query.FieldByName(u"V").AsString(), u"new");
        Server->Execute("update keyed set v = v || '!'");
        Query.RefreshRecord();
        EXPECT_EQ(Query.FieldByName(u"V").AsString(), u"new!");
        Query.First();
        Query.RefreshRecord();
        Query.Lock();
        Query.RefreshQuick(true);
        Query.First();
        EXPECT_EQ(Query.FieldByName(u"V").AsString(), u"old!");
        Query.Delete();
        apply();
        EXPECT_EQ(Query.GetRecordCount(), 1);
      });
      EXPECT_EQ(error, u"(nothing was raised)");
      Query.Close();
      Query.SetCachedUpdates(false);
      Query.LockMode = lmNone;
      Query.SmartFetch.SetEnabled(false);
      EXPECT_EQ(Rows(u"select v from keyed"), u"new!");
      Connection.Disconnect();
      Server->Execute("drop table keyed");
    }
}

// The filter by the master's value needs parts that are not there yet, while the records are read anew.
TEST_F(TSmartFetchTest, ADetailThatIsFilteredHereCanBeRefreshed) {
  Made<TUniQuery> master;
  master.SetConnection(&Connection);
  master.SetSQL(u"select deptno from dept order by deptno");
  master.Open();
  Made<TDataSource> source;
  source.SetDataSet(&master);
  Query.SmartFetch.SetEnabled(true);
  Query.SetFetchRows(3);
  Query.Options.SetLocalMasterDetail(true);
  Query.SetSQL(u"select * from emp order by empno");
  Query.SetMasterSource(&source);
  Query.SetMasterFields(u"DEPTNO");
  Query.SetDetailFields(u"DEPTNO");
  Query.Open();
  for (const int count : {3, 5, 6}) {
    for (int i = 0; i < 3; ++i) Query.Refresh();
    String names;
    int found = 0;
    for (Query.First(); !Query.Eof(); Query.Next(), ++found) names += Query.FieldByName(u"ENAME").AsString();
    EXPECT_EQ(found, count) << ToUtf8(names);
    master.Next();
  }
}

}  // namespace
}  // namespace tervak
