// Statements through the table: describe, binds, arrays, fetch, output values.
#include <cmath>

#include "oci_client.h"
#include "server/server.h"
#include "tervak/oranet/net_time.h"
#include "tervak/oratypes/number.h"

namespace tervak {

class StatementCalls : public testing::Test {
 protected:
  static void SetUpTestSuite() { Server = new StandInServer; }
  static void TearDownTestSuite() { delete std::exchange(Server, nullptr); }
  void SetUp() override { Client.Logon(Server->Address()); }

  void Run(AnsiView sql) { TOciStatement(Client, sql).Execute(); }
  AnsiString All(AnsiView sql) { return TOciStatement(Client).All(sql); }

  static inline StandInServer* Server = nullptr;
  TOciClient Client;
};

TEST_F(StatementCalls, DescribeColumns) {
  Run("create table described (id number(9,2) not null, name varchar2(10 char), flag char(3), born date, "
      "raw_data raw(16), at timestamp(3), text clob, n number, f float)");
  TOciStatement statement(Client, "select * from described");
  statement.Execute(0, 0, OCI_DESCRIBE_ONLY);
  EXPECT_EQ(statement.Get(OCI_ATTR_STMT_STATE), OCI_STMT_STATE_INITIALIZED);
  ASSERT_EQ(statement.Get(OCI_ATTR_PARAM_COUNT), 9u);
  struct {
    const char* Name;
    uint32_t Type, Precision;
    int Scale;
    uint32_t CharSize;
    bool Null;
  } const expected[] = {
      {"ID", 2, 9, 2, 0, false},    {"NAME", 1, 0, 0, 10, true},     {"FLAG", 96, 0, 0, 3, true},
      {"BORN", 12, 0, 0, 0, true},  {"RAW_DATA", 23, 0, 0, 0, true}, {"AT", 187, 0, 3, 0, true},
      {"TEXT", 112, 0, 0, 0, true}, {"N", 2, 0, -127, 0, true},      {"F", 2, 126, -127, 0, true}};
  for (uint32_t i = 0; i < 9; ++i) {
    OCIHandle column = statement.Column(i + 1);
    EXPECT_EQ(Client.GetText(column, OCI_ATTR_NAME), expected[i].Name);
    EXPECT_EQ(Client.Get(column, OCI_ATTR_DATA_TYPE), expected[i].Type) << i;
    EXPECT_EQ(Client.Get(column, OCI_ATTR_PRECISION), expected[i].Precision) << i;
    EXPECT_EQ(static_cast<int8_t>(Client.Get(column, OCI_ATTR_SCALE)), expected[i].Scale) << i;
    EXPECT_EQ(Client.Get(column, OCI_ATTR_IS_NULL), expected[i].Null) << i;
    if (expected[i].CharSize) {
      EXPECT_EQ(Client.Get(column, OCI_ATTR_CHAR_SIZE), expected[i].CharSize) << i;
    }
  }
  OCIHandle column = nullptr;
  EXPECT_EQ(Client.Api.OCIParamGet(statement.Stmt, 4, Client.Error, &column, 10), OCI_NO_DATA);
}

TEST_F(StatementCalls, FetchInBlocksWithStrides) {
  Run("create table blocks (n number, t varchar2(20))");
  TOciStatement insert(Client, "insert into blocks values (:n, :t)");
  TCells<int32_t> numbers(25);
  TTexts texts(25, 20);
  std::vector<int16_t> nulls(25);
  for (int i = 0; i < 25; ++i) {
    std::memcpy(numbers.Data.data() + 4 * i, &i, 4);
    texts.Lengths[i] =
        static_cast<uint16_t>(snprintf(reinterpret_cast<char*>(&texts.Data[20 * i]), 20, "é%d", i));
    nulls[i] = i % 7 == 3 ? -1 : 0;
  }
  insert.Bind("n", numbers, otInteger);
  insert.Bind("t", texts, otVarchar, nulls.data());
  insert.Execute(25);
  EXPECT_EQ(insert.Rows(), 25u);

  struct TRow {  // nothing in it is aligned
    char Pad;
    double Number;
    char16_t Text[20];
    int16_t Null;
    uint16_t Length;
  } __attribute__((packed));
  for (uint32_t prefetch : {0u, 1u, 11u, 101u}) {
    std::vector<TRow> rows(10);
    TOciStatement query(Client, "select n, t from blocks order by n");
    Client.Set(query.Stmt, OCI_ATTR_PREFETCH_ROWS, prefetch);
    query.Query();
    EXPECT_EQ(query.Rows(), 0u);
    void* base = rows.data();
    auto at = [&](size_t offset) { return static_cast<char*>(base) + offset; };
    OCIHandle number = query.Define(1, at(offsetof(TRow, Number)), 8, otFloat);
    OCIHandle text = query.Define(2, at(offsetof(TRow, Text)), 40, otVarchar,
                                  reinterpret_cast<int16_t*>(at(offsetof(TRow, Null))),
                                  reinterpret_cast<uint16_t*>(at(offsetof(TRow, Length))));
    Client.Set(text, OCI_ATTR_CHARSET_ID, csUtf16);
    for (OCIHandle define : {number, text})
      Client.Check(Client.Api.OCIDefineArrayOfStruct(define, Client.Error, sizeof(TRow), sizeof(TRow),
                                                     sizeof(TRow), 0));
    const uint32_t counts[] = {10, 20, 25};
    for (int block = 0; block < 3; ++block) {
      EXPECT_EQ(query.Fetch(10), block == 2 ? OCI_NO_DATA : OCI_SUCCESS);
      ASSERT_EQ(query.Rows(), counts[block]);
      for (uint32_t i = 0; i < counts[block] - 10 * block; ++i) {
        const int n = static_cast<int>(i) + 10 * block;
        EXPECT_EQ(double{rows[i].Number}, n);
        EXPECT_EQ(int{rows[i].Null}, n % 7 == 3 ? -1 : 0);
        const String expected = n % 7 == 3 ? String() : u"é" + IntToStr(n);
        char16_t copy[20];
        std::memcpy(copy, at(i * sizeof(TRow) + offsetof(TRow, Text)), 40);
        EXPECT_EQ(String(copy, rows[i].Length), expected);
      }
    }
  }
}

TEST_F(StatementCalls, CarryEveryScalarType) {
  Run("create table scalars (n number, t varchar2(100), c char(5), d date, r raw(10), s timestamp, "
      "z timestamp with time zone, ym interval year to month, ds interval day to second)");
  TOciStatement insert(Client, "insert into scalars values (:n, :t, :c, :d, :r, :s, :z, :ym, :ds)");
  TOCINumberValue number = TOCINumber::Parse(u"-12345678901234567890.125");
  insert.Bind("n", &number, sizeof number, otVarNum);
  TTexts text{"Größe 'x'"}, chars{"ab"}, raw{AnsiView("\0\1\xFF", 3)};
  insert.Bind("t", text);
  insert.Bind("c", chars, otChar);
  insert.Bind("r", raw, otRaw);
  uint8_t date[7] = {120, 124, 2, 29, 24, 60, 60};
  insert.Bind("d", date, 7, otDate);

  struct TTimes {
    TNetDateTime Stamp{nullptr, dtypeTimestamp}, Zoned{nullptr, dtypeTimestampTZ};
    TNetIntervalOf<TOCIIntervalYM> Months{nullptr};
    TNetIntervalOf<TOCIIntervalDS> Days{nullptr};
    OCIHandle Handles[4] = {HandleOf(&Stamp), HandleOf(&Zoned), HandleOf(&Months), HandleOf(&Days)};
  } times, back;
  times.Stamp.Value.Construct(1999, 12, 31, 23, 59, 58, 123456000);
  times.Zoned.Value.Construct(2024, 7, 1, 8, 30, 0, 0, -210);
  times.Months.Value().SetYearMonth(-3, -4);
  times.Days.Value().SetDaySecond(5, 6, 7, 8, 900000000);
  const uint16_t types[] = {otTimestampDescriptor, otTimestampTZDescriptor, otIntervalYMDescriptor,
                            otIntervalDSDescriptor};
  const char* const names[] = {"s", "z", "ym", "ds"};
  for (int i = 0; i < 4; ++i) insert.Bind(names[i], &times.Handles[i], sizeof(OCIHandle), types[i]);
  insert.Execute();

  TOciStatement query(Client, "select n, t, c, d, r, s, z, ym, ds from scalars");
  query.Query();
  TOCINumberValue numberBack;
  uint8_t dateBack[7];
  TTexts textBack(1, 100), charsBack(1, 20), rawBack(1, 10);
  query.Define(1, &numberBack, sizeof numberBack, otVarNum);
  query.Define(2, textBack);
  query.Define(3, charsBack, otChar);
  query.Define(4, dateBack, 7, otDate);
  query.Define(5, rawBack, otRaw);
  for (uint32_t i = 0; i < 4; ++i) query.Define(6 + i, &back.Handles[i], sizeof(OCIHandle), types[i]);
  query.Fetch(1);
  ASSERT_EQ(query.Rows(), 1u);
  EXPECT_EQ(TOCINumber::ToString(numberBack.Bytes()), u"-12345678901234567890.125");
  EXPECT_EQ(std::memcmp(date, dateBack, 7), 0);
  EXPECT_EQ(textBack.At(0), "Größe 'x'");
  EXPECT_EQ(charsBack.At(0), "ab   ");
  EXPECT_EQ(rawBack.At(0), AnsiString("\0\1\xFF", 3));
  EXPECT_EQ(back.Stamp.Value.Compare(times.Stamp.Value), 0);
  EXPECT_EQ(back.Zoned.Value.Compare(times.Zoned.Value), 0);
  EXPECT_EQ(back.Months.Value().Compare(times.Months.Value()), 0);
  EXPECT_EQ(back.Days.Value().Compare(times.Days.Value()), 0);
}

TEST_F(StatementCalls, TimesComeAsTextInTheSessionsFormats) {
  Run("alter session set nls_date_format = 'YYYY-MM-DD'");
  Run("alter session set nls_timestamp_format = 'YYYY-MM-DD HH24:MI:SSXFF'");
  Run("create table texts (d date, s timestamp(3), ym interval year to month, ds interval day(3) to "
      "second(2))");
  Run("insert into texts values (to_date('2024-02-29', 'YYYY-MM-DD'), "
      "to_timestamp('2024-02-29 01:02:03.5', 'YYYY-MM-DD HH24:MI:SS.FF'), interval '2-6' year to month, "
      "interval '1 02:03:04.5' day to second)");
  Run("insert into texts values (null, null, null, null)");
  EXPECT_EQ(All("select * from texts"),
            "2024-02-29|2024-02-29 01:02:03.500|+02-06|+001 02:03:04.50\nnull|null|null|null");
}

TEST_F(StatementCalls, BindNamesAndErrors) {
  TOciStatement statement(Client, "select :a || :b || :A from dual");
  TTexts a{"x"}, b{"-"};
  statement.Bind(":a", a);
  try {
    statement.Query();
    ADD_FAILURE();
  } catch (const TOciError& e) {
    EXPECT_EQ(e.Code, 1008);
  }
  statement.Bind("B", b);
  statement.Query();
  TTexts result(1, 10);
  statement.Define(1, result);
  statement.Fetch(1);
  EXPECT_EQ(result.At(0), "x-x");
  EXPECT_THROW(statement.Bind("c", a), TOciError);

  try {
    TOciStatement(Client, "select * from no_such_table").Query();
    ADD_FAILURE();
  } catch (const TOciError& e) {
    EXPECT_EQ(e.Code, 942);
  }
  TOciStatement wrong(Client, "select ename frm emp");
  EXPECT_THROW(wrong.Query(), TOciError);
  EXPECT_GT(wrong.Get(OCI_ATTR_PARSE_ERROR_OFFSET), 6u);
  EXPECT_EQ(All("select count(*) from emp"), "14");
}

TEST_F(StatementCalls, FunctionCodes) {
  const std::pair<const char*, uint32_t> codes[] = {
      {"select 1 from dual", 4}, {"delete from emp", 9}, {"begin null; end;", 34},
      {"call p()", 34},          {"create table t", 0},  {"explain plan for select 1", 27}};
  for (const auto& [sql, code] : codes)
    EXPECT_EQ(TOciStatement(Client, sql).Get(OCI_ATTR_SQLFNCODE), code) << sql;
}

TEST_F(StatementCalls, ArraysTellWhichRowsFail) {
  Run("create table arrays (id number primary key, t varchar2(5))");
  TOciStatement insert(Client, "insert into arrays values (:id, :t)");
  TCells<int32_t> ids{0, 1, 2, 2, 3, 1, 4};
  TTexts texts{"a", "b", "c", "d", "e", "f", "g"};
  insert.Bind("id", ids, otInteger);
  insert.Bind("t", texts);
  EXPECT_EQ(Client.Api.OCIStmtExecute(Client.SvcCtx, insert.Stmt, Client.Error, 7, 1, nullptr, nullptr,
                                      OCI_BATCH_ERRORS),
            OCI_SUCCESS_WITH_INFO);
  ASSERT_EQ(insert.Get(OCI_ATTR_NUM_DML_ERRORS), 2u);
  for (uint32_t i = 0; i < 2; ++i) {
    OCIHandle error = nullptr;
    ASSERT_EQ(Client.Api.OCIParamGet(Client.Error, OCI_HTYPE_ERROR, Client.Error, &error, i), OCI_SUCCESS);
    EXPECT_EQ(Client.Get(error, OCI_ATTR_DML_ROW_OFFSET), i ? 5u : 3u);
    EXPECT_EQ(dynamic_cast<TNetErrorHandle&>(*ObjectOf(error)).Code(), 1);
  }
  EXPECT_EQ(All("select id, t from arrays order by id"), "1|b\n2|c\n3|e\n4|g");
  Client.Rollback();
  EXPECT_EQ(All("select count(*) from arrays"), "0");
}

TEST_F(StatementCalls, ReturnValuesAndRowid) {
  Run("create table returned (id number, t varchar2(20))");
  TOciStatement insert(Client, "insert into returned values (:id, :t) returning t, id into :t2, :id2");
  TCells<int32_t> id{7}, id2(1);
  TTexts t{"seven"}, t2(1, 20);
  int16_t null = -1;
  insert.Bind("id", id, otInteger);
  insert.Bind("t", t);
  insert.Bind("t2", t2, otVarchar, &null);
  insert.Bind("id2", id2, otInteger);
  insert.Execute(1, 0, OCI_COMMIT_ON_SUCCESS);
  EXPECT_EQ(t2.At(0), "seven");
  EXPECT_EQ(null, 0);
  EXPECT_EQ(id2.At(0), 7);
  Client.Rollback();

  TOciStatement update(Client, "update returned set t = t where id = 7");
  update.Execute();
  OCIHandle rowid = Client.Alloc(OCI_DTYPE_ROWID);
  ASSERT_EQ(Client.Api.OCIAttrGet(update.Stmt, 4, rowid, nullptr, OCI_ATTR_ROWID, Client.Error), OCI_SUCCESS);
  char text[100];
  uint16_t size = sizeof text;
  Client.Api.OCIRowidToChar(rowid, text, &size, Client.Error);
  EXPECT_EQ(All("select t from returned where rowid = '" + AnsiString(text, size) + "'"), "seven");
  Client.Api.OCIDescriptorFree(rowid, OCI_DTYPE_ROWID);
}

TEST_F(StatementCalls, BlocksGiveValuesBack) {
  TOciStatement block(Client, "begin :n := :n + 1; :t := upper(:t) || '!'; :e := null; end;");
  TCells<int32_t> n{41};
  TTexts t(1, 40), e(1, 10);
  t.Lengths[0] = 2;
  std::memcpy(t.Data.data(), "ab", 2);
  int16_t nulls[] = {0, 0, 0};
  block.Bind("n", n, otInteger, &nulls[0]);
  block.Bind("t", t, otVarchar, &nulls[1]);
  block.Bind("e", e, otVarchar, &nulls[2]);
  block.Execute();
  EXPECT_EQ(n.At(0), 42);
  EXPECT_EQ(t.At(0), "AB!");
  EXPECT_EQ(nulls[2], -1);
  EXPECT_GE(block.Rows(), 1u);
}

// Long values travel through callbacks, in pieces of the caller's size.
struct TPieces {
  static constexpr uint32_t kSize = 1000;
  std::vector<std::pair<std::vector<char>, uint32_t>> Pieces;
  size_t Next = 0;
  int16_t Null = 0;

