// Values that are more than plain memory, and calls that give many of them back.
#include "oranet/session_fixture.h"
#include "tervak/runtime/hex.h"

namespace tervak {
namespace {

// Keeps what it is given, as text.
class Collector : public TCellObjects {
 public:
  void StoreBytes(void*, uint32_t, std::span<const uint8_t> data) override {
    Values.push_back(data.data() ? ToUtf8(BinToHex(data)) : "null");
  }
  void StoreLob(void*, uint32_t, const TLobValue& lob) override {
    Values.push_back("lob " + ToUtf8(BinToHex(lob.Data)));
    Locators.emplace_back(lob.Locator.begin(), lob.Locator.end());
  }
  void StoreCursor(void*, uint32_t, TCursor&& cursor) override { Cursor = std::move(cursor); }
  std::span<const uint8_t> Load(void*, uint32_t) override { return Input; }

  std::vector<std::string> Values;
  std::vector<Bytes> Locators;
  TCursor Cursor;
  Bytes Input;
};

std::span<const uint8_t> Utf16(const String& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size() * 2};
}

TEST(Values, ComeAsTheirTypes) {
  StandInServer server;
  const auto session = LogOn(server);
  Change(*session,
         u"create table v (ts timestamp(3), iy interval year to month, l long, d binary_double, "
         u"c char(3 char), n nvarchar2(10), r raw(4), q number)",
         {}, TStatementClass::Other);
  Change(*session,
         u"insert into v values (timestamp '2024-02-29 11:22:33.5', interval '1-2' year to month, 'long', "
         u"-1.5, 'é', "
         u"'ñ', hextoraw('00FF'), 0.1)");
  Change(*session, u"insert into v (l) values (null)");

  TCursor cursor;
  session->Execute(cursor, {.Sql = u"select * from v", .Class = TStatementClass::Query, .Prefetch = 1});
  Collector objects;
  double real[2], number[2];
  char text[2][8];
  char16_t wide[2][8];
  uint8_t raw[2][4];
  int16_t nulls[8][2];
  uint16_t lengths[8][2];
  const struct {
    uint16_t Type;
    void* Value;
    uint32_t Size;
    uint16_t Charset;
  } buffers[8] = {{otTimestampDescriptor, nullptr, 0, 0},
                  {otIntervalYMDescriptor, nullptr, 0, 0},
                  {otLong, nullptr, 0, csUtf16},
                  {otNativeDouble, real, 8, 0},
                  {otVarchar, text, 8, csUtf8},
                  {otVarchar, wide, 16, csUtf16},
                  {otRaw, raw, 4, 0},
                  {otNativeDouble, number, 8, 0}};
  std::vector<TValueBuffer> defines;
  for (const auto& buffer : buffers) {
    TValueBuffer& define = defines.emplace_back();
    define.Type = buffer.Type;
    define.Value = buffer.Value;
    define.Size = buffer.Size;
    define.Charset = buffer.Charset;
    define.Indicator = nulls[defines.size() - 1];
    define.Length = lengths[defines.size() - 1];
    define.Objects = &objects;
  }
  session->Define(cursor, defines);
  ASSERT_EQ(session->Fetch(cursor, 5), 2u);
  EXPECT_EQ(objects.Values, (std::vector<std::string>{"787C021D0C17221DCD6500", "800000013E",
                                                      "6C006F006E006700", "null", "null", "null"}));
  EXPECT_EQ(real[0], -1.5);
  EXPECT_EQ(number[0], 0.1);
  EXPECT_EQ(AnsiString(text[0], lengths[4][0]), "é  ");
  EXPECT_EQ(String(wide[0], lengths[5][0]), u"ñ");
  EXPECT_EQ(lengths[6][0], 2);
  EXPECT_EQ(raw[0][1], 0xFF);
  for (const auto& column : nulls) {
    EXPECT_EQ(column[0], 0);
    EXPECT_EQ(column[1], -1);
  }

  // A value that does not fit is an error, never cut.
  defines.assign(1, defines[4]);
  defines[0].Size = 2;
  TCursor narrow;
  session->Execute(narrow,
                   {.Sql = u"select 'abc' from dual", .Class = TStatementClass::Query, .Prefetch = 1});
  session->Define(narrow, defines);
  EXPECT_EQ(ErrorOf([&] { session->Fetch(narrow, 1); }).first, 1406);
}

class LobValues : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Databases, LobValues, testing::Bool(),
                         [](const auto& info) { return info.param ? "OfSingleBytes" : "OfUnicode"; });

