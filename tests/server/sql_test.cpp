// The server's answers to SQL are what the client's tests lean on, so they are checked against known ones.
#include <gtest/gtest.h>

#include "server/engine/engine.h"
#include "server/server.h"

namespace tervak::standin {
namespace {

class SqlAnswers : public testing::Test {
 protected:
  SqlAnswers() : FDatabase(MakeDatabase({})), FEngine(FDatabase, "SCOTT", nullptr) {
    Run("create table t (id number(5) primary key, name varchar2(4), n number, d date, c char(3), lob clob)");
    Run("insert into t values (1, 'żółw', 12345678901234567890123456789012345678, date '2024-02-29', 'a', "
        "'long')");
    Run("insert into t values (2, null, -0.5, date '1999-12-31', 'b', null)");
  }

  // Rows as text: columns apart by a bar, rows by a slash; or the error.
  std::string Run(const std::string& sql) {
    try {
      ParsedPtr p = Parse(sql);
      BindNames names;
      auto none = [](const Translated::Param&) { return Datum(); };
      if (p->kind == Parsed::Ddl) return FEngine.RunDdl(*p), "done";
      if (p->kind == Parsed::Control) return FEngine.RunControl(*p), "done";
      if (p->kind == Parsed::Block) {
        std::vector<BindValue> binds;
        std::vector<std::shared_ptr<Rows>> results;
        return RunBlock(FEngine, *p, binds, results), "done";
      }
      if (p->kind == Parsed::Change)
        return std::to_string(FEngine.Run(FEngine.Translate(*p->change, names), names, none).count);
      auto rows = FEngine.Open(FEngine.Translate(*p->query, names), names, none);
      std::string out;
      while (rows->Next()) {
        if (!out.empty()) out += '/';
        for (size_t i = 0; i < rows->columns.size(); ++i) {
          auto v = rows->Value(static_cast<int>(i));
          out += (i ? "|" : "") +
                 (v ? ConvertValue(*v, rows->columns[i].type.kind, Kind::Varchar, FEngine) : "-");
        }
      }
      return out;
    } catch (const OraError& e) {
      return std::string(e.what()).substr(0, 9);
    }
  }

