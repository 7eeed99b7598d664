#include <gtest/gtest.h>

#include "fake_provider/fake_provider.h"

namespace tervak {
namespace {

class CommandTest : public testing::Test {
 protected:
  CommandTest() {
    FConnection->Connect();
    FCommand.SetConnection(FConnection.get());
  }

  fake::TServer FServer;
  Own<TCRConnection> FConnection = fake::ConnectionClass().Make();
  Made<fake::TCommand> FCommand;
};

TEST_F(CommandTest, FindsPlaceholders) {
  struct TCase {
    String SQL, Final;
    std::vector<String> Names;
    int SQLType;
  };
  const TCase cases[] = {
      {u"SELECT 1 FROM t", u"SELECT 1 FROM t", {}, stUndetected},
      {u"SELECT :a, ':b' /* :c */, \":d\" FROM t -- :e\nWHERE x = :a",
       u"SELECT ?, ':b' /* :c */, \":d\" FROM t -- :e\nWHERE x = ?",
       {u"a", u"a"},
       stSelect},
      {u"BEGIN x := :v::int; END;", u"BEGIN x := ?::int; END;", {u"v"}, stOther},
      {u"UPDATE t SET a = :\"My Name\", b = :1, c = :1a, d = :@r",
       u"UPDATE t SET a = ?, b = ?, c = ?, d = ?",
       {u"My Name", u"1", u"1a", u"@r"},
       stUpdate},
      {u"delete from t where id = :order", u"delete from t where id = ?", {u"ORDER"}, stDelete},
      {u"a : b :", u"a : b :", {}, stOther},
  };
  for (const TCase& c : cases) {
    SCOPED_TRACE(ToUtf8(c.SQL));
    FCommand.SetSQL(c.SQL);
    EXPECT_EQ(FCommand.FinalSQL, c.Final);
    EXPECT_EQ(FCommand.SQLType, c.SQLType);
    ASSERT_EQ(FCommand.Params.Count(), static_cast<int>(c.Names.size()));
    ASSERT_EQ(FCommand.ParamsInfo.size(), c.Names.size());
    for (size_t i = 0; i < c.Names.size(); ++i) {
      EXPECT_EQ(FCommand.Params[static_cast<int>(i)].GetName(), c.Names[i]);
      const TDAParamInfo& info = FCommand.ParamsInfo[i];
      EXPECT_EQ(FCommand.FinalSQL.substr(info.StartPosition - 1, info.EndPosition - info.StartPosition),
                u"?");
    }
  }
  EXPECT_EQ(FCommand.ParseSQL(u"x = :a", nullptr, u"@"), u"x = @a");
}

TEST_F(CommandTest, TellsStatementsApart) {
  const std::pair<const char16_t*, int> cases[] = {
      {u"  /* c */ select a from t", stSelect},  {u"SELECT (SELECT a FROM t)", stSelectWithoutFrom},
      {u"SELECT a INTO b FROM t", stSelectInto}, {u"WITH q AS (SELECT 1 FROM t) SELECT * FROM q", stSelect},
      {u"INSERT INTO t VALUES (1)", stInsert},   {u"CREATE TABLE t (a INT)", stOther},
  };
  for (const auto& [sql, type] : cases) {
    FCommand.SetSQL(sql);
    FCommand.ParseSQLType();
    EXPECT_EQ(FCommand.SQLType, type) << ToUtf8(sql);
  }
}

class BatchTest : public CommandTest {
 protected:
  BatchTest() {
    FCommand.SetSQL(u"INSERT INTO t VALUES (:a)");
    FCommand.Params[0].SetValueArr(&FValues);
    FCommand.OnAfterExecute = [&](bool success) { FOutcomes.push_back(success); };
  }
  std::vector<String> Steps() {
    std::vector<String> steps;
    for (const String& entry : FServer.Log)
      if (!entry.starts_with(u"row") && !entry.starts_with(u"execute")) steps.push_back(entry.substr(0, 13));
    FServer.Log.clear();
    return steps;
  }

