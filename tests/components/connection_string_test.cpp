#include "tervak/components/connection_string.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "tervak/provider/provider_types.h"

namespace tervak {
namespace {

using testing::HasSubstr;
using testing::Not;
using Param = TConnectionStringParam;

constexpr StringView kModes[] = {u"cmNormal", u"cmSysDBA"};
enum { kProvider = -1001, kMode = 1008, kDirect = 1043 };

class TProviderBuilder : public TCRConnectionStringBuilder {
 public:
  static const TConnectionStringBuilderClass::Record Class;
  using TCRConnectionStringBuilder::TCRConnectionStringBuilder;

 protected:
  void InitParams() override {
    TCRConnectionStringBuilder::InitParams();
    AddParam({4, u"Direct", {}, kDirect, Param::Boolean, false, {}});
    AddParam({2, u"User ID", {u"User"}, prUsername, Param::Text, u"", {}});
    AddParam({2, u"Password", {u"PWD"}, prPassword, Param::Text, u"", {}});
    AddParam({2, u"Connect Mode", {}, kMode, Param::Enumeration, 0, kModes, u"cm"});
  }
};
const TConnectionStringBuilderClass::Record TProviderBuilder::Class{
    "TProviderBuilder", nullptr,
    &MakerOf<TProviderBuilder, TConnectionStringBuilder, TGetConnectionParam, TSetConnectionParam>};

// The name of the provider decides about the other keys, while the text is being applied.
class TUniversalBuilder : public TConnectionStringBuilder {
 public:
  using TConnectionStringBuilder::TConnectionStringBuilder;

 protected:
  void InitParams() override { AddParam({4, u"Provider Name", {}, kProvider, Param::Text, u"", {}}); }
};

class ConnectionStringTest : public testing::Test {
 protected:
  ConnectionStringTest() { FBuilder.SetConnectionString(u"Provider Name=Test"); }

  Variant Get(int code) { return FValues[code]; }
  void Set(int code, const Variant& value) {
    FValues[code] = value;
    if (code == kProvider)
      FBuilder.SetProviderBuilderClass(value.ToString() == u"Test" ? &TProviderBuilder::Class : nullptr);
    if (code == -4 && value.ToInt32() > 1000) throw Exception(u"Too many");
    if (code == prPassword && value.ToString() == u"refused") throw Exception(u"Password REFUSED is refused");
  }
  AnsiString ErrorOf(const String& text) {
    try {
      FBuilder.SetConnectionString(text);
    } catch (const EConnectionStringError& e) {
      return ToUtf8(e.Message());
    }
    return "no error";
  }

  std::map<int, Variant> FValues = {{-1, true}, {-2, false},       {-3, 0},          {-4, 100},
                                    {-5, 0},    {-6, false},       {kProvider, u""}, {kDirect, false},
                                    {kMode, 0}, {prUsername, u""}, {prPassword, u""}};
  Made<TUniversalBuilder> FBuilder{[this](int code) { return Get(code); },
                                   [this](int code, const Variant& value) { Set(code, value); }};
};

TEST_F(ConnectionStringTest, ReadsKeysAndValues) {
  const String name = u"Provider Name=Test;";
  const struct {
    String Text;
    int Code;
    Variant Value;
  } cases[] = {
      {u" LOGINPROMPT = false ;;", -1, false},
      {u"Login Prompt=0", -1, false},
      {u"Max Pool Size = 50 ; Pooling=True", -4, 50},
      {u"Persist Security Info=whatever;Pooling=1", -2, true},
      {u"Connect Mode=SysDBA", kMode, 1},
      {u"Connect Mode=cmsysdba", kMode, 1},
      {u"Connect Mode=unheard of", kMode, 0},
      {u"PWD=\"a;b=c\"", prPassword, u"a;b=c"},
      {u"PWD=rock and not Roll", prPassword, u"rock and not Roll"},
      {u"PWD='a;b'", prPassword, u"'a;b'"},
      {u"PWD=http://x/*;*/", prPassword, u"http://x/*;*/"},
      {u"User;PWD=1", prUsername, u"PWD=1"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.Text));
    FBuilder.SetConnectionString(name + c.Text);
    EXPECT_EQ(FValues[c.Code], c.Value);
  }
  // What a text does not name goes back to its default.
  FBuilder.SetConnectionString(name + u"Direct=True;Max Pool Size=7");
  FBuilder.SetConnectionString(name + u"Login Prompt=False");
  EXPECT_EQ(FValues[-4], Variant(100));
  EXPECT_EQ(FValues[kDirect], Variant(false));
}

TEST_F(ConnectionStringTest, ValuesSurviveARoundTrip) {
  const char16_t* const values[] = {u"tiger",  u"a;b",     u"a=b",     u"it's",   u"a'b;c'd",
                                    u"a/*b",   u"\"x\"",   u"\"a=b\"", u"AND or", u"//x",
                                    u"grün;ß", u"a\";\"b", u"--\u00a0"};
  for (const String value : values) {
    SCOPED_TRACE(ToUtf8(value));
    FValues[prPassword] = value;
    FValues[prUsername] = u"scott";
    FValues[kMode] = 1;
    const String text = FBuilder.GetConnectionString();
    FBuilder.SetConnectionString(u"Provider Name=Test");
    EXPECT_EQ(FValues[prPassword], Variant(u""));
    FBuilder.SetConnectionString(text);
    EXPECT_EQ(FValues[prPassword].ToString(), value);
    EXPECT_EQ(FValues[prUsername], Variant(u"scott"));
    EXPECT_EQ(FValues[kMode], Variant(1));
  }
  for (const auto* value : {u"a;b\"c", u"a\"b", u"\"a;b\"", u" a", u"a "}) {  // the format has no way
    FValues[prPassword] = value;
    EXPECT_THROW(FBuilder.GetConnectionString(), EConnectionStringError);
  }
  FBuilder.SetConnectionString(u"Provider Name=Test;Pooling=True;Max Pool Size=50");
  EXPECT_EQ(FBuilder.GetConnectionString(), u"Provider Name=Test;Pooling=True;Max Pool Size=50");
}

TEST_F(ConnectionStringTest, AFailureLeavesTheValuesAsTheyWere) {
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"=1", "Connection parameter name missing"},
      {u"Provider Name=Test;pooling=1;POOLING=1", "Connection parameter can't be added twice: POOLING"},
      {u"Provider Name=Test;Foo=1", "Connection parameter name is unknown: Foo"},
      {u"Provider Name=None;Direct=True", "Connection parameter name is unknown: Direct"},
      {u"Provider Name=Test;Max Pool Size=many",
       "Invalid connection parameter or value:\r\n  Max Pool Size=many\r\n'many' is not a valid integer "
       "value"},
      {u"Provider Name=Test;User=x;Max Pool Size=2000",
       "Invalid connection parameter or value:\r\n  Max Pool Size=2000\r\nToo many"},
  };
  FValues[prPassword] = u"a;b\"c";  // has no text
  FValues[kDirect] = true;
  const auto before = FValues;
  for (const auto& [text, message] : cases) {
    EXPECT_EQ(ErrorOf(text), message);
    EXPECT_EQ(FValues, before) << message;
  }
}

TEST_F(ConnectionStringTest, ErrorsHideSecrets) {
  EXPECT_EQ(ErrorOf(u"Provider Name=Test;Password=refused"),
            "Invalid connection parameter or value:\r\n  Password=***");
  EXPECT_THAT(ErrorOf(u"Provider Name=Test;Max Pool Size;Password=tiger"), Not(HasSubstr("tiger")));
}

}  // namespace
}  // namespace tervak
