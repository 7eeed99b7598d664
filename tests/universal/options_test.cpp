#include "tervak/oracle/ora_properties.h"
#include "universal_fixture.h"

namespace tervak {

TEST_F(TUniversalTest, OptionLinesAreCheckedAndCompleted) {
  TSpecificOptionsList& options = Connection.SpecificOptions;
  options.Clear();
  EXPECT_EQ(options.GetValue(u"Direct"), u"");
  options.Add(u" direct=True");
  options.Add(u"oracle.schema=a.b=c");
  options.SetValue(u"ConnectMode", u"CMSYSDBA");
  EXPECT_EQ(options.Text(), u"Oracle.Direct=True\r\noracle.Schema=a.b=c\r\nOracle.ConnectMode=CMSYSDBA\r\n");
  EXPECT_EQ(options.GetValue(u"SCHEMA"), u"a.b=c");
  options.SetValue(u"Schema", u"");

  const String before = options.Text();
  const std::pair<const char16_t*, const char16_t*> refused[] = {
      {u"Direct=yes", u"Invalid value: yes for option Direct"},
      {u"IPVersion=ivIPv5", u"Invalid value: ivIPv5 for option IPVersion"},
      {u"ProxyPort=1.5", u"Invalid value: 1.5 for option ProxyPort"},
      {u"Drect=True", u"\"Drect\" is not a valid option name for Oracle UniProvider"},
      {u"KeySequence=S", u"\"KeySequence\" is not a valid option name for Oracle UniProvider"},
      {u"Orcl.Direct=True", u"Orcl is not a valid provider name"},
  };
  for (const auto& [line, message] : refused) {
    EXPECT_EQ(MessageOf([&, text = String(line)] { options.Add(text); }), message);
    EXPECT_EQ(options.Text(), before);
  }
  Query.SpecificOptions.Add(u"SequenceMode=smInsert");
  EXPECT_THROW(Query.SpecificOptions.Add(u"SequenceMode=_smInsert"), Exception);
}

TEST_F(TUniversalTest, OptionsReachTheProviderWithTheirDefaults) {
  Connection.SpecificOptions.Add(u"Schema=HR");
  Connection.Connect();
  const auto get = [&](int propId) {
    Variant value;
    Connection.InternalConnection()->GetProp(propId, value);
    return value.ToString();
  };
  EXPECT_EQ(get(prSchema), u"HR");
  EXPECT_EQ(get(prStatementCacheSize), u"20");
  EXPECT_EQ(get(prEnableSQLTimeStamp), u"True");

  Connection.SpecificOptions.SetValue(u"Schema", u"");
  EXPECT_FALSE(Connection.Connected());
  Connection.Connect();
  EXPECT_EQ(get(prSchema), u"");

  Query.SetSQL(u"select * from emp");
  Query.SpecificOptions.Add(u"FetchAll=True");
  Query.Open();
  EXPECT_TRUE(Query.IsAllFetched());
  EXPECT_THROW(Query.SpecificOptions.Add(u"FetchAll=False"), Exception);
}

TEST_F(TUniversalTest, ConnectionWithoutProvider) {
  Made<TUniConnection> connection;
  EXPECT_EQ(MessageOf([&] { connection.Connect(); }), u"Provider is not defined");
  EXPECT_EQ(MessageOf([&] { connection.SpecificOptions.Add(u"Direct=True"); }), u"Provider is not defined");
  connection.SetProviderName(u" SQL Server ");
  EXPECT_EQ(
      MessageOf([&] { connection.Connect(); }),
      u"SQL Server provider is not registered. You should add the SQLServerUniProvider unit to the uses "
      u"clause of any unit in your project or place the TSQLServerUniProvider component on the form.");
  EXPECT_EQ(MessageOf([] { Made<TUniQuery>().Open(); }), u"Connection is not defined");
}

TEST_F(TUniversalTest, ConnectionStringsSurviveARoundTrip) {
  Connection.SetPassword(u"a;b='c and d");
  const String text = Connection.ConnectString();
  const String address = FromUtf8(Server->Address());
  Made<TUniConnection> copy;
  copy.SetConnectString(text);
  EXPECT_EQ(copy.ProviderName(), u"Oracle");
  EXPECT_EQ(copy.Username(), u"scott");
  EXPECT_EQ(copy.Password(), Connection.Password());
  EXPECT_EQ(copy.Server(), address);
  EXPECT_EQ(copy.SpecificOptions.GetValue(u"Direct"), u"True");
  EXPECT_EQ(copy.ConnectString(), text);

  copy.SetConnectString(u"service name=svc;HOST=h;direct=true;PROVIDERNAME=oracle;connect mode=sysdba");
  EXPECT_EQ(copy.Server(), u"h:1521/svc");
  EXPECT_EQ(copy.SpecificOptions.GetValue(u"ConnectMode"), u"cmSysDBA");
  EXPECT_EQ(copy.Password(), u"");

  for (const char16_t* server : {u"fe80::1:1522:orcl", u"::1:1521/svc"}) {
    Made<TUniConnection> numeric;
    numeric.SetProviderName(u"Oracle");
    numeric.SpecificOptions.Add(u"Direct=True");
    numeric.SetServer(server);
    copy.SetConnectString(numeric.ConnectString());
    EXPECT_EQ(copy.Server(), server);
  }
  copy.SetConnectString(u"Provider Name=Oracle;Direct=True;Host=fe80::1");
  EXPECT_EQ(copy.Server(), u"fe80::1:1521:orcl");

  copy.SetConnectString(u"Provider Name=Oracle;Data Source=tns;Host=h;IP Version=ivIPv6");
  EXPECT_EQ(copy.Server(), u"tns");

  const String message =
      MessageOf([&] { copy.SetConnectString(u"Provider Name=Oracle;Password=s3cret;X=1"); });
  EXPECT_EQ(message, u"Connection parameter name is unknown: X");
  EXPECT_EQ(copy.Server(), u"tns");
  EXPECT_EQ(copy.Password(), u"");
}

// Who asks for a secured channel must not get a plain one.
TEST_F(TUniversalTest, SecuredChannelsAreNeverReplacedByPlainOnes) {
  for (const char16_t* option :
       {u"SSLCACert=ca.pem", u"SSLServerCertDN=CN=db", u"HttpUrl=http://127.0.0.1:1/"}) {
    Made<TUniConnection> connection;
    connection.Assign(Connection);
    connection.SpecificOptions.Add(option);
    EXPECT_THROW(connection.Connect(), Exception) << ToUtf8(option);
  }
}

// What both a component and the provider's options can say: the component, unless a line names the option.
TEST_F(TUniversalTest, AnOptionCountsForASettingOnlyWhenALineNamesIt) {
  const auto extended = [&] {
    Variant value;
    Query.RecordSet()->GetProp(prExtendedFieldsInfo, value);
    return value.ToBoolean();
  };
  const auto reopen = [&] {
    Query.Close();
    Query.Open();
  };
  Query.SetSQL(u"select * from emp");
  Query.SetFetchRows(5);
  Query.SetFetchAll(true);
  Query.Options.SetExtendedFieldsInfo(true);
  Query.Open();  // the first use of the connection
  EXPECT_TRUE(Query.IsAllFetched());
  EXPECT_TRUE(extended());
  Query.Close();
  Query.SpecificOptions.SetValue(u"HideRowId", u"False");
  Query.Open();
  EXPECT_TRUE(Query.IsAllFetched());
  Query.Close();
  Query.SpecificOptions.SetValue(u"FetchAll", u"False");
  Query.Open();
  EXPECT_FALSE(Query.IsAllFetched());
  EXPECT_FALSE(Query.FetchAll());
  Query.Close();
  Query.SpecificOptions.Clear();
  reopen();
  EXPECT_TRUE(Query.IsAllFetched());
  EXPECT_TRUE(extended());

  Made<TUniSQL> statement;
  statement.SetNonBlocking(true);
  statement.SetConnection(&Connection);
  statement.SetSQL(u"begin null; end;");
  statement.Prepare();
  EXPECT_TRUE(statement.NonBlocking());
  EXPECT_TRUE(statement.Command()->NonBlocking());
}

}  // namespace tervak