  std::shared_ptr<Database> FDatabase;
  Engine FEngine;
};

TEST_F(SqlAnswers, AreTheServersOwn) {
  const std::pair<const char*, const char*> cases[] = {
      {"select id, name, n, d, lob from t order by id",
       "1|żółw|12345678901234567890123456789012345678|29-FEB-24|long/2|-|-.5|31-DEC-99|-"},
      {"select n + 1, 1/3, 0.1 + 0.2, power(2, 100) from t where id = 1",
       "12345678901234567890123456789012345679|.3333333333333333333333333333333333333333|.3|"
       "1267650600228229401496703205376"},
      {"select count(*) from t where name = ''", "0"},  // an empty text is null
      {"select 'x' || null || 'y', length(name), substr(name, -2) from t where c = 'a'", "xy|4|łw"},
      {"select add_months(d, 12), last_day(d), d + 1.5, to_char(d, 'YYYY-MM-DD HH24:MI') from t where id = 1",
       "28-FEB-25|29-FEB-24|01-MAR-24|2024-02-29 00:00"},
      {"select to_char(1234.5, '9,999.00'), to_char(-7, '000'), to_number('1e3') from dual",
       " 1,234.50|-007|1000"},
      {"select a.id, b.id from t a, t b where b.id (+) = a.id + 1 order by 1", "1|2/2|-"},
      {"select id from (select id from t order by id desc) where rownum = 1", "2"},
      {"select decode(id, 1, 'one', 'more'), case when n < 0 then 'neg' end from t order by id",
       "one|-/more|neg"},
      {"select level from dual connect by level <= 3", "1/2/3"},
      {"select level, sys_connect_by_path(id, '/'), connect_by_root id, connect_by_isleaf from t "
       "start with id = 1 connect by prior id = id - 1",
       "1|/1|1|0/2|/1/2|1|1"},
      {"select id from t connect by prior id = id + 9 order siblings by id desc", "2/1"},
      {"select count(*) from t connect by prior id = id", "ORA-01436"},
      {"select id, level from t start with id = 1 connect by nocycle prior id <> id or prior id = id",
       "1|1/2|2"},
      {"with n (x) as (select 1 from dual union all select x + 1 from n where x < 4) select sum(x) from n",
       "10"},
      {"select sum(id) over (order by id rows between unbounded preceding and current row) from t", "1/3"},
      {"select listagg(id, '+') within group (order by id desc) over () from t", "2+1/2+1"},
      {"select sum(id), avg(id), max(d), min(c) from t", "3|1.5|29-FEB-24|a  "},
      {"insert into t (id, name) values (3, 'fünfe')", "ORA-12899"},
      {"insert into t (id) values (123456)", "ORA-01438"},
      {"insert into t (id) values (1)", "ORA-00001"},
      {"insert into t (name) values ('x')", "ORA-01400"},
      {"select nothing from t", "ORA-00904"},
      {"select * from (select a from t for update)", "ORA-00907"},
      {"select a from t where a = :size", "ORA-01745"},
      {"select * from nowhere", "ORA-00942"},
      {"select 'a' + 1 from dual", "ORA-01722"},
      {"declare x number; begin select missing(1).field into x from t; end;", "ORA-06550"},
      {"select * from t;", "ORA-00911"},
      {"vacuum", "ORA-00900"},
  };
  for (auto& [sql, answer] : cases) EXPECT_EQ(Run(sql), answer) << sql;
}

TEST_F(SqlAnswers, FollowTheTransaction) {
  EXPECT_EQ(Run("savepoint a"), "done");
  EXPECT_EQ(Run("delete from t where rownum < 2"), "1");
  EXPECT_EQ(Run("rollback to savepoint a"), "done");
  EXPECT_EQ(Run("update t set name = 'x'"), "2");
  Engine other(FDatabase, "SCOTT", nullptr);
  BindNames names;
  auto count =
      other.Open(other.Translate(*Parse("select 1 from t where name = 'x'")->query, names), names, nullptr);
  EXPECT_FALSE(count->Next());
  EXPECT_EQ(Run("alter table t add (more number default 7)"), "done");  // commits
  EXPECT_EQ(Run("rollback"), "done");
  EXPECT_EQ(Run("select name, more from t order by id"), "x|7/x|7");
}

// A statement that fails leaves nothing behind, whatever it had done by then.
TEST_F(SqlAnswers, AreAllOrNothing) {
  EXPECT_EQ(Run("commit"), "done");
  EXPECT_EQ(Run("update t set c = 'k' where id = 1"), "1");
  EXPECT_EQ(
      Run("insert into t (id, n) select id + 10, to_number(decode(id, 1, '1', 'x')) from t order by id"),
      "ORA-01722");
  EXPECT_EQ(Run("begin insert into t (id) values (20); insert into t (id) values (1); end;"), "ORA-00001");
  EXPECT_EQ(Run("select id, c from t order by id"), "1|k  /2|b  ");
  EXPECT_EQ(Run("begin insert into t (id) values (20); savepoint s; delete from t; end;"), "done");
  EXPECT_EQ(Run("rollback to s"), "done");
  EXPECT_EQ(Run("select count(*) from t"), "3");
  EXPECT_EQ(Run("rollback"), "done");
  EXPECT_EQ(Run("begin insert into t (id) values (20); insert into t (id) values (1); end;"), "ORA-00001");
  EXPECT_FALSE(FEngine.InTransaction());
  EXPECT_EQ(Run("insert into t (id) values (1)"), "ORA-00001");
  EXPECT_FALSE(FEngine.InTransaction());
  EXPECT_EQ(Run("begin begin insert into t (id) values (1); exception when others then null; end; "
                "insert into t (id) values (20); insert into t (id) values (1); end;"),
            "ORA-00001");
  EXPECT_FALSE(FEngine.InTransaction());
}

TEST_F(SqlAnswers, KeepTheirTimeZones) {
  EXPECT_EQ(Run("create table z (tz timestamp with time zone, l timestamp with local time zone)"), "done");
  EXPECT_EQ(Run("alter session set time_zone = '+02:00' nls_timestamp_format = 'YYYY-MM-DD HH24:MI' "
                "nls_timestamp_tz_format = 'YYYY-MM-DD HH24:MI TZR'"),
            "done");
  EXPECT_EQ(Run("insert into z values (timestamp '2024-07-01 12:00:00 Europe/Berlin', "
                "timestamp '2024-07-01 12:00:00')"),
            "1");
  EXPECT_EQ(Run("insert into z values (timestamp '2024-01-01 12:00:00 +05:30', "
                "timestamp '2024-01-01 12:00:00 Asia/Tokyo')"),
            "1");
  EXPECT_EQ(Run("select tz, l from z order by tz desc"),
            "2024-07-01 12:00 Europe/Berlin|2024-07-01 12:00/2024-01-01 12:00 +05:30|2024-01-01 05:00");
  EXPECT_EQ(Run("alter session set time_zone = 'Asia/Kolkata'"), "done");
  EXPECT_EQ(
      Run("select l, to_char(l, 'HH24:MI TZR'), to_char(tz at time zone 'UTC', 'HH24:MI') from z order by l"),
      "2024-01-01 08:30|08:30 Asia/Kolkata|06:30/2024-07-01 15:30|15:30 Asia/Kolkata|10:00");
}

TEST_F(SqlAnswers, FollowReferences) {
  for (auto sql : {"create type base_t as object (id number, name varchar2(10)) not final",
                   "create type sub_t under base_t (extra date)", "create table nodes of base_t",
                   "create type holder_t as object (path ref base_t)",
                   "create table holders (h holder_t, r ref base_t)", "create table mixed (b base_t)"})
    EXPECT_EQ(Run(sql), "done") << sql;
  EXPECT_EQ(Run("insert into nodes values (base_t(1, 'one'))"), "1");
  EXPECT_EQ(Run("insert into holders select holder_t(ref(n)), ref(n) from nodes n"), "1");
  EXPECT_EQ(Run("declare h holder_t; b base_t; begin select h into h from holders; select deref(h.path) into "
                "b from "
                "dual; if b.name <> 'one' then raise no_data_found; end if; end;"),
            "done");
  EXPECT_EQ(Run("select count(*) from holders where deref(r) is null"), "0");
  EXPECT_EQ(Run("delete from nodes"), "1");
  EXPECT_EQ(Run("select count(*) from holders where deref(r) is null"), "1");
  EXPECT_EQ(Run("insert into mixed values (sub_t(2, 'two', sysdate))"), "1");
  EXPECT_EQ(Run("select m.b.name from mixed m"), "two");
  EXPECT_EQ(Run("create type low_t under sub_t (x number)"), "ORA-22371");
}

// Queries call functions written in PL/SQL, which must not write then.
TEST_F(SqlAnswers, UseStoredFunctions) {
  EXPECT_EQ(
      Run("create function f (n number) return t.id%type is e exception; pragma exception_init(e, -1476); "
          "begin case n when 1 then return 10 / (n - 1); else return null; end case; "
          "exception when e then return 10; end;"),
      "done");
  EXPECT_EQ(Run("select f(id) from t order by id"), "10/-");
  EXPECT_EQ(Run("create function w return number is begin delete from t; return 1; end;"), "done");
  EXPECT_EQ(Run("select w() from t"), "ORA-14551");
  EXPECT_EQ(Run("create type page_t as object (words clob)"), "done");
  EXPECT_EQ(Run("create function p (n number) return page_t is begin return page_t('page ' || n); end;"),
            "done");
  EXPECT_EQ(Run("select count(p(id)) from t"), "2");
  EXPECT_EQ(Run("create table pages (page page_t)"), "done");
  EXPECT_EQ(Run("insert into pages select p(id) from t"), "2");
  EXPECT_EQ(Run("select x.page.words from pages x"), "page 1/page 2");
  EXPECT_EQ(Run("select count(*) from t"), "2");
}

// Handlers see what goes wrong while a block runs, not what a server finds when it compiles the block.
TEST_F(SqlAnswers, ReachHandlers) {
  const std::string handled = " exception when others then insert into t (id) values (-sqlcode); end;";
  EXPECT_EQ(Run("begin execute immediate 'drop table nowhere';" + handled), "done");
  EXPECT_EQ(Run("begin raise_application_error(-20001, 'x');" + handled), "done");
  EXPECT_EQ(Run("select id from t where id > 2 order by id"), "942/20001");
  EXPECT_EQ(Run("begin delete from nowhere;" + handled), "ORA-06550");
  EXPECT_EQ(Run("begin execute immediate 'drop table nowhere'; end;"), "ORA-00942");
}

TEST_F(SqlAnswers, DescribeArguments) {
  for (auto sql :
       {"create type o_t as object (id number)", "create type list_t as table of number",
        "create type few_t as varray(3) of number",
        "create procedure many (o o_t, l list_t, f in out few_t, x xmltype, n nvarchar2, c t.name%type) is "
        "begin null; end;",
        "create package pack is procedure p (a number); function p (a date) return number; end;"})
    EXPECT_EQ(Run(sql), "done") << sql;
  EXPECT_EQ(Run("select data_type, type_name, character_set_name, in_out from all_arguments where "
                "object_name = 'MANY' "
                "order by position"),
            "OBJECT|O_T|-|IN/TABLE|LIST_T|-|IN/VARRAY|FEW_T|-|IN/OUT/OPAQUE/XMLTYPE|XMLTYPE|-|IN/"
            "NVARCHAR2|-|NCHAR_CS|IN"
            "/VARCHAR2|-|CHAR_CS|IN");
  EXPECT_EQ(Run("select overload, argument_name, data_type from user_arguments where package_name = 'PACK' "
                "order by overload, position"),
            "1|A|NUMBER/2|-|NUMBER/2|A|DATE");
  const ParsedPtr describe = Parse(
      "begin sys.dbms_describe.describe_procedure('many', null, null, :1, :2, :3, :4, :5, :6, :7, :8, :9, "
      ":10, "
      ":11, :12); end;");
  auto types = [&](size_t capacity) {
    std::vector<BindValue> binds(12);
    for (auto& b : binds) b.type = TextType(100), b.array = true, b.capacity = capacity;
    std::vector<std::shared_ptr<Rows>> results;
    RunBlock(FEngine, *describe, binds, results);
    std::string codes;
    for (auto& item : binds[4].items) codes += *item + ' ';
    return codes;
  };
  EXPECT_EQ(types(6), "121 122 123 58 1 1 ");
  EXPECT_THROW(types(5), OraError);
}

TEST_F(SqlAnswers, ExplainPlans) {
  EXPECT_EQ(Run("explain plan set statement_id = 'a' for select * from t where id = :1"), "done");
  EXPECT_EQ(Run("select id, operation, object_name from plan_table where statement_id = 'a' order by id"),
            "0|SELECT STATEMENT|-/1|TABLE ACCESS|T");
  EXPECT_EQ(Run("explain plan for select * from nowhere"), "ORA-00942");
}

}  // namespace
}  // namespace tervak::standin
