// A provider with habits other than Oracle's: it has a parameter for every placeholder, not for every name.
#include "fake_provider/fake_provider.h"
#include "universal_fixture.h"

namespace tervak {

namespace {

class TOtherSqlFormatter : public TUniSqlFormatter {
 public:
  TOtherSqlFormatter() : TUniSqlFormatter({}, {}, &TSQLParser::Class) {}
};

class TOtherProvider : public TUniProvider {
 public:
  String GetProviderName() const override { return u"ODBC"; }
  TCRConnectionClass GetConnectionClass() const override { return fake::ConnectionClass(); }
  TConnectionStringBuilderClass GetConnectionStringClass() const override { return {}; }
  TSQLParserClass GetParserClass() const override { return &TSQLParser::Class; }
  TDataSetServiceClass GetDataSetServiceClass() const override { return {}; }
  TDAScriptProcessorClass GetScriptProcessorClass() const override { return {}; }
  const TFieldTypeMap& GetFieldTypeMap() const override { return DefaultFieldTypeMap(); }
  std::unique_ptr<TUniSqlFormatter> CreateSqlFormatter() const override {
    return std::make_unique<TOtherSqlFormatter>();
  }

 protected:
  void CreateOptions(TOptionsKind, TOptionsList&) override {}
};

}  // namespace

TEST(OtherProvider, OneParameterForEveryName) {
  TUniProviders::Get().RegisterProvider(New<TOtherProvider>());
  fake::TServer server;
  Made<TUniConnection> connection;
  connection.SetProviderName(u"odbc");
  Made<TUniSQL> statement;
  statement.SetConnection(&connection);
  statement.SetSQL(u"update t set a = :a, b = :b where a <> :A");
  connection.Connect();
  statement.Prepare();
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(statement.Params().Count(), 2u);
    statement.ParamByName(u"A").SetAsInteger(i);
    statement.ParamByName(u"B").SetAsInteger(-i);
    statement.Execute();
    EXPECT_EQ(server.Executed.back().Params, (fake::TRow{i, -i, i}));
  }
  EXPECT_EQ(server.Count(u"prepare"), 1);
  EXPECT_EQ(connection.ConnectCount(), 2);

  server.Fail(u"execute", {.Code = 3113, .Fatal = true});
  EXPECT_THROW(statement.Execute(), EUniError);
  EXPECT_EQ(connection.ConnectCount(), 0) << "what was prepared there is lost";
  statement.Execute();
  EXPECT_TRUE(connection.Connected());
}

}  // namespace tervak
