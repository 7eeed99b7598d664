// Encrypted fields of a dataset, on the fake provider.
#include "components_fixture.h"
#include "tervak/components/update_sql.h"
#include "tervak/crypto/random.h"

namespace tervak {
namespace {

class TEncryptionTest : public ComponentsTest {
 protected:
  TEncryptionTest() {
    FEncryptor.SetKey(RandomBytes(32));
    FQuery.SetKeyFields(u"ID");
    FQuery.SetUpdateObject(&FUpdates);  // without statements: they are generated
    FQuery.Encryption.SetEncryptor(&FEncryptor);
    FQuery.Encryption.SetFields(u"secret; other");  // a query need not have them all
  }
  void SetRows(TDataTypeCode type, const std::vector<Variant>& values) {
    fake::TResult& result = FServer.Results[u"SELECT * FROM EMP"];
    result = {{{u"ID", dtInt32}, {u"SECRET", type, 2000}}, {}};
    FServer.Results[u"SELECT * FROM EMP WHERE 1=0"] = {
        {{u"ID", dtInt32}, {u"SECRET", type, 2000}, {u"OTHER", type, 2000}}, {}};
    int id = 0;
    for (const Variant& value : values) result.Rows.push_back({++id, value});
    FServer.OnExecute = [](TCRCommand&) {
      return fake::TResult{.Columns = {}, .Rows = {}, .RowsProcessed = 1};
    };
  }
  static Variant Plain(const Variant& value) {  // the fake server keeps blobs as objects
    auto* const blob = value.IsObject() ? value.ObjectAs<TBlob>() : nullptr;
    return !blob ? value : blob->IsUnicode() ? Variant(blob->GetAsWideString()) : Variant(blob->GetAsBytes());
  }

