#include <atomic>

#include "oracle_fixture.h"
#include "tervak/common/memory.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oracle/sql_line_breaks.h"

namespace tervak {

class OraCommand : public TOracleTest {
 protected:
  static TParamDesc& Set(TOCICommand& command, const String& name, TDataTypeCode type,
                         TParamDirection direction, int size = 0, const Variant& value = {}) {
    TParamDesc& param = command.Params.ParamByName(name);
    param.SetDataType(type);
    param.SetParamType(direction);
    param.SetSize(size);
    if (!value.IsEmpty()) param.SetValue(value);
    return param;
  }
  static Own<TOCIFieldDesc> Column(int position, TDataTypeCode type, uint16_t length = 0) {
    static const TRecordSetClass rows;
    auto column = New<TOCIFieldDesc>(rows);
    column->SetDataType(type);
    column->Length = length;
    column->Size = 4;
    column->ActualFieldNo = position;
    return column;
  }
  static int Rows(TOCICommand& command) { return command.RowsProcessed(); }
};

TEST(SqlLineBreaks, OutsideLiterals) {
  struct {
    const char16_t *Text, *Sent;
  } const cases[] = {
      {u"select 1\r\nfrom\rdual", u"select 1\nfrom\ndual"},
      {u"'a\r\nb'\r\n'c''\r\nd' ", u"'a\r\nb'\n'c''\r\nd' "},
      {u"q'[it's\r\n]' \r\n.", u"q'[it's\r\n]' \n."},
      {u"-- it's\r\n 'a\r'.", u"-- it's\n 'a\r'."},
      {u"/* it's\r\n*/\r\n'a\r'.", u"/* it's\n*/\n'a\r'."},
      {u"\"it's\"\r\n.", u"\"it's\"\n."},
      {u"package p wrapped\r\na'\r\nb'\r\n.", u"package p wrapped\na'\nb'\n."},
      {u"unwrapped\r\n'\r\n'.", u"unwrapped\n'\r\n'."},
      {u"a\r", u"a\r"},
  };
  for (const auto& c : cases) EXPECT_EQ(ToUtf8(NormalizeLineBreaks(c.Text)), ToUtf8(c.Sent));
  EXPECT_EQ(OriginalPosition(u"ab\r\ncdef", 5), 6);
  EXPECT_EQ(OriginalPosition(u"ab\r\ncdef", 1), 1);
  EXPECT_EQ(OriginalPosition(u"ab\r\ncdef", 100), 7);
}

TEST_F(OraCommand, FindsParameters) {
  struct {
    const char16_t* Sql;
    const char16_t* Params;  // those that can be output in capitals
    int Type;
  } const cases[] = {
      {u"insert into t values (:a, ':x', /* :y */ :b, :A) returning id into :id", u"a b ID ", stInsert},
      {u"update t set x = :x where y = :y returning x into :x", u"X y ", stUpdate},
      {u"delete from t where y = :y returning x into :x", u"y X ", stDelete},
      {u"begin p(:a); x := :1; end;", u"A 1 ", stOther},
      {u"create trigger t before insert on e begin :new.x := 1; end;", u"", stOther},
      {u"select json {'a':1, \"b\" : :b, 'c' /* ' */ :c} from t where a = -- 'y'\n :d", u"B D ", stSelect},
      {u"(select :a from dual) union select :\"b c\" from dual", u"A B C ", stSelect},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.Sql));
    const auto command = NewCommand(c.Sql);
    String params;
    for (int i = 0; i < command->Params.Count(); ++i) {
      const String& name = command->Params[i].GetName();
      params += (command->Param(i).CanBeOutput ? UpperCase(name) : name) + u" ";
    }
    EXPECT_EQ(ToUtf8(params), ToUtf8(c.Params));
    EXPECT_EQ(command->SQLType, c.Type);
  }
}

TEST_F(OraCommand, ProcedureCall) {
  const auto command = NewCommand({});
  const auto add = [&](const char16_t* name, TDataTypeCode type,
                       TParamDirection direction) -> TOraParamDesc& {
    auto& param = static_cast<TOraParamDesc&>(command->AddParam());
    param.SetName(name);
    param.SetDataType(type);
    param.SetParamType(direction);
    return param;
  };
  EXPECT_EQ(command->CreateProcCall(u"p", false, false), u"begin\r  p;\rend;");
  add(u"R", dtInt32, pdResult);
  TOraParamDesc& a = add(u"A", dtInt32, pdInput);
  add(u"B", dtBoolean, pdInputOutput);
  EXPECT_EQ(ToUtf8(command->CreateProcCall(u"f:2", false, false)),
            "declare\r  v_B boolean := sys.DIUTIL.INT_TO_BOOL(:B);\rbegin\r  :R := f(:A, v_B);\r"
            "  :B := sys.DIUTIL.BOOL_TO_INT(v_B);\rend;");
  a.HasDefault = true;
  a.SetIsBound(false);
  EXPECT_NE(command->CreateProcCall(u"f", false, false).find(u":R := f(B => v_B);"), String::npos);
}