  AnsiString Text() const {
    AnsiString text;
    for (const auto& [data, length] : Pieces) text.append(data.data(), length);
    return text;
  }
  void Add(AnsiView text) { Pieces.emplace_back(std::vector<char>(text.begin(), text.end()), text.size()); }

  static int32_t In(void* context, OCIHandle, uint32_t, uint32_t, void** buffer, uint32_t* length,
                    uint8_t* piece, void** indicator) {
    auto& self = *static_cast<TPieces*>(context);
    if (*piece == OCI_FIRST_PIECE) self.Next = 0;
    *indicator = nullptr;
    if (self.Next >= self.Pieces.size()) {
      *buffer = nullptr, *length = 0, *piece = OCI_LAST_PIECE;
      return OCI_CONTINUE;
    }
    auto& [data, size] = self.Pieces[self.Next++];
    *buffer = data.data(), *length = size;
    *piece = self.Next == self.Pieces.size() ? OCI_LAST_PIECE : OCI_NEXT_PIECE;
    return OCI_CONTINUE;
  }
  static int32_t Out(void* context, OCIHandle, uint32_t, void** buffer, uint32_t** length, uint8_t*,
                     void** indicator, uint16_t** returnCode) {
    auto& self = *static_cast<TPieces*>(context);
    auto& [data, size] = self.Pieces.emplace_back(std::vector<char>(kSize), kSize);
    *buffer = data.data(), *length = &size, *indicator = &self.Null, *returnCode = nullptr;
    return OCI_CONTINUE;
  }
};

TEST_F(StatementCalls, LongValuesComeInPieces) {
  Run("create table longs (id number, t long)");
  AnsiString text;
  for (int i = 0; i < 20'000; ++i) text += "é😀" + std::to_string(i);
  const String wide = FromUtf8(text);
  for (uint16_t charset : {csUtf8, csUtf16}) {
    Run("delete from longs");
    TOciStatement insert(Client, "insert into longs values (:id, :t)");
    TCells<int32_t> id{1};
    insert.Bind("id", id, otInteger);
    OCIHandle bind = insert.Bind("t", nullptr, static_cast<uint32_t>(text.size()), otLong);
    Client.Set(bind, OCI_ATTR_CHARSET_ID, charset);
    TPieces in;
    const AnsiView sent = charset == csUtf8
                              ? AnsiView(text)
                              : AnsiView(reinterpret_cast<const char*>(wide.data()), 2 * wide.size());
    for (size_t at = 0; at < sent.size(); at += 77'777)
      in.Add(sent.substr(at, 77'777));  // through characters
    Client.Api.OCIBindDynamic(bind, Client.Error, &in, TPieces::In, nullptr, nullptr);
    insert.Execute();

    TOciStatement query(Client, "select t from longs");
    query.Query();
    TPieces out;
    OCIHandle define = query.Define(1, nullptr, OCI_DYNAMIC_SIZE, otLong);
    Client.Api.OCIDefineDynamic(define, Client.Error, &out, TPieces::Out);
    Client.Set(define, OCI_ATTR_CHARSET_ID, charset);
    query.Fetch(1);
    EXPECT_EQ(query.Rows(), 1u);
    const AnsiString got = out.Text();
    if (charset == csUtf8) {
      EXPECT_TRUE(got == text) << got.size();
    } else {
      EXPECT_TRUE(OCITextToStringLen(got.data(), got.size(), true) == wide) << got.size();
    }
  }
}

TEST_F(StatementCalls, CursorsComeFromBlocksAndAsImplicitResults) {
  TOciStatement result(Client);
  TOciStatement block(Client, "begin open :c for select dname from dept order by deptno; end;");
  block.Bind("c", &result.Stmt, sizeof(OCIHandle), otResultSet);
  block.Execute();
  EXPECT_EQ(result.Get(OCI_ATTR_STMT_STATE), OCI_STMT_STATE_EXECUTED);
  EXPECT_EQ(result.Get(OCI_ATTR_PARAM_COUNT), 1u);
  TTexts names(10, 20);
  result.Define(1, names);
  EXPECT_EQ(result.Fetch(10), OCI_NO_DATA);
  EXPECT_EQ(result.Rows(), 4u);
  EXPECT_EQ(names.At(0), "ACCOUNTING");

  TOciStatement implicit(Client,
                         "declare c sys_refcursor; begin open c for select loc from dept order by deptno; "
                         "dbms_sql.return_result(c); end;");
  implicit.Execute();
  ASSERT_EQ(implicit.Get(OCI_ATTR_IMPLICIT_RESULT_COUNT), 1u);
  OCIHandle stmt = nullptr, define = nullptr;
  uint32_t type = 0;
  Client.Api.OCIStmtGetNextResult(implicit.Stmt, Client.Error, &stmt, &type, 0);
  EXPECT_EQ(type, OCI_RESULT_TYPE_SELECT);
  Client.Check(Client.Api.OCIDefineByPos(stmt, &define, Client.Error, 1, names.Data.data(), 20, otVarchar,
                                         nullptr, names.Lengths.data(), nullptr, 0));
  Client.Check(Client.Api.OCIStmtFetch2(stmt, Client.Error, 10, OCI_FETCH_NEXT, 0, 0));
  EXPECT_EQ(names.At(0), "NEW YORK");
  EXPECT_EQ(Client.Api.OCIStmtGetNextResult(implicit.Stmt, Client.Error, &stmt, &type, 0), OCI_NO_DATA);
}

TEST_F(StatementCalls, TablesGoInAndOut) {
  TOciStatement block(Client, "begin :t(3) := :t(1) || :t(2); :t(1) := null; end;");
  TTexts texts{"one", "two", "", ""};
  std::vector<int16_t> nulls(4);
  uint32_t elements = 2;
  OCIHandle bind =
      block.Bind("t", texts.Data.data(), 64, otVarchar, nulls.data(), texts.Lengths.data(), 4, &elements);
  Client.Api.OCIBindArrayOfStruct(bind, Client.Error, 64, 2, 2, 0);
  block.Execute();
  ASSERT_EQ(elements, 3u);
  EXPECT_EQ(nulls[0], -1);
  EXPECT_EQ(texts.At(1), "two");
  EXPECT_EQ(texts.At(2), "onetwo");
}

}  // namespace tervak
