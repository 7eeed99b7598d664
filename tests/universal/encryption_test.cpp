// Columns that a server has only in encrypted form.
#include "tervak/crypto/random.h"
#include "tervak/runtime/hex.h"
#include "universal_fixture.h"

namespace tervak {
namespace {

class TEncryptionTest : public TUniversalTest {
 protected:
  TEncryptionTest() {
    Encryptor.SetKey(RandomBytes(32));
    Server->Execute(
        "create table t (id number(4) primary key, plain number, name varchar2(200), code char(100), "
        "uni nvarchar2(200), r raw(100), c clob, n nclob, b blob)");
    Server->Execute(
        "insert into t values (1, 12345678901234567890.5, 'Größe', 'k', 'ü', hextoraw('0102'), "
        "'text', 'ntext', hextoraw('FF'))");
    Server->Execute("insert into t (id, name) values (2, 'second')");
  }
  void TearDown() override {
    Query.Close();
    Connection.Disconnect();
    Server->Execute("drop table t");
  }
  void OpenTable(const String& sql = u"select * from t order by id") {
    Query.Encryption.SetEncryptor(&Encryptor);
    Query.Encryption.SetFields(kFields);
    Query.SetSQL(sql);
    Query.Open();
  }
  String Record() {
    String text;
    for (size_t i = 0; i < Query.Fields().Count(); ++i) {
      const Variant value = Query.Fields()[i]->Value();
      text += (i ? u"," : u"") +
              (value.Type() == varByteArray ? FromUtf8(ToHex(value.ByteArray())) : value.ToString());
    }
    return text;
  }
  String Stored(const String& columns) {  // as others see it
    Made<TUniQuery> other;
    other.SetConnection(&Connection);
    other.SetSQL(u"select " + columns + u" from t order by id");
    String text;
    for (other.Open(); !other.Eof(); other.Next())
      for (size_t i = 0; i < other.Fields().Count(); ++i)
        text += other.Fields()[i]->AsString().substr(0, 8) + u";";
    return text;
  }

  static constexpr const char16_t* kFields = u"name; code; uni; r; c; n; b";
  Made<TUniEncryptor> Encryptor;
};

TEST_F(TEncryptionTest, ATableIsEncryptedAndEdited) {
  OpenTable();
  const String first = Record();
  Connection.EncryptTable(u"t", Encryptor, kFields);
  EXPECT_EQ(Stored(u"name, code, uni, rawtohex(r), c, n"),
            u"TvkCrypt;TvkCrypt;TvkCrypt;4EF902AF;TvkCrypt;TvkCrypt;TvkCrypt;;;;;;");
  EXPECT_EQ(Rows(u"select count(*) from t where plain = 12345678901234567890.5"), u"1");  // was not touched

  for (const bool deferred : {false, true}) {
    SCOPED_TRACE(deferred);
    Query.Close();
    Query.SpecificOptions.SetValue(u"Oracle.DeferredLobRead", deferred ? u"True" : u"False");
    OpenTable();
    EXPECT_EQ(Record(), first);
  }
  const auto change = [&](const String& value) {
    for (const char16_t* name : {u"NAME", u"CODE", u"UNI", u"C", u"N"})
      Query.FieldByName(name).SetAsString(value);
    for (const char16_t* name : {u"R", u"B"}) Query.FieldByName(name).SetValue(Bytes{7, 8, 9});
  };
  Query.Close();
  Query.Options.SetCompressBlobMode(cbClientServer);
  Query.Open();
  Query.RefreshOptions = roAfterInsert | roAfterUpdate;
  for (const bool returning : {false, true}) {
    SCOPED_TRACE(returning);
    Query.DMLRefresh = returning;
    Query.Edit();
    change(u"neu € " + IntToStr(returning));
    Query.Post();
    const String edited = Record();
    Query.Append();
    Query.FieldByName(u"ID").SetValue(3 + returning);
    change(u"neu");
    Query.Post();
    const String added = Record();
    EXPECT_NE(added.find(u",neu,neu,neu,"), String::npos);
    Query.RefreshRecord();
    EXPECT_EQ(Record(), added);
    Query.Close();
    Query.Open();
    EXPECT_EQ(Record(), edited);
    Query.Last();
    EXPECT_EQ(Record(), added);
    Query.First();
  }
  EXPECT_EQ(Stored(u"name, rawtohex(r), c"),
            u"TvkCrypt;4EF902AF;TvkCrypt;TvkCrypt;;;TvkCrypt;4EF902AF;TvkCrypt;TvkCrypt;4EF902AF;TvkCrypt;");

  Made<TUniEncryptor> stranger;
  stranger.SetKey(RandomBytes(32));
  Query.Encryption.SetEncryptor(&stranger);
  EXPECT_EQ(MessageOf([&] { Query.Open(); }), u"Encrypted data is corrupt - Invalid hash");
  EXPECT_EQ(Rows(u"select count(*) from t"), u"4");  // the connection goes on
}

TEST_F(TEncryptionTest, AColumnUnderAnotherName) {
  OpenTable(u"select id, name as n, c txt from t order by id");
  Query.Edit();
  Query.FieldByName(u"N").SetAsString(u"new");
  Query.FieldByName(u"TXT").SetAsString(u"long");
  Query.Post();
  EXPECT_EQ(Stored(u"name, c"), u"TvkCrypt;TvkCrypt;second;;");
  Query.RefreshRecord();
  EXPECT_EQ(Record(), u"1,new,long");
  Query.Close();
  Query.Encryption.SetFields(u"name; c");
  Query.Open();
  EXPECT_EQ(Record(), u"1,new,long");
  Query.Encryption.EncryptData(true);
  EXPECT_EQ(Stored(u"name, c"), u"TvkCrypt;TvkCrypt;TvkCrypt;;");

  // A join does not tell by itself whose column it shows.
  Query.Close();
  Query.SetSQL(u"select dname, uni u, id from dept, t where deptno = 10 order by id");
  Query.SetUpdatingTable(u"t");
  Query.Encryption.SetFields(u"uni");
  Query.Open();
  Query.Edit();
  Query.FieldByName(u"U").SetAsString(u"new");
  Query.Post();
  EXPECT_EQ(Stored(u"uni"), u"TvkCrypt;;");
}

TEST_F(TEncryptionTest, CachedChangesAndSearches) {
  Encryptor.Searchable = true;
  Connection.EncryptTable(u"t", Encryptor, u"name");
  Query.SetCachedUpdates(true);
  Query.Options.UpdateBatchSize = 10;
  OpenTable(u"select id, name, c from t order by id");
  Query.Edit();
  Query.FieldByName(u"NAME").SetAsString(u"third");
  Query.Post();
  Query.Append();
  Query.FieldByName(u"ID").SetValue(3);
  Query.FieldByName(u"NAME").SetAsString(u"second");
  Query.FieldByName(u"C").SetAsString(u"a memo");
  Query.Post();
  Query.ApplyUpdates();
  Query.CommitUpdates();
  EXPECT_EQ(Stored(u"name, c"), u"TvkCrypt;text;TvkCrypt;;TvkCrypt;TvkCrypt;");

  Statement.SetSQL(u"update t set plain = 5 where name = :name");
  Statement.ParamByName(u"name").SetAsString(u"second");
  Statement.ParamByName(u"name").Encryptor = Encryptor.GetEncryptMethod();
  Statement.Execute();
  EXPECT_EQ(Statement.RowsAffected(), 2);
}

}  // namespace
}  // namespace tervak