TEST_F(OraCommand, ValuesGoAndComeBack) {
  const struct {
    TDataTypeCode Type;
    const char16_t* Column;
    int Size;
    Variant Value;
  } cases[] = {
      {dtString, u"varchar2(20 char)", 30, u"Zürich €"},
      {dtWideString, u"varchar2(20 char)", 20, u"Zürich €"},
      {dtFixedChar, u"char(5)", 5, u"ab   "},
      {dtInt16, u"number", 0, -300},
      {dtInt32, u"number", 0, 2000000000},
      {dtInt64, u"number", 0, int64_t{-9007199254740993}},
      {dtFloat, u"number", 0, 0.125},
      {dtFloat, u"number", 0, u"12345678901234567890123456789012345678"},
      {dtFloat, u"number", 0, StrToBcd(u"0.12345678901234567890123456789012345678")},
      {dtCurrency, u"number", 0, int64_t{9007199254740993}},
      {dtBCD, u"number", 0, u"1.23456"},
      {dtSingle, u"binary_float", 0, 1.5f},
      {dtDateTime, u"date", 0, Variant::Date(TDateTime(45000.5))},
      {dtVarBytes, u"raw(10)", 10, Bytes{0, 1, 255}},
      {dtMemo, u"long", 0, u"long text"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.Type);
    Run(u"create table one_value (v " + String(c.Column) + u")");
    for (const Variant& value : {c.Value, Variant::Null()}) {
      Run(u"delete one_value");
      const auto insert = NewCommand(u"insert into one_value values (:v)");
      Set(*insert, u"v", c.Type, pdInput, c.Size, value);
      insert->Execute();
      EXPECT_EQ(Rows(*insert), 1);
      const auto select = NewCommand(u"begin select v into :v from one_value; end;");
      TParamDesc& result = Set(*select, u"v", c.Type, pdOutput, c.Size);
      select->Execute();
      EXPECT_EQ(result.GetNull(), value.IsNull());
      if (value.IsNull()) continue;
      if (value.Type() == varByteArray) {
        EXPECT_EQ(result.GetValue().ToBytes(), value.ToBytes());
      } else {
        EXPECT_EQ(result.GetValue().ToString(), value.ToString());
      }
    }
    Run(u"drop table one_value");
  }
  const auto command = NewCommand(u"insert into dept values (:a, :b, :c)");
  Set(*command, u"a", dtInt32, pdInput, 0, 50);
  Set(*command, u"b", dtString, pdInput, 5, u"x");
  command->Execute();  // a null of unknown type
  Run(u"delete dept where deptno = 50");
}

// Without an offset they are the session's.
TEST_F(OraCommand, TimesKeepTheirOffsets) {
  Run(u"create table zoned (v timestamp with time zone)");
  Run(u"alter session set time_zone = '+02:00'");
  const TSQLTimeStampOffset offset{2024, 2, 29, 13, 45, 59, 0, 5, 30};
  const auto object = NewShared<TOraTimeStamp>(dtTimeStampTZ);
  object->SetAsSQLTimeStampOffset(offset);
  const std::pair<Variant, const char16_t*> values[] = {
      {Variant::Date(45000.5), u"12:00 +02:00"},        {offset, u"13:45 +05:30"},
      {u"2024-02-29 10:00:00", u"10:00 +02:00"},        {Variant(object), u"13:45 +05:30"},
      {u"2024-02-29 10:00:00 +05:30", u"10:00 +05:30"}, {Variant::Null(), u""}};
  const auto update = NewCommand(u"insert into zoned values (:v)");
  TParamDesc& param = Set(*update, u"v", dtTimeStampTZ, pdInput);
  update->Prepare();
  for (const auto& [value, expected] : values) {
    Run(u"delete zoned");
    param.SetValue(value);
    update->Execute();
    EXPECT_EQ(Select(u"select to_char(v, 'HH24:MI TZH:TZM') into :r from zoned"), expected);
  }
  Variant::Array several{Variant::Date(45000.5), offset};
  param.SetValueArr(&several);
  update->ExecuteBatch(2);
  EXPECT_EQ(Select(u"select min(to_char(v, 'HH24:MI TZH:TZM')) into :r from zoned"), u"12:00 +02:00");
  Run(u"drop table zoned");
}

