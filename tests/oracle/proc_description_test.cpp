// Parameters of stored procedures as the server describes them, and calls that are built from them.
#include "oracle_fixture.h"
#include "tervak/oracle/ora_object.h"

namespace tervak {
namespace {

class ProcDescription : public TOracleTest {
 protected:
  // "name direction type", separated by ";".
  std::string Describe(const String& procedure) {
    auto command = NewCommand(u"");
    command->CreateProcCall(procedure, true, false);
    String text;
    for (int i = 0; i < command->Params.Count(); ++i) {
      const TOraParamDesc& param = command->Param(i);
      text += Format(u"%s %d %d%s%s;", param.GetName(), int{param.GetParamType()}, int{param.GetDataType()},
                     param.IsTable ? u" table" : u"", param.HasDefault ? u" default" : u"");
    }
    return ToUtf8(text);
  }
};

TEST_F(ProcDescription, OfEveryShape) {
  Run(u"create or replace function f (a varchar2, \"B C\" in out number, b_c out date, n number default 1) "
      u"return clob is begin return a; end;");
  Run(u"create or replace procedure nothing is begin null; end;");
  Run(u"create or replace package p is type t is table of varchar2(20) index by binary_integer; procedure q "
      u"(x "
      u"number); procedure q (names t, flag boolean); end;");
  Run(u"create or replace procedure fill (names in out p.t, n number) is begin names(2) := names(1) || n; "
      u"end;");
  const std::pair<const char16_t*, std::string> cases[] = {
      {u"fill", "NAMES 3 " + std::to_string(dtString) + " table;N 1 " + std::to_string(dtFloat) + ";"},
      {u"f", "RESULT 4 " + std::to_string(dtOraClob) + ";A 1 " + std::to_string(dtString) + ";B_C 3 " +
                 std::to_string(dtFloat) + ";B_C_1 2 " + std::to_string(dtDateTime) + ";N 1 " +
                 std::to_string(dtFloat) + " default;"},
      {u"nothing", ""},
      {u"p.q", "X 1 " + std::to_string(dtFloat) + ";"},
      {u"p.q:1", "X 1 " + std::to_string(dtFloat) + ";"},
      {u"p.q:2", "NAMES 1 " + std::to_string(dtString) + " table;FLAG 1 " + std::to_string(dtBoolean) + ";"},
      {u"p.q:3", ""},
  };
  for (const auto& [procedure, expected] : cases)
    EXPECT_EQ(Describe(procedure), expected) << ToUtf8(procedure);
  try {
    Describe(u"nobody");
    FAIL();
  } catch (const EOraError& error) {
    EXPECT_EQ(error.ErrorCode, 4043);
  }
}

TEST_F(ProcDescription, OfMethods) {
  if (ClientHome()) GTEST_SKIP() << "Object types need Direct mode";
  Run(u"create or replace type square_t as object (side number, member function area (times number) return "
      u"number, static procedure draw (name varchar2))");
  EXPECT_EQ(Describe(u"square_t.area"), "RESULT 4 " + std::to_string(dtFloat) + ";SELF 1 " +
                                            std::to_string(dtObject) + ";TIMES 1 " + std::to_string(dtFloat) +
                                            ";");
  EXPECT_EQ(Describe(u"scott.square_t.draw"), "NAME 1 " + std::to_string(dtString) + ";");
  EXPECT_THROW(Describe(u"square_t.nobody"), EOraError);
}

TEST_F(ProcDescription, BehindADatabaseLink) {
  Run(u"create or replace function far (a varchar2, b in out number, c date default null) return nvarchar2 "
      u"is "
      u"begin b := b + 1; return a || b; end;");
  Run(u"create or replace package away is type t is table of varchar2(20) index by binary_integer; procedure "
      u"q; "
      u"procedure q (names t, flag boolean, n number); end;");
  Run(u"create synonym near for far@loopback");
  Run(u"create synonym gone for scott.away@loopback");
  Run(u"create synonym nowhere for nobody@loopback");
  const std::string function = Describe(u"far"), procedure = Describe(u"away.q:2");
  for (const char16_t* name : {u"far@loopback", u"scott.far@loopback", u"near", u"scott.near"})
    EXPECT_EQ(Describe(name), function) << ToUtf8(name);
  for (const char16_t* name : {u"away.q@loopback:2", u"gone.q:2", u"scott.gone.q:2"})
    EXPECT_EQ(Describe(name), procedure) << ToUtf8(name);
  EXPECT_EQ(Describe(u"gone.q:1"), "");
  EXPECT_THROW(Describe(u"nowhere"), EOraError);

  auto command = NewCommand(u"");
  command->CreateProcCall(u"far@loopback", true, false);
  command->Params.ParamByName(u"A").SetValue(u"x");
  command->Params.ParamByName(u"B").SetValue(4);
  command->Params[0].SetSize(10);
  command->Execute();
  EXPECT_EQ(command->Params[0].GetValue().ToString(), u"x5");
}

TEST_F(ProcDescription, MakesACall) {
  Run(u"create or replace function twice (n number, plus number default 5) return number is begin return 2 * "
      u"n + "
      u"plus; end;");
  auto command = NewCommand(u"");
  command->CreateProcCall(u"twice", true, false);
  command->Params.ParamByName(u"N").SetValue(4);
  command->Params.ParamByName(u"PLUS").SetIsBound(false);
  command->CreateProcCall(u"twice", false, false);
  command->Execute();
  EXPECT_EQ(command->Params[0].GetValue().ToInt32(), 13);
  command->Params.ParamByName(u"N").SetValue(u"6172839450617283945061728394506172839");
  command->Execute();
  EXPECT_EQ(command->Params[0].GetValue().ToString(), u"12345678901234567890123456789012345683");

  Run(u"create or replace function pair_up (a char, b nchar) return nvarchar2 is begin return a || b; end;");
  command->CreateProcCall(u"pair_up", true, false);
  command->Params[0].SetSize(10);
  command->Params[1].SetValue(u"ab");
  command->Params[2].SetValue(u"Ωж");
  command->Execute();
  EXPECT_EQ(command->Params[0].GetValue().ToString(), u"abΩж");
}

TEST_F(ProcDescription, ArgumentsOfObjectTypesAndNationalOnes) {
  if (ClientHome()) GTEST_SKIP() << "Object types need Direct mode";
  Run(u"create type pair_t as object (a number, b varchar2(10))");
  Run(u"create type pairs_t as table of pair_t");
  Run(u"create or replace package many is procedure q (n number); "
      u"procedure q (p pair_t, ps in out pairs_t, x xmltype, t nvarchar2, v varchar2); end;");
  Run(u"create or replace procedure add_to (p in out pair_t, \"N 1\" nvarchar2, c nclob default null) is "
      u"begin p := pair_t(p.a + 1, p.b || \"N 1\"); end;");
  EXPECT_EQ(Describe(u"many.q:2"), "P 1 " + std::to_string(dtObject) + ";PS 3 " + std::to_string(dtTable) +
                                       ";X 1 " + std::to_string(dtXML) + ";T 1 " + std::to_string(dtString) +
                                       ";V 1 " + std::to_string(dtString) + ";");

  Run(u"create synonym plenty for many");
  Run(u"create synonym add_up for add_to");
  EXPECT_EQ(Describe(u"plenty.q:2"), Describe(u"many.q:2"));
  for (const char16_t* name : {u"scott.add_to", u"add_up", u"\"ADD_TO\""})
    EXPECT_EQ(Describe(name).substr(0, 6), "P 3 " + std::to_string(dtObject)) << ToUtf8(name);

  auto command = NewCommand(u"");
  command->CreateProcCall(u"add_to", true, false);
  EXPECT_TRUE(command->Params.ParamByName(u"N_1").GetNational());
  EXPECT_TRUE(command->Params.ParamByName(u"C").GetNational());
  auto& pair = dynamic_cast<TOraObject&>(*command->Params.ParamByName(u"P").GetObject());
  pair.AllocObject();
  pair.WriteInteger(u"a", 4);
  pair.WriteString(u"b", u"x");
  command->Params.ParamByName(u"N_1").SetValue(u"ÿ€");
  command->Execute();
  EXPECT_EQ(pair.ReadInteger(u"a"), 5);
  EXPECT_EQ(pair.ReadString(u"b"), u"xÿ€");
  for (const char16_t* sql : {u"drop synonym plenty", u"drop synonym add_up", u"drop procedure add_to",
                              u"drop package many", u"drop type pairs_t", u"drop type pair_t"})
    Run(sql);
}

TEST_F(ProcDescription, OfManyArguments) {
  String list;
  for (int i = 1; i <= 160; ++i) list += Format(u"%sp%d number", i == 1 ? u"" : u", ", i);
  Run(u"create or replace procedure many_arguments (" + list + u") is begin null; end;");
  auto command = NewCommand(u"");
  command->CreateProcCall(u"many_arguments", true, false);
  EXPECT_EQ(command->Params.Count(), 160);
}

}  // namespace
}  // namespace tervak
