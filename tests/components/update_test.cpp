// The statements that a dataset writes its changes with, and what becomes of their answers.
#include "components_fixture.h"
#include "tervak/components/update_sql.h"

namespace tervak {
namespace {

// Writes to the table of its query, as the datasets of a provider do.
class TWritingService : public TDADataSetService {
 public:
  using TDADataSetService::TDADataSetService;
  bool IsUpdateAllowed() override { return true; }
};
class TWritingDataSet : public TCustomDADataSet {
 public:
  using TCustomDADataSet::TCustomDADataSet;

 protected:
  TDataSetServiceClass GetDataSetServiceClass() const override {
    static constexpr ClassRecord<TDataSetService, TMemDataSet&> record{
        "TWritingService", nullptr, MakerOf<TWritingService, TDataSetService, TMemDataSet&>};
    return &record;
  }
};

class UpdateTest : public ComponentsTest {
 protected:
  UpdateTest() {
    FServer.OnExecute = [this](TCRCommand&) { return fake::TResult{{}, {}, FRowsFound}; };
    FData.SetConnection(&FConnection);
  }
  void Open(const String& sql, fake::TResult result) {
    FData.Close();
    FServer.Results[sql] = std::move(result);
    FData.SetSQL(sql);
    FData.Open();
  }
  void OpenEmp() {
    FData.SetKeyFields(u"ID");
    Open(u"SELECT * FROM EMP", {{{u"ID", dtInt32}, {u"NAME", dtString, 20}, {u"SAL", dtFloat}},
                                {{1, u"KING", 5000.0}, {2, u"FORD"}}});
  }
  // The last statement with its parameters: "DELETE FROM EMP WHERE ID = :Old_ID <1>".
  String Last() {
    const auto& last = FServer.Executed.back();
    String text;
    for (const char16_t c : last.SQL)
      if (c == u'\n')
        text += text.ends_with(u' ') ? u"" : u" ";
      else if (c != u'\r' && !(c == u' ' && text.ends_with(u' ')))
        text += c;
    text = Trim(text);
    for (const Variant& value : last.Params) text += u" <" + value.ToString() + u">";
    return text;
  }
  void Change(const String& field, const Variant& value) {
    FData.Edit();
    FData.FieldByName(field).SetValue(value);
    FData.Post();
  }