TEST_F(OraCommand, Batches) {
  Run(u"create table batch (id number primary key, name varchar2(10))");
  const auto insert = NewCommand(u"insert into batch values (:id, :name)");
  Variant::Array ids, names;
  for (int i = 0; i < 100; ++i) {
    ids.push_back(i);
    names.push_back(i % 3 ? Variant(u"n" + IntToStr(i)) : Variant::Null());
  }
  Set(*insert, u"id", dtInt32, pdInput).SetValueArr(&ids);
  Set(*insert, u"name", dtWideString, pdInput, 10).SetValueArr(&names);
  insert->ExecuteBatch(60);
  insert->ExecuteBatch(40, 60);
  EXPECT_EQ(Rows(*insert), 40);
  EXPECT_EQ(Select(u"select count(name) || max(name) into :r from batch"), u"66n98");

  // Rows before the failing one do not stay.
  ids[0] = 200;
  insert->Params[0].SetValueArr(&ids);
  EXPECT_THROW(insert->ExecuteBatch(10), EOraError);
  Run(u"begin null; end;");
  EXPECT_EQ(Select(u"select count(*) into :r from batch"), u"100");
  EXPECT_THROW(insert->ExecuteBatch(101), Exception);

  // What others did in the session and have not committed does.
  const auto one = NewCommand(u"insert into batch (id) values (300)");
  one->SetProp(prAutoCommit, false);
  one->Execute();
  EXPECT_THROW(insert->ExecuteBatch(10), EOraError);
  const auto returning =
      NewCommand(u"update batch set name = 'too long' where id = 1 returning name into :r");
  Set(*returning, u"r", dtWideString, pdOutput, 3);
  EXPECT_THROW(returning->Execute(), EOraError);
  EXPECT_EQ(Select(u"select count(*) || max(decode(id, 1, name)) into :r from batch"), u"101n1");

  TCRTransaction& transaction = Connection->GetInternalTransaction();
  Run(u"delete batch where id = 300");
  transaction.StartTransaction();
  one->Execute();
  EXPECT_THROW(insert->ExecuteBatch(10), EOraError);
  returning->SetProp(prAutoCommit, false);
  EXPECT_THROW(returning->Execute(), EOraError);
  EXPECT_EQ(Select(u"select count(*) || max(decode(id, 1, name)) into :r from batch"), u"101n1");
  transaction.Rollback();
}

TEST_F(OraCommand, APlanNeedsNoValues) {
  const auto explain = NewCommand(u"explain plan for select * from emp where empno = :id");
  explain->Execute();
  EXPECT_EQ(explain->GetSQLType(), scExplain);
}

TEST_F(OraCommand, PlSqlTables) {
  const auto block = NewCommand(
      u"declare type t is table of number index by binary_integer; x t; "
      u"begin x := :a; x(3) := x(1) + x(2); :a := x; end;");
  auto& table = static_cast<TOraParamDesc&>(Set(*block, u"a", dtInt32, pdInputOutput));
  Variant::Array values{5, 6, 0, 0};
  table.SetValueArr(&values);
  table.IsTable = true;
  for (int i = 0; i < 2; ++i) block->Execute();
  EXPECT_EQ(table.GetItemValue(2), 11);
  EXPECT_EQ(table.ActualTableLen, 4u);
}

