// Parameters of stored procedures as the server describes them, and calls that are built from them.
#include "oracle_fixture.h"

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
  const std::pair<const char16_t*, std::string> cases[] = {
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
}

}  // namespace
}  // namespace tervak