  Variant::Array FValues = {1, 2, 3};
  std::vector<bool> FOutcomes;
};

TEST_F(BatchTest, LeavesTheTransactionAsItWasWhenItFails) {
  FServer.Log.clear();
  FServer.Fail(u"row", {.Skip = 2});
  EXPECT_THROW(FCommand.ExecuteBatch(3), fake::TError);
  EXPECT_EQ(Steps(), (std::vector<String>{u"start", u"rollback"}));

  TCRTransaction& transaction = FConnection->GetInternalTransaction();
  transaction.StartTransaction();
  FServer.Log.clear();
  FServer.Fail(u"row", {.Skip = 1});
  EXPECT_THROW(FCommand.ExecuteBatch(3), fake::TError);
  EXPECT_EQ(FServer.Log.back().substr(0, 25), u"rollback to SAVEPOINT_BU_");
  EXPECT_TRUE(transaction.GetInTransaction());
  FServer.Fail(u"savepoint");
  EXPECT_THROW(FCommand.ExecuteBatch(3), fake::TError);
  // Nothing holds its lock any more.
  std::thread([&] {
    transaction.Lock();
    transaction.Unlock();
  }).join();
  EXPECT_EQ(FOutcomes, (std::vector<bool>{false, false, false}));
}

TEST_F(BatchTest, RunsItsRowsInATransactionOfItsOwn) {
  FServer.Log.clear();
  FCommand.ExecuteBatch(2, 1);
  EXPECT_EQ(Steps(), (std::vector<String>{u"start", u"commit"}));
  ASSERT_EQ(FServer.Executed.size(), 2u);
  EXPECT_EQ(FServer.Executed[0].Params[0], Variant(2));
  EXPECT_EQ(FServer.Executed[1].Params[0], Variant(3));
  EXPECT_EQ(FOutcomes, std::vector<bool>{true});

  EXPECT_THROW(FCommand.ExecuteBatch(3, 1), Exception);  // more rows than there are values
  FCommand.SetSQL(u"SELECT :a FROM t");
  EXPECT_THROW(FCommand.ExecuteBatch(1), Exception);
  EXPECT_EQ(FServer.Executed.size(), 2u);
}

TEST(ParamDesc, ArraysAndNulls) {
  Made<TParamDesc> param;
  Variant::Array values = {1, Variant::Null(), u"x"};
  param.SetValue(Variant::ArrayRef(&values));
  EXPECT_EQ(param.GetArraySize(), 3);
  EXPECT_TRUE(param.GetItemNull(1));
  param.SetItemValue(0, 7);
  EXPECT_EQ(values[0], Variant(7));
  EXPECT_THROW(param.GetItemValue(3), ERangeError);
  param.SetSize(10);  // another layout: the array is let go
  EXPECT_TRUE(param.GetValue().IsEmpty());
  param.ResetArraySize();
  param.SetValue(Variant::Null());
  EXPECT_TRUE(param.GetNull());

  Variant::Array none;
  param.SetValueArr(&none);
  EXPECT_TRUE(param.GetItemNull(0));
  param.SetItemValue(0, 5);
  EXPECT_EQ(param.GetItemValue(0), Variant(5));

  auto blob = NewShared<TBlob>();
  param.SetItemObject(0, blob.Get());
  param.SetItemObject(0, blob.Get());
  EXPECT_EQ(blob->RefCount(), 2);
  param.SetItemValue(0, 1);
  EXPECT_EQ(blob->RefCount(), 1);
}

TEST(ParamDesc, NothingSecretStaysInTheClear) {
  Made<TParamDesc> param;
  param.SetEncryptor([](const Variant& plain) {
    Bytes bytes = plain.ToBytes();
    for (uint8_t& b : bytes) ++b;
    return plain.IsStr() ? Variant(AnsiString(bytes.begin(), bytes.end())) : Variant(bytes);
  });
  param.SetDataType(dtString);
  param.SetValue(u"abc");
  EXPECT_EQ(param.GetValue(), Variant(u"bcd"));
  Variant::Array texts = {u"abc", Variant::Null()};
  param.SetValueArr(&texts);
  EXPECT_EQ(param.GetItemValue(0), Variant(u"bcd"));
  EXPECT_TRUE(param.GetItemNull(1));
  EXPECT_EQ(texts[0], Variant(u"abc"));                                         // the caller's own
  EXPECT_THROW(param.SetObject(NewShared<TVariantObject>().Get()), Exception);  // it would go as it is

  auto blob = NewShared<TBlob>();
  blob->SetAsAnsiString("abc");
  Variant::Array blobs = {blob};
  param.SetDataType(dtBlob);
  param.SetObjectArr(&blobs);
  auto* encrypted = dynamic_cast<TBlob*>(param.GetItemObject(0));
  ASSERT_TRUE(encrypted);
  EXPECT_EQ(encrypted->GetAsAnsiString(), "bcd");
  EXPECT_EQ(blob->GetAsAnsiString(), "abc");
  param.ResetArraySize();
  param.SetDataType(dtInt32);
  EXPECT_THROW(param.SetValue(1), Exception);
}

}  // namespace
}  // namespace tervak