TEST_P(LobValues, AreReadAndWritten) {
  StandInServer::Options options;
  options.singleByte = GetParam();
  StandInServer server(options);
  const auto session = LogOn(server);
  const bool narrow =
      GetParam();  // such a database has other letters for most of Unicode, but never wrong ones
  const String text = narrow ? u"héllo ÿ !" : u"héllo 😀!";
  Bytes clob = session->LobCreateTemporary(otClob, 1);
  session->LobWrite(clob, otClob, 1, Utf16(text));
  session->LobWrite(clob, otClob, 2, Utf16(u"E"));
  EXPECT_EQ(session->LobLength(clob), text.size());
  Bytes read;
  EXPECT_EQ(session->LobRead(clob, otClob, 2, 1000, read), text.size() - 1);
  EXPECT_EQ(ToUtf8(BinToHex(read)), ToUtf8(BinToHex(Utf16(narrow ? u"Ello ÿ !" : u"Ello 😀!"))));
  EXPECT_EQ(session->LobRead(clob, otClob, text.size() + 1, 10, read), 0u);
  session->LobFreeTemporary(clob);
  session->Commit();  // takes the freed LOB along

  Collector texts;
  TValueBuffer define1;
  define1.Type = otClob;
  define1.Objects = &texts;
  TCursor row;
  session->Execute(
      row, {.Sql = u"select to_clob('é1') from dual", .Class = TStatementClass::Query, .Prefetch = 1});
  session->Define(row, {&define1, 1});
  ASSERT_EQ(session->Fetch(row, 1), 1u);
  EXPECT_EQ(texts.Values, std::vector<std::string>{"lob 00E90031"});

  TBind national;
  char16_t word[] = u"ñandú";
  national.Type = otVarchar;
  national.Value = word;
  national.Size = 10;
  national.Charset = csUtf16;
  national.Form = 2;
  Change(*session, u"create table n (t nvarchar2(10))", {}, TStatementClass::Other);
  Change(*session, u"insert into n values (:1)", {&national});
  EXPECT_EQ(Query(*session, u"select t, length(t) from n"), "ñandú|5\n");

  Change(*session, u"create table b (id number, data blob)", {}, TStatementClass::Other);
  Change(*session, u"insert into b values (1, empty_blob())");
  TCursor cursor;
  session->Execute(cursor,
                   {.Sql = u"select data from b for update", .Class = TStatementClass::Query, .Prefetch = 1});
  Collector objects;
  TValueBuffer define;
  define.Type = otBlob;
  define.Objects = &objects;
  session->Define(cursor, {&define, 1});
  ASSERT_EQ(session->Fetch(cursor, 1), 1u);
  Bytes large(100'000);
  for (size_t i = 0; i < large.size(); ++i) large[i] = static_cast<uint8_t>(i * 7);
  Bytes& blob = objects.Locators.at(0);
  session->LobWrite(blob, otBlob, 1, large);
  read.clear();
  EXPECT_EQ(session->LobRead(blob, otBlob, 1, large.size(), read), large.size());
  EXPECT_EQ(read, large);
}

// The protocol's forms that no recording proves for a server's age may be refused.
TEST(Values, LobsComeAndGoWhereTheirCallsAreRefused) {
  for (const int level : {4, 6, 7, 12, 24}) {
    SCOPED_TRACE(level);
    StandInServer::Options options;
    options.level = level;
    StandInServer server(options);
    server.SetFaults({.refuseUnproven = true});
    const auto session = LogOn(server);
    server.Execute("create table texts (id number, t clob)");
    for (int id = 1; id <= 30; ++id)
      server.Execute("insert into texts values (" + std::to_string(id) + ", 'x')");
    String text = u"é";
    while (text.size() < 40'000) text += u"a€😀";
    TBind bind;
    bind.Type = otVarchar;
    bind.Value = text.data();
    bind.Size = static_cast<uint32_t>(text.size() * 2);
    bind.Charset = csUtf16;
    Change(*session, u"begin update texts set t = :1 where id = 7; end;", {&bind}, TStatementClass::Block);
    session->Commit();

    int32_t most = 29;
    TBind condition = IntegerBind(most);
    TBind* binds[] = {&condition};
    for (const size_t statements : {3u, 1u}) {  // one refusal, and the first query runs again for it
      server.TakeStatements();
      TCursor cursor;
      session->Execute(cursor, {.Sql = u"select id, t from texts where id <= :1 order by id",
                                .Class = TStatementClass::Query,
                                .Binds = binds,
                                .Prefetch = 4});
      Collector texts;
      int32_t ids[8] = {};
      TValueBuffer defines[2];
      defines[0].Type = otInteger;
      defines[0].Value = ids;
      defines[0].Size = sizeof ids[0];
      defines[1].Type = otClob;
      defines[1].Objects = &texts;
      session->Define(cursor, defines);
      int rows = 0;
      while (const uint32_t count = session->Fetch(cursor, 8))
        for (uint32_t i = 0; i < count; ++i) EXPECT_EQ(ids[i], ++rows);
      EXPECT_EQ(rows, 29);
      ASSERT_EQ(texts.Locators.size(), 29u);
      Bytes read;
      session->LobRead(texts.Locators[6], otClob, 1, text.size() + 1, read);
      EXPECT_TRUE(std::ranges::equal(read, Utf16(text)));
      EXPECT_EQ(server.TakeStatements().size(), statements);
    }
  }
}

TEST(Values, CursorsComeFromBlocks) {
  StandInServer server;
  const auto session = LogOn(server);
  Collector objects;
  TBind bind;
  bind.Type = otResultSet;
  bind.Objects = &objects;
  Change(*session, u"begin open :c for select dname from dept order by deptno; end;", {&bind},
         TStatementClass::Block);
  const std::string names = "ACCOUNTING\nRESEARCH\nSALES\nOPERATIONS\n";
  EXPECT_EQ(Rows(*session, objects.Cursor), names);

  TCursor block;
  session->Execute(
      block, {.Sql = u"declare c sys_refcursor; begin open c for select dname from dept order by deptno; "
                     u"dbms_sql.return_result(c); end;",
              .Class = TStatementClass::Block});
  ASSERT_EQ(block.ImplicitResults.size(), 1u);
  EXPECT_EQ(Rows(*session, block.ImplicitResults[0]), names);
}

TEST(Values, ManyComeBack) {
  StandInServer server;
  const auto session = LogOn(server);
  int32_t in[] = {51, 52, 10, 53}, out[4] = {};
  TBind number = IntegerBind(in[0]), returned = IntegerBind(out[0]);
  returned.Returning = true;
  TBind* binds[] = {&number, &returned};
  TCursor insert;
  session->Execute(insert, {.Sql = u"insert into dept (deptno) values (:1) returning deptno + 1 into :2",
                            .Class = TStatementClass::Dml,
                            .Binds = binds,
                            .Iterations = 2});
  EXPECT_EQ(out[0], 52);
  EXPECT_EQ(out[1], 53);

  TCursor one;
  session->Execute(one, {.Sql = u"insert into dept (deptno) values (60)", .Class = TStatementClass::Dml});
  EXPECT_EQ(
      Query(*session, (u"select deptno from dept where rowid = '" + FromUtf8(one.Rowid) + u"'").c_str()),
      "60\n");

  TCursor batch;
  session->Execute(batch, {.Sql = u"insert into dept (deptno) values (:1)",
                           .Class = TStatementClass::Dml,
                           .Binds = std::span(binds).first(1),
                           .FirstRow = 1,
                           .Iterations = 3,
                           .BatchErrors = true});
  EXPECT_EQ(batch.RowsProcessed, 1u);
  ASSERT_EQ(batch.BatchErrors.size(), 2u);
  EXPECT_EQ(batch.BatchErrors[1].Row, 2u);  // counted from the first element of the array
  EXPECT_EQ(batch.BatchErrors[1].Code, 1);
  EXPECT_TRUE(batch.BatchErrors[1].Text.starts_with(u"ORA-00001: "));

  char table[4][8] = {"one", "two"};
  uint16_t lengths[4] = {3, 3};
  uint32_t elements = 2;
  TBind array;
  array.Type = otVarchar;
  array.Value = table;
  array.Size = sizeof table[0];
  array.Length = lengths;
  array.MaxElements = 4;
  array.Elements = &elements;
  Change(*session, u"begin :t(2) := 'zwei'; :t(3) := 'drei'; end;", {&array}, TStatementClass::Block);
  ASSERT_EQ(elements, 3u);
  EXPECT_EQ(AnsiString(table[1], lengths[1]), "zwei");
  EXPECT_EQ(AnsiString(table[2], lengths[2]), "drei");
}

}  // namespace
}  // namespace tervak