TEST_F(OraCommand, ReturningAndRowId) {
  Run(u"create table ret (id number, name varchar2(10))");
  const auto insert =
      NewCommand(u"insert into ret values (:id, :name) returning id * 2, name into :twice, :back");
  Set(*insert, u"id", dtInt32, pdInput, 0, 21);
  Set(*insert, u"name", dtString, pdInput, 10, u"x");
  Set(*insert, u"twice", dtInt32, pdOutput);
  Set(*insert, u"back", dtString, pdOutput, 10);
  insert->Execute();
  EXPECT_EQ(insert->Params[2].GetValue(), 42);
  EXPECT_EQ(insert->Params[3].GetValue(), u"x");
  const auto update = NewCommand(u"update ret set id = 1");
  update->SetProp(prStoreRowId, true);
  update->Execute();
  EXPECT_EQ(update->GetRowId(), Select(u"select rowidtochar(rowid) into :r from ret"));
  EXPECT_EQ(insert->GetSQLType(), scInsert);

  // A value that does not fit is a failure: then nothing has changed.
  Run(u"insert into ret values (2, 'y')");
  for (const char16_t* sql : {u"update ret set id = 5000000000 where id = 2 returning id into :id",
                              u"update ret set id = id + 1 returning id into :id",
                              u"begin update ret set id = 5000000000 returning max(id) into :id; end;",
                              u"update ret set id = 2.5 where id = 2 returning id into :id"}) {
    const auto command = NewCommand(sql);
    Set(*command, u"id", dtInt32, pdOutput);
    EXPECT_THROW(command->Execute(), EOraError);
    Run(u"begin null; end;");
    EXPECT_EQ(Select(u"select sum(id) into :r from ret"), u"3") << ToUtf8(sql);
  }
}

TEST_F(OraCommand, Errors) {
  const auto command = NewCommand(u"select *\r\nfrom nowhere");
  EXPECT_THROW(command->Execute(), EOraError);
  Variant offset;
  command->GetProp(prErrorOffset, offset);
  EXPECT_EQ(offset, 15);
  EXPECT_FALSE(command->GetPrepared());
  EXPECT_THROW(command->InternalFetch(1), Exception);

  const auto wrongType = NewCommand(u"begin :a := 1; end;");
  Set(*wrongType, u"a", dtXML, pdOutput);
  EXPECT_THROW(wrongType->Execute(), Exception);
  const auto alone = New<TOCICommand>();
  EXPECT_THROW(alone->Execute(), Exception);
}

TEST_F(OraCommand, FetchesInBlocks) {
  const auto query = NewCommand(u"select level, 'é' || level from dual connect by level <= 25");
  query->Prepare();
  query->BindParams();
  query->Exec();
  const auto number = Column(1, dtInt32);
  const auto text = Column(2, dtWideString, 10);
#pragma pack(push, 1)
  struct TRow {
    int32_t Number;
    char16_t Text[11];
    int16_t Null;
    uint16_t Length;
  } rows[10];
#pragma pack(pop)
  query->DefineData(*number, &rows[0].Number, reinterpret_cast<int16_t*>(&rows[0].Null), nullptr,
                    sizeof(TRow), sizeof(TRow), 0);
  query->DefineData(*text, &rows[0].Text, reinterpret_cast<int16_t*>(&rows[0].Null),
                    reinterpret_cast<uint16_t*>(&rows[0].Length), sizeof(TRow), sizeof(TRow), sizeof(TRow));
  EXPECT_EQ(query->InternalFetch(10), 10);
  EXPECT_EQ(query->GetCursorState(), csFetching);
  EXPECT_EQ(query->InternalFetch(10), 10);
  EXPECT_EQ(query->InternalFetch(10), 5);
  EXPECT_EQ(query->GetCursorState(), csFetched);
  EXPECT_EQ(int{rows[4].Number}, 25);
  EXPECT_EQ(String(rows[4].Text, rows[4].Length), u"é25");
  EXPECT_EQ(Rows(*query), 25);
}

TEST_F(OraCommand, CursorsFromBlocks) {
  const auto block = NewCommand(
      u"declare c sys_refcursor; begin open :one for select 1 from dual; "
      u"open c for select 2 from dual; dbms_sql.return_result(c); "
      u"open c for select 3 from dual; dbms_sql.return_result(c); end;");
  Set(*block, u"one", dtCursor, pdOutput);
  block->Prepare();
  block->Execute();
  const auto cursors = block->GetResultCursors();
  ASSERT_EQ(cursors.size(), 3u);
  String numbers;
  for (TOraCursor* cursor = cursors[0]; cursor; cursor = block->GetNextCursor()) {
    block->SetCursor(cursor);
    int32_t value = 0;
    block->DefineData(*Column(1, dtInt32), &value, nullptr, nullptr, 0, 0, 0);
    EXPECT_EQ(block->InternalFetch(1), 1);
    numbers += IntToStr(value);
  }
  EXPECT_EQ(numbers, u"231");
  const Ref<TOraCursor> implicit(cursors[0]);
  block->SetCursor(nullptr);
  block->Close();
  EXPECT_FALSE(implicit->HasHandle());  // it ended with its statement
}