  Made<TCREncryptor> FEncryptor;
  Made<TCustomDAUpdateSQL> FUpdates;
};

TEST_F(TEncryptionTest, EveryFieldTypeIsReadAndWritten) {
  struct {
    TDataTypeCode Type;
    Variant Value, Other;
  } cases[] = {
      {dtString, u"Größe", u"x"},
      {dtExtString, u"Größe", String(900, u'ß')},
      {dtWideString, u"日本", u"x"},
      {dtExtWideString, u"日本", u"a longer text"},
      {dtVarBytes, Bytes{0, 1, 2}, Bytes{9}},
      {dtExtVarBytes, Bytes{0, 1, 2}, Bytes(1500, 9)},
      {dtBlob, Bytes{0, 1, 2}, Bytes(100'000, 9)},
      {dtMemo, u"Größe", String(100'000, u'ß')},
      {dtWideMemo, u"日本", u"x"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Type);
    FQuery.Close();
    SetRows(test.Type, {FEncryptor.EncryptValue(test.Value), test.Value, Variant::Null()});
    FQuery.Open();
    TField& field = FQuery.FieldByName(u"SECRET");
    EXPECT_EQ(field.Value(), test.Value);
    FQuery.Next();
    EXPECT_EQ(field.Value(), test.Value);  // was never encrypted
    FQuery.Next();
    EXPECT_TRUE(field.IsNull());

    FQuery.Edit();
    field.SetValue(test.Other);
    FQuery.Post();
    EXPECT_EQ(field.Value(), test.Other);
    const Variant sent = Plain(FServer.Executed.back().Params[0]);
    const std::optional<Variant> read =
        FEncryptor.DecryptValue(test.Type == dtMemo ? Variant(AnsiString(sent.ToAnsi())) : sent);
    ASSERT_TRUE(read);
    EXPECT_EQ(*read, test.Other);
  }
}

TEST_F(TEncryptionTest, WhatCannotBeReadIsAnError) {
  String damaged = FEncryptor.EncryptValue(u"secret").ToString();
  damaged[30] = damaged[30] == u'A' ? u'B' : u'A';
  std::vector<Variant> values(40, FEncryptor.EncryptValue(u"fine"));
  values[30] = damaged;
  for (const TDataTypeCode type : {dtString, dtExtWideString, dtMemo}) {
    SetRows(type, values);
    FQuery.Open();
    EXPECT_EQ(MessageOf([&] {
                while (!FQuery.Eof()) FQuery.Next();
              }),
              u"Encrypted data is corrupt - Invalid hash");
    EXPECT_EQ(FQuery.RecordSet()->GetRecordCount(), 25);  // the blocks before it
    FQuery.Close();
  }
  Made<TCREncryptor> other;
  other.SetKey(RandomBytes(32));
  FQuery.Encryption.SetEncryptor(&other);
  EXPECT_EQ(MessageOf([&] { FQuery.Open(); }), u"Encrypted data is corrupt - Invalid hash");
  EXPECT_FALSE(FQuery.Active());

  FQuery.Encryption.SetFields(u"ID");
  EXPECT_EQ(MessageOf([&] { FQuery.Open(); }), u"Data type can't be encrypted: Integer");
  for (const char16_t* names : {u"SECRT", u"OTHER, SECRT"}) {  // would be written in the clear
    FQuery.Close();
    FQuery.Encryption.SetFields(names);
    FQuery.Open();
    FQuery.Edit();
    FQuery.FieldByName(u"SECRET").SetAsString(u"x");
    EXPECT_EQ(MessageOf([&] { FQuery.Post(); }), u"Field SECRT not found");
    FQuery.Cancel();
  }
  FStatement.SetSQL(u"UPDATE EMP SET SECRET = :S");
  FStatement.ParamByName(u"S").SetAsInteger(1);
  FStatement.ParamByName(u"S").Encryptor = other.GetEncryptMethod();
  EXPECT_EQ(MessageOf([&] { FStatement.Execute(); }), u"Data type can't be encrypted: Integer");
}

TEST_F(TEncryptionTest, EndsWithItsEncryptor) {
  SetRows(dtString, {u"plain"});
  {
    Made<TCREncryptor> shortLived;
    shortLived.SetKey(RandomBytes(32));
    FQuery.Encryption.SetEncryptor(&shortLived);
    FQuery.Open();
    FStatement.SetSQL(u"UPDATE EMP SET SECRET = :S");
    FStatement.ParamByName(u"S").SetAsString(u"secret");
    FStatement.ParamByName(u"S").Encryptor = shortLived.GetEncryptMethod();
  }
  EXPECT_FALSE(FQuery.Active());
  EXPECT_EQ(FQuery.Encryption.Encryptor(), nullptr);
  FStatement.Execute();
  EXPECT_TRUE(FServer.Executed.back().Params[0].ToString().starts_with(u"TvkCrypt"));
}

TEST_F(TEncryptionTest, EncryptsWhatIsThere) {
  FEncryptor.Searchable = true;
  SetRows(dtString, {u"a", FEncryptor.EncryptValue(u"b"), Variant::Null()});
  FQuery.SetKeyFields(u"SECRET");  // the old values are looked for as they are stored
  EXPECT_EQ(MessageOf([&] {
              FQuery.Open();
              FQuery.Encryption.EncryptData(true);
            }),
            u"Field OTHER not found");
  FQuery.Close();
  FQuery.Encryption.SetFields(u"SECRET");
  for (const bool cached : {false, true}) {
    SCOPED_TRACE(cached);
    FQuery.Close();
    FQuery.SetCachedUpdates(cached);
    FQuery.Open();
    FServer.Executed.clear();
    FServer.Log.clear();
    FQuery.Encryption.EncryptData(false);
    ASSERT_EQ(FServer.Executed.size(), 3u);
    EXPECT_EQ(FServer.Executed[0].Params, (fake::TRow{FEncryptor.EncryptValue(u"a"), u"a"}));
    EXPECT_EQ(FServer.Executed[1].Params,
              (fake::TRow{FEncryptor.EncryptValue(u"b"), FEncryptor.EncryptValue(u"b")}));
    EXPECT_EQ(FServer.Count(u"commit"), 1);
    FServer.Executed.clear();
    FQuery.Encryption.EncryptData(false);
    EXPECT_EQ(FServer.Executed[0].Params[1], FEncryptor.EncryptValue(u"a"));

    FServer.Fail(u"execute UPDATE", {.Skip = 1});
    EXPECT_THROW(FQuery.Encryption.EncryptData(false), Exception);
    EXPECT_EQ(FServer.Count(u"rollback") - FServer.Count(u"rollback to"), 1);
    EXPECT_EQ(FQuery.State(), dsBrowse);
    EXPECT_FALSE(FQuery.UpdatesPending());
  }
  FEncryptor.Searchable = false;
  FQuery.Close();
  FQuery.SetCachedUpdates(false);
  FQuery.Open();
  EXPECT_TRUE(MessageOf([&] {
                FQuery.Next();  // to one that is encrypted already
                FQuery.Delete();
              }).starts_with(u"Field 'SECRET' is encrypted"));
}

}  // namespace
}  // namespace tervak