  int FRowsFound = 1;
  Made<TWritingDataSet> FData;
};

TEST_F(UpdateTest, StatementsNameWhatChanged) {
  OpenEmp();
  Change(u"NAME", u"QUEEN");
  EXPECT_EQ(Last(), u"UPDATE EMP SET NAME = :NAME WHERE ID = :Old_ID <QUEEN> <1>");
  FData.Options.UpdateAllFields = true;
  Change(u"ID", 3);
  EXPECT_EQ(Last(),
            u"UPDATE EMP SET ID = :ID, NAME = :NAME, SAL = :SAL WHERE ID = :Old_ID <3> <QUEEN> <5000> <1>");
  FData.Options.UpdateAllFields = false;
  FData.Append();
  FData.FieldByName(u"ID").SetValue(4);
  FData.Post();
  EXPECT_EQ(Last(), u"INSERT INTO EMP (ID) VALUES (:ID) <4>");
  FData.Delete();
  EXPECT_EQ(Last(), u"DELETE FROM EMP WHERE ID = :Old_ID <4>");

  // Without a key the whole record is looked for.
  FData.Close();
  FData.SetKeyFields({});
  FServer.MetaData[u"indexcolumns"] = {};
  FData.Open();
  FData.Next();
  FData.Delete();
  EXPECT_EQ(Last(), u"DELETE FROM EMP WHERE ID = :Old_ID AND NAME = :Old_NAME AND SAL IS NULL <2> <FORD>");
  FData.Close();
  const auto index = [](const char16_t* name, const char16_t* column) {
    return fake::TRow{u"", u"S", u"EMP", u"", u"S", name, column, 1, u"ASC"};
  };
  FServer.MetaData[u"indexcolumns"] = {index(u"A", u"NAME"), index(u"A", u"SAL"), index(u"B", u"ID")};
  FData.Open();
  FData.Delete();
  EXPECT_EQ(Last(), u"DELETE FROM EMP WHERE NAME = :Old_NAME AND SAL = :Old_SAL <KING> <5000>");
}

TEST_F(UpdateTest, EveryValueHasAParameterOfItsOwn) {
  FData.SetKeyFields(u"ID");
  Open(u"SELECT * FROM T",
       {{{u"ID", dtInt32}, {u"OLD_ID", dtInt32}, {u"First Name", dtString, 9}}, {{1, 10, u"a"}}});
  Change(u"OLD_ID", 11);
  EXPECT_EQ(Last(), u"UPDATE T SET OLD_ID = :OLD_ID WHERE ID = :Old_1 <11> <1>");
  Change(u"First Name", u"b");
  EXPECT_EQ(Last(), u"UPDATE T SET \"First Name\" = :\"First Name\" WHERE ID = :Old_ID <b> <1>");
}

TEST_F(UpdateTest, RowsThatAreNotFound) {
  OpenEmp();
  FRowsFound = 0;
  EXPECT_EQ(MessageOf([&] { FData.Delete(); }), u"Update failed. Found 0 records");
  EXPECT_EQ(FData.GetRecordCount(), 2);
  EXPECT_EQ(MessageOf([&] { Change(u"NAME", u"x"); }), u"Update failed. Found 0 records");
  FData.Cancel();
  EXPECT_EQ(FData.FieldByName(u"NAME").AsString(), u"KING");
  FData.Options.StrictUpdate = false;
  Change(u"NAME", u"x");
  EXPECT_EQ(FData.RowsAffected(), 0);
  EXPECT_EQ(FConnection.ConnectCount(), 0);

  FRowsFound = 1;
  FData.UpdateSQL(TStatementType::stLock)->SetText(u"BEGIN LOCK_IT(:ID); END;");
  FData.LockMode = lmPessimistic;
  FData.SetName(u"ABCDEFGHIJKLMNOPQRSTUVWXYZABCDEFGHIJ");
  FConnection.Connect();
  FConnection.StartTransaction();
  FServer.Fail(u"execute BEGIN");
  EXPECT_THROW(FData.Edit(), EDAError);
  EXPECT_EQ(FServer.Log.back(), u"rollback to LOCK_ABCDEFGHIJKLMNOPQRSTUVWXY");
  EXPECT_EQ(FData.State(), dsBrowse);
}

TEST_F(UpdateTest, ACommitThatIsRefusedLeavesTheRecordLocked) {
  OpenEmp();
  FData.LockMode = lmPessimistic;
  FData.UpdateSQL(TStatementType::stLock)->SetText(u"LOCK");
  FConnection.Connect();
  FData.Edit();
  FData.FieldByName(u"NAME").SetValue(u"x");
  FServer.Fail(u"commit");
  EXPECT_THROW(FData.Post(), EDAError);
  EXPECT_EQ(Last(), u"LOCK");
  FServer.Log.clear();
  FData.Post();
  EXPECT_EQ(FServer.Log.back(), u"commit");
  FData.Edit();
  FData.FieldByName(u"NAME").SetValue(u"y");
  FServer.Fail(u"commit");
  EXPECT_THROW(FData.Cancel(), EDAError);  // others may have worked in the transaction
  EXPECT_EQ(FData.State(), dsBrowse);
  EXPECT_EQ(FData.FieldByName(u"NAME").AsString(), u"x");
}

TEST_F(UpdateTest, ParametersOfTheUsersStatements) {
  Made<TCustomDADataSet> master;
  Made<TDataSource> source;
  source.SetDataSet(&master);
  master.SetConnection(&FConnection);
  FServer.Results[u"SELECT * FROM DEPT"] = {{{u"DEPTNO", dtInt32}}, {{10}}};
  master.SetSQL(u"SELECT * FROM DEPT");
  master.Open();
  FData.SetMasterSource(&source);
  OpenEmp();
  FData.UpdateSQL(TStatementType::stUpdate)->SetText(u"P(:ID, :OLD_ID, :2, :OLD_NAME, :MAS_DEPTNO)");
  FData.Edit();
  FData.FieldByName(u"ID").SetValue(7);
  FData.FieldByName(u"NAME").SetValue(u"new");
  FData.Post();
  EXPECT_EQ(Last(), u"P(:ID, :OLD_ID, :2, :OLD_NAME, :MAS_DEPTNO) <7> <1> <new> <KING> <10>");

  FData.UpdateSQL(TStatementType::stDelete)->SetText(u"P(:NOTHING)");
  EXPECT_EQ(MessageOf([&] { FData.Delete(); }), u"Not found field corresponding parameter NOTHING");
  FData.BeforeUpdateExecute = [](auto&, TStatementTypes types, TDAParams& params) {
    EXPECT_TRUE(types.Has(TStatementType::stDelete));
    params.ParamByName(u"nothing").SetAsInteger(99);
  };
  FData.Delete();
  EXPECT_EQ(Last(), u"P(:NOTHING) <99>");
  FData.BeforeUpdateExecute = nullptr;

  // What a statement returns goes into the record.
  FData.UpdateSQL(TStatementType::stInsert)->SetText(u"INSERT (:NAME) RETURNING (:ID)");
  FServer.Results[u"INSERT (:NAME) RETURNING (:ID)"] = {{}, {}, 1, {{u"ID", 42}}};
  FData.BeforeUpdateExecute = [](auto&, TStatementTypes, TDAParams& params) {
    params.ParamByName(u"ID").ParamType = ptOutput;
  };
  FData.Options.ReturnParams = true;
  FData.Append();
  FData.FieldByName(u"NAME").SetValue(u"x");
  FData.Post();
  EXPECT_EQ(FData.FieldByName(u"ID").AsInteger(), 42);
}

TEST_F(UpdateTest, RefreshesThroughTheQueryWhenToldTo) {
  OpenEmp();
  FData.UpdateSQL(TStatementType::stRefresh)->SetText(u"where ID = :ID");
  FServer.OnExecute = [](TCRCommand&) {
    return fake::TResult{{{u"ID", dtInt32}, {u"NAME", dtString, 20}}, {{1, u"PRINCE"}}};
  };
  FData.RefreshRecord();
  EXPECT_EQ(Last(), u"SELECT * FROM EMP WHERE ID = :ID <1>");
  EXPECT_EQ(FData.FieldByName(u"NAME").AsString(), u"PRINCE");
  FData.SetLocalUpdate(true);
  FData.Delete();
  EXPECT_EQ(FData.FieldByName(u"NAME").AsString(), u"FORD");
}

TEST_F(UpdateTest, UpdateObjects) {
  Made<TCustomDAUpdateSQL> updates;
  Made<TCustomDASQL> statement;
  statement.SetConnection(&FConnection);
  statement.SetSQL(u"BEGIN REMOVE(:OLD_ID); END;");
  EXPECT_EQ(MessageOf([&] { updates.ExecSQL(ukDelete); }), u"DataSet must be defined");
  updates.SetStatementObject(TStatementType::stDelete, &statement);
  updates.SQL(TStatementType::stUpdate).SetText(u"BEGIN CHANGE(:ID, :NAME); END;");
  FQuery.SetUpdateObject(&updates);  // which can write nothing without it
  FQuery.Open();
  FQuery.Delete();
  EXPECT_EQ(Last(), u"BEGIN REMOVE(:OLD_ID); END; <1>");
  updates.ExecSQL(ukModify);
  EXPECT_EQ(Last(), u"BEGIN CHANGE(:ID, :NAME); END; <2> <name 2>");

  EXPECT_THROW(updates.SetStatementObject(TStatementType::stInsert, &FQuery), Exception);
  EXPECT_EQ(MessageOf([&] { updates.SetStatementObject(TStatementType::stInsert, &FConnection); }),
            u"Only TCustomDADataSet and TCustomDASQL objects are allowed in update properties");
  {
    Made<TCustomDASQL> gone;
    updates.SetStatementObject(TStatementType::stInsert, &gone);
  }
  EXPECT_EQ(updates.StatementObject(TStatementType::stInsert), nullptr);
  FData.SetUpdateObject(&updates);  // is taken from the other dataset
  EXPECT_EQ(FQuery.UpdateObject(), nullptr);
}

TEST_F(UpdateTest, DefaultValuesOfNewRecords) {
  OpenEmp();
  FServer.Results[u"SELECT USER, F(1)"] = {{{u"A", dtString, 20}, {u"B", dtFloat}}, {{u"SCOTT", 2.5}}};
  const auto defaults = [&](const char16_t* id, const char16_t* name, const char16_t* sal) {
    FData.FieldByName(u"ID").DefaultExpression = id;
    FData.FieldByName(u"NAME").DefaultExpression = name;
    FData.FieldByName(u"SAL").DefaultExpression = sal;
    FData.Append();
    String values;
    for (TField* field : FData.Fields()) values += field->AsString() + u";";
    FData.Cancel();
    return values;
  };
  EXPECT_EQ(defaults(u"((0))", u"('none')", u"1.5"), u"0;none;1.5;");
  EXPECT_EQ(FServer.Count(u"execute"), 1);
  EXPECT_EQ(defaults(u"", u"USER", u"F(1)"), u";SCOTT;2.5;");
  EXPECT_EQ(FServer.Count(u"execute"), 2);
}

TEST_F(UpdateTest, ServesThoseWhoOnlyKnowFields) {
  OpenEmp();
  Made<TDAParams> values;
  values.CreateParam(ftInteger, u"a", ptUnknown).SetAsInteger(5);
  values.CreateParam(ftString, u"b", ptUnknown).SetAsString(u"x");
  EXPECT_EQ(FData.ExecuteStatement(u"UPDATE T SET B = ? /* ? */ WHERE C = '?' OR A = ?", values), 1);
  EXPECT_EQ(Last(), u"UPDATE T SET B = :1 /* ? */ WHERE C = '?' OR A = :2 <5> <x>");

  FQuery.SetLocalUpdate(true);
  FQuery.Open();
  FQuery.Edit();
  FQuery.FieldByName(u"NAME").SetValue(u"new");
  EXPECT_FALSE(FData.UpdateRecord(ukModify, FQuery));
  EXPECT_TRUE(FQuery.FieldByName(u"ID").ProviderFlags & pfInKey);
  FData.UpdateSQL(TStatementType::stUpdate)->SetText(u"P(:OLD_NAME, :NAME)");
  for (const bool commit : {true, false}) {
    FServer.Log.clear();
    FData.StartUpdates();
    EXPECT_TRUE(FData.UpdateRecord(ukModify, FQuery));
    EXPECT_TRUE(FData.UpdateRecord(ukModify, FQuery));
    FData.EndUpdates(commit);
    EXPECT_EQ(Last(), u"P(:OLD_NAME, :NAME) <KING> <new>");
    EXPECT_EQ(FServer.Log.front(), u"start");
    EXPECT_EQ(FServer.Log.back(), commit ? u"commit" : u"rollback");
    EXPECT_EQ(FServer.Count(u"commit") + FServer.Count(u"rollback"), 1);
  }

  Open(u"SELECT NAME, ID FROM EMP ORDER BY NAME DESC, 2, NOTHING",
       {{{u"NAME", dtString, 9}, {u"ID", dtInt32}}, {}});
  EXPECT_EQ(FData.DefaultOrder().Fields, u"NAME;ID");
  EXPECT_EQ(FData.DefaultOrder().DescFields, u"NAME");
}

TEST_F(UpdateTest, UpdatesOfAConnectionGoOutTogether) {
  Made<TWritingDataSet> second;
  second.SetConnection(&FConnection);
  FServer.Results[u"SELECT * FROM DEPT"] = {{{u"DEPTNO", dtInt32}}, {{10}, {20}}};
  second.SetSQL(u"SELECT * FROM DEPT");
  second.SetKeyFields(u"DEPTNO");
  FData.SetCachedUpdates(true);
  second.SetCachedUpdates(true);
  OpenEmp();
  second.Open();
  Change(u"NAME", u"x");
  second.Delete();
  FServer.Fail(u"execute DELETE");
  EXPECT_THROW(FConnection.ApplyUpdates(), EDAError);
  EXPECT_EQ(FServer.Log.back(), u"rollback");
  EXPECT_TRUE(FData.UpdatesPending());  // the rollback took it back
  FConnection.ApplyUpdates();
  EXPECT_EQ(FServer.Log.back(), u"commit");
  EXPECT_EQ(FServer.Count(u"execute UPDATE"), 2);
  EXPECT_FALSE(FData.UpdatesPending() || second.UpdatesPending());

  FServer.Log.clear();
  FConnection.SetAutoCommit(false);
  Change(u"NAME", u"y");
  FConnection.ApplyUpdates();
  EXPECT_EQ(FServer.Count(u"execute UPDATE"), 1);
  EXPECT_EQ(FServer.Count(u"commit"), 0);
  Made<TCustomDADataSet> foreign;
  foreign.SetName(u"Other");
  EXPECT_EQ(MessageOf([&] { FConnection.ApplyUpdates({&foreign}); }),
            u"Cannot update, Other is not owned by ");
}

TEST_F(UpdateTest, ACommitWithoutAnAnswerIsNotRepeated) {
  FConnection.Options.LocalFailover = true;
  FData.SetCachedUpdates(true);
  OpenEmp();
  Change(u"NAME", u"x");
  FServer.Fail(u"commit", {.Fatal = true});
  EXPECT_THROW(FConnection.ApplyUpdates(), EDAError);
  EXPECT_EQ(FServer.Count(u"execute UPDATE"), 1);
}

}  // namespace
}  // namespace tervak