TEST_F(OraCommand, LobsAndLongPieces) {
  Run(u"create table lobs (id number, b blob, c clob, l long)");
  Bytes big(300000);
  for (size_t i = 0; i < big.size(); ++i) big[i] = static_cast<uint8_t>(i * 7);
  const String text(70000, u'é');
  for (int id : {1, 2, 3}) {
    SCOPED_TRACE(id);
    const auto insert = NewCommand(
        u"insert into lobs values (" + IntToStr(id) +
        (id == 1 ? u", :b, :c, :l)" : u", empty_blob(), empty_clob(), :l) returning b, c into :b, :c"));
    insert->SetProp(prTemporaryLobUpdate, id != 2);  // which a returned locator has no use for
    Set(*insert, u"b", dtOraBlob, pdInput);
    Set(*insert, u"c", dtWideOraClob, pdInput);
    Set(*insert, u"l", dtMemo, pdInput, 0, text);
    static_cast<TOraParamDesc&>(insert->Params.ParamByName(u"b")).ItemAs<TOraLob>(0).SetAsBytes(big);
    static_cast<TOraParamDesc&>(insert->Params.ParamByName(u"c")).ItemAs<TOraLob>(0).SetAsString(text);
    for (int i = 0; i < 3; ++i) insert->Params[i].SetNull(false);
    insert->Execute();

    const auto select =
        NewCommand(u"begin select b, c into :b, :c from lobs where id = " + IntToStr(id) + u"; end;");
    Set(*select, u"b", dtOraBlob, pdOutput);
    Set(*select, u"c", dtWideOraClob, pdOutput);
    select->Execute();
    EXPECT_EQ(select->Param(0).ItemAs<TOraLob>(0).GetAsBytes(), big);
    EXPECT_EQ(select->Param(1).ItemAs<TOraLob>(0).GetAsString(), text);
  }
  const auto unknown = NewCommand(u"insert into lobs (b) values (:b)");
  unknown->SetProp(prTemporaryLobUpdate, true);
  Set(*unknown, u"b", dtOraBlob, pdUnknown);
  EXPECT_THROW(unknown->Execute(), Exception);  // and nothing was inserted
  EXPECT_EQ(Select(u"select count(*) into :r from lobs"), u"3");
}

// --- Time

static void WaitFor(const std::atomic<bool>& done) {
  for (int i = 0; i < 200 && !done; ++i) {
    WaitMainQueue(50);
    ProcessMainQueue();
  }
  ASSERT_TRUE(done);
}

TEST_F(OraCommand, TimeOut) {
  const auto sleep = NewCommand(u"begin dbms_lock.sleep(30); end;");
  sleep->SetProp(prCommandTimeout, 1);
  try {
    sleep->Execute();
    FAIL();
  } catch (const EOraError& error) {
    EXPECT_EQ(error.ErrorCode, 1013);
  }
  sleep->SetSQL(u"begin null; end;");
  sleep->Execute();
}

TEST_F(OraCommand, InTheBackground) {
  std::atomic<bool> done = false;
  bool success = false;
  const auto command = NewCommand(u"begin dbms_lock.sleep(0.5); :a := 5; end;");
  TParamDesc& result = Set(*command, u"a", dtInt32, pdOutput);
  command->SetProp(prNonBlocking, true);
  command->OnAfterExecute = [&](bool ok) {
    success = ok;
    done = true;
  };
  command->Execute();
  EXPECT_TRUE(command->Executing);
  command->Execute();  // nothing: it runs
  const auto other = NewConnection();
  SetLogin(*other);
  other->Connect();
  EXPECT_EQ(other->GetCurrentUser(), u"SCOTT");
  EXPECT_FALSE(done);
  WaitFor(done);
  EXPECT_TRUE(success);
  EXPECT_EQ(result.GetValue(), 5);

  done = false;
  command->SetSQL(u"begin dbms_lock.sleep(30); end;");
  command->Execute();
  usleep(50000);
  command->BreakExec();
  WaitFor(done);
  EXPECT_FALSE(success);

  command->Execute();  // ends with the command, whose callback does not come any more
  done = false;
  usleep(50000);
  command->SetConnection(nullptr);
  ProcessMainQueue();
  EXPECT_FALSE(done);
  Connection->Ping();

  command->SetConnection(Connection.get());
  Connection->SetProp(prThreadSafety, false);
  EXPECT_THROW(command->Execute(), Exception);
  EXPECT_FALSE(command->Executing);
}

}  // namespace tervak
