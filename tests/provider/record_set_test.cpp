#include <gtest/gtest.h>

#include <cstring>

#include "fake_provider/fake_provider.h"

namespace tervak {
namespace {

using fake::TRow;

class RecordSetTest : public testing::Test {
 protected:
  RecordSetTest() {
    FConnection->Connect();
    FData = FConnection->GetRecordSetClass().Make();
    FData->SetConnection(FConnection.get());
    FData->SetProp(prFetchRows, 10);
  }
  // A table of n rows: ID, a text in the string heap, a memo.
  void SetRows(int n) {
    fake::TResult result{{{u"ID", dtInt32}, {u"NAME", dtExtString, 40}, {u"NOTE", dtMemo}, {u"N", dtInt32}},
                         {}};
    for (int i = 1; i <= n; ++i)
      result.Rows.push_back({i, u"name " + IntToStr(i), u"note " + IntToStr(i), Variant::Null()});
    FServer.Results[u"SELECT * FROM T"] = std::move(result);
    FData->SetCommandSQL(u"SELECT * FROM T");
  }
  // The IDs of the records from the cursor on, which the heap values must agree with.
  std::vector<int> Read(int most = 1000) {
    std::vector<int> ids;
    RecBufHolder record(*FData);
    while (most-- > 0) {
      FData->GetNextRecord(record);
      if (FData->GetEOF()) break;
      ids.push_back(Value(record, u"ID").ToInt32());
      EXPECT_EQ(Value(record, u"NAME"), Variant(u"name " + IntToStr(ids.back())));
      EXPECT_EQ(Value(record, u"NOTE"), Variant(u"note " + IntToStr(ids.back())));
      EXPECT_TRUE(Value(record, u"N").IsNull());
    }
    return ids;
  }
  Variant Value(uint8_t* record, StringView field) {
    return FData->GetFieldAsVariant(FData->FieldByName(field), record);
  }
  static std::vector<int> Sequence(int from, int to) {
    std::vector<int> ids;
    for (int i = from; i <= to; ++i) ids.push_back(i);
    return ids;
  }

  fake::TServer FServer;
  Own<TCRConnection> FConnection = fake::ConnectionClass().Make();
  Own<TCRRecordSet> FData;
};

TEST_F(RecordSetTest, FetchesInBlocksAsTheCursorMoves) {
  struct TCase {
    int Rows;
    bool FetchAll, UniDirectional;
    int FetchesAtOpen, Fetches;
  };
  const TCase cases[] = {{0, false, false, 1, 1},  {9, false, false, 1, 1}, {10, false, false, 1, 2},
                         {25, false, false, 1, 3}, {25, true, false, 3, 3}, {25, false, true, 1, 3},
                         {20, false, true, 1, 3}};
  for (const TCase& c : cases) {
    SCOPED_TRACE(testing::Message() << c.Rows << " rows, all " << c.FetchAll << ", one way "
                                    << c.UniDirectional);
    SetRows(c.Rows);
    FData->SetProp(prUniDirectional, c.UniDirectional);
    FData->SetProp(prFetchAll, c.FetchAll);
    FServer.Log.clear();
    FData->Open();
    EXPECT_EQ(FServer.Count(u"fetch"), c.FetchesAtOpen);
    EXPECT_EQ(Read(), Sequence(1, c.Rows));
    EXPECT_EQ(FServer.Count(u"fetch"), c.Fetches);
    EXPECT_EQ(FData->GetRecordCount(), c.Rows);
    EXPECT_TRUE(FData->IsFetchIdle());
    if (!c.UniDirectional) {
      FData->SetToBegin();
      EXPECT_EQ(Read(), Sequence(1, c.Rows));
    }
    FData->Close();
  }
}

TEST_F(RecordSetTest, OneWayCursorKeepsOneBlock) {
  SetRows(35);
  FData->SetProp(prUniDirectional, true);
  FData->Open();
  EXPECT_EQ(Read(13).back(), 13);
  EXPECT_TRUE(FData->BlockManager().FirstBlock()->Next == nullptr);
  EXPECT_EQ(FData->GetRecordNo(), 13);
  FData->DeleteRecord();
  EXPECT_EQ(Read(), Sequence(15, 35));
  EXPECT_THROW(FData->SetProp(prIndexFieldNames, u"ID"), Exception);

  FData->Close();
  FData->Open();
  FData->SetFilterText(u"ID > 4");
  FData->FilterUpdated();
  EXPECT_EQ(Read(12).back(), 16);
  EXPECT_EQ(FData->GetRecordNo(), 12);

  FData->Close();
  FData->SetFilterText({});
  FData->SetCachedUpdates(true);
  FData->Open();
  FData->SetRecordNo(20);
  EXPECT_EQ(FData->GetRecordNo(), 20);
  FData->DeleteRecord();  // the last one of its block, which now has to stay
  EXPECT_TRUE(FData->GetUpdatesPending());
  EXPECT_EQ(Read(), Sequence(21, 35));
}

TEST_F(RecordSetTest, AFailedFetchKeepsWhatIsThere) {
  SetRows(30);
  FData->Open();
  FServer.Fail(u"fetch");
  EXPECT_EQ(Read(10), Sequence(1, 10));
  EXPECT_THROW(FData->GetNextRecord(nullptr), fake::TError);
  FData->SetToBegin();
  EXPECT_EQ(Read(), Sequence(1, 30));
  FData->Close();

  FServer.Fail(u"fetch");
  bool outcome = true;
  FData->OnAfterExecFetch = [&](bool success) { outcome = success; };
  EXPECT_THROW(FData->Open(), fake::TError);
  EXPECT_FALSE(outcome);
  EXPECT_FALSE(FData->Active());
  EXPECT_EQ(FData->GetCommand().GetCursorState(), csInactive);
  FData->Open();
  EXPECT_EQ(Read(), Sequence(1, 30));
}

TEST_F(RecordSetTest, FetchingCanBeStopped) {
  SetRows(30);
  FData->Open();
  FData->BreakFetch();
  EXPECT_THROW(FData->FetchAll(), Exception);
  FData->Reopen();
  FData->OnBeforeFetch = [](bool& cancel) { cancel = true; };
  EXPECT_EQ(Read(), Sequence(1, 10));
  EXPECT_TRUE(FData->IsFetchIdle());
}

TEST_F(RecordSetTest, ReopenKeepsFieldsOrderAndFilter) {
  SetRows(12);
  FData->Open();
  TFieldDesc* const id = FData->FieldByName(u"ID");
  FData->SetFilterText(u"ID > 8");
  FData->SetIndexFieldNames(u"ID DESC");
  FData->SortItems();
  FServer.Results[u"SELECT * FROM T"].Rows.erase(FServer.Results[u"SELECT * FROM T"].Rows.begin() + 9);
  FData->Reopen();
  EXPECT_EQ(FData->FindField(u"ID"), id);
  FData->SetToBegin();
  EXPECT_EQ(Read(), (std::vector<int>{12, 11, 9}));
  EXPECT_EQ(FData->GetRecordCount(), 3);
  FData->SetIndexFieldNames(u"");
  FData->SetToBegin();
  EXPECT_EQ(Read(), (std::vector<int>{9, 11, 12}));
}

TEST_F(RecordSetTest, PreparedStatementDescribesOnce) {
  SetRows(3);
  int described = 0;
  FData->OnFieldsDescribed = [&] { ++described; };
  FData->GetCommand().CommandType = ctRows;
  FData->Prepare();
  for (int i = 0; i < 2; ++i) {
    FData->Open();
    EXPECT_EQ(Read(), Sequence(1, 3));
    FData->Close();
  }
  EXPECT_EQ(described, 1);
  FData->NeedDescribe = true;
  FData->Open();
  EXPECT_EQ(described, 2);
}

TEST_F(RecordSetTest, RemembersWhichFieldsWereAssigned) {
  SetRows(1);
  FData->SetProp(prInsertAllSetFields, true);
  FData->Open();
  RecBufHolder record(*FData);
  FData->GetNextRecord(record);
  const TFieldDesc* const id = FData->FieldByName(u"ID");
  const TFieldDesc* const n = FData->FieldByName(u"N");
  EXPECT_FALSE(FData->GetChanged(id, record));
  FData->PutFieldAsVariant(n, record, 5);
  EXPECT_TRUE(FData->GetChanged(n, record));
  EXPECT_FALSE(FData->GetChanged(id, record));
}

// --- Type mapping

TConvertStatus IntToText(TConvertInfo& info) {
  const int value = *static_cast<const int*>(info.Source);
  if (value > 100 && !info.IgnoreConvertErrors) return csValueOutOfRange;
  const AnsiString text = ToUtf8(info.Format) + std::to_string(value);
  std::memcpy(info.Dest, text.c_str(), text.size() + 1);
  info.DestLen = static_cast<int>(text.size());
  return value > 100 ? csValueOutOfRange : csSuccess;
}
TConvertStatus TextToInt(TConvertInfo& info) {
  const AnsiString text(static_cast<const char*>(info.Source), info.SourceLen);
  const int value = std::atoi(text.c_str());
  std::memcpy(info.Dest, &value, sizeof value);
  return value || text == "0" ? csSuccess : csInvalidIntegerValue;
}

class MappingTest : public RecordSetTest {
 protected:
  MappingTest() {
    FServer.Converters.ClearOnDemandConverters();
    FServer.Converters.AddOnDemandConverter({dtInt32, dtString, IntToText, TextToInt});
    FServer.Results[u"SELECT * FROM M"] = {
        {{u"50%s", dtInt32, 4, 0, false, false, false, 7}, {u"B", dtInt32}}, {{5, 6}, {500, 6}}};
    FData->SetCommandSQL(u"SELECT * FROM M");
  }
  static void AddRule(TCRMapRules& rules, const String& name, uint16_t dbType, const String& format,
                      bool ignoreErrors = false) {
    rules.AddRule(name, dbType, -1, -1, -1, -1, dtString, 30, -1, ignoreErrors, format);
  }
  String Shown(uint8_t* record, int field) {
    char text[40];
    uint16_t length;
    FData->GetField(FData->Fields()[field], record, text, length);
    return FromUtf8(AnsiView(text, length));
  }
};

TEST_F(MappingTest, RulesByNameGoBeforeRulesByType) {
  AddRule(FConnection->GetMapRules(), u"50%S", 0, u"name");
  AddRule(FData->MapRules(), u"", 7, u"type");
  FData->Open();
  FConnection->GetMapRules().Clear();  // as a new connect does; the open fields keep their mapping
  RecBufHolder record(*FData);
  FData->GetNextRecord(record);
  EXPECT_EQ(Shown(record, 0), u"name5");
  EXPECT_EQ(FData->Fields()[0]->GetMapDataType(), dtString);
  EXPECT_EQ(FData->Fields()[0]->GetMapLength(), 30);
  EXPECT_EQ(FData->Fields()[1]->GetMapDataType(), dtInt32);
  EXPECT_EQ(FData->GetMappedFieldAsVariant(FData->Fields()[0], record), Variant(u"name5"));
}

TEST_F(MappingTest, AValueThatDoesNotConvertNamesItsField) {
  AddRule(FData->MapRules(), u"50%s", 0, u"");
  FData->Open();
  RecBufHolder record(*FData);
  FData->GetNextRecord(record);
  TFieldDesc* const field = FData->Fields()[0];
  try {
    FData->PutField(field, record, "abc", 3);
    ADD_FAILURE();
  } catch (const EDataMappingError& e) {
    EXPECT_EQ(e.Message(), u"Field: 50%s\r\nabc is an invalid integer value");
  }
  EXPECT_EQ(Shown(record, 0), u"5");  // nothing was written
  FData->PutField(field, record, "42", 2);
  EXPECT_EQ(Value(record, u"50%s"), Variant(42));

  FData->GetNextRecord(record);
  try {
    Shown(record, 0);
    ADD_FAILURE();
  } catch (const EDataMappingError& e) {
    EXPECT_EQ(e.Message(), u"Field: 50%s\r\nValue is out of range: 500");
  }
  FData->Close();
  FData->MapRules().Clear();
  AddRule(FData->MapRules(), u"50%s", 0, u"", true);
  FData->Open();
  FData->GetNextRecord(record);
  FData->GetNextRecord(record);
  EXPECT_EQ(Shown(record, 0), u"500");
}

// --- Origins

class OriginsTest : public RecordSetTest {
 protected:
  void Open(const String& sql, std::vector<fake::TColumn> columns) {
    FData->Close();
    FServer.Results[sql] = {std::move(columns), {}};
    FData->SetCommandSQL(sql);
    FData->Open();
    FData->InitUpdatingTable();
  }
  static String Names(const TFieldDescArray& fields) {
    String names;
    for (const TFieldDesc* field : fields) names += (names.empty() ? u"" : u",") + field->ActualName();
    return names;
  }
};

TEST_F(OriginsTest, FindsTheUpdatingTableItsKeysAndItsFields) {
  FData->OnGetKeyList = [](const String& table) { return table == u"EMP" ? u"EMPNO" : u"DEPTNO"; };
  const String sql = u"SELECT e.empno, e.ename AS who, d.dname, e.sal * 2 FROM emp e, dept d";
  const std::vector<fake::TColumn> columns = {{u"EMPNO", dtInt32},
                                              {u"WHO", dtString, 9, 0, true},
                                              {u"DNAME", dtString, 9, 0, true},
                                              {u"E.SAL*2", dtFloat}};
  Open(sql, columns);
  EXPECT_EQ(FData->GetUpdatingTableInfo()->TableName, u"EMP");
  EXPECT_EQ(Names(FData->GetKeyFieldDescs()), u"EMPNO");
  FData->OnGetKeyList = [](const String&) { return u"EMPNO;GONE"; };
  FData->SetProp(prKeyFields, u"");
  EXPECT_EQ(Names(FData->GetKeyFieldDescs()), u"");  // a part of a key finds other rows, too
  EXPECT_EQ(Names(FData->GetDataFieldDescs()), u"EMPNO,ENAME");
  FData->MarkUpdatingTableFields();
  EXPECT_TRUE(FData->FieldByName(u"WHO")->Required);
  EXPECT_FALSE(FData->FieldByName(u"DNAME")->Required);
  EXPECT_FALSE(FData->FieldByName(u"DNAME")->ReadOnly);

  FData->SetProp(prUpdatingTable, u"d");
  FData->SetProp(prSetFieldsReadOnly, true);
  FData->MarkUpdatingTableFields();
  EXPECT_EQ(Names(FData->GetDataFieldDescs()), u"DNAME");
  EXPECT_TRUE(FData->FieldByName(u"EMPNO")->ReadOnly);

  FData->SetProp(prKeyFields, u"who; dname");
  EXPECT_EQ(Names(FData->GetKeyFieldDescs()), u"ENAME,DNAME");
  FData->SetProp(prKeyFields, u"who;nobody");
  EXPECT_THROW(FData->GetKeyFieldDescs(), Exception);
  EXPECT_THROW(FData->SetProp(prUpdatingTable, u"salgrade"), Exception);

  FData->SetProp(prKeyFields, u"");
  FData->Close();
  FData->SetProp(prUpdatingTable, u"");
  std::vector<fake::TColumn> withIdentity = columns;
  withIdentity[0].AutoIncrement = true;
  Open(sql + u" WHERE 1=1", withIdentity);
  EXPECT_EQ(Names(FData->GetKeyFieldDescs()), u"EMPNO");
  EXPECT_EQ(Names(FData->GetDataFieldDescs()), u"ENAME");
}

// --- Metadata

TEST_F(RecordSetTest, MetaDataListsItsKindsAndRestrictions) {
  Own<TCRMetaData> metaData = FConnection->GetMetaDataClass().Make();
  const auto list = [&](const String& kind, const TStrings& restrictions) {
    const Own<TMemData> rows = metaData->OpenMetaData(FConnection.get(), nullptr, kind, restrictions);
    TMemData& data = *rows;
    String text;
    RecBufHolder record(data);
    for (data.GetNextRecord(record); !data.GetEOF(); data.GetNextRecord(record)) {
      for (const TFieldDesc* field : data.Fields())
        text += data.GetFieldAsVariant(field, record).ToString() + u" ";
    }
    return text;
  };
  EXPECT_EQ(list(u"", {}),
            u"Columns ConstraintColumns Constraints IndexColumns Indexes MetaDataKinds ProcedureParameters "
            u"Procedures Restrictions Tables ");
  for (const char16_t* filter : {u"METAINFO_NAME= Columns", u"METADATA_NAME=columns"})
    EXPECT_EQ(list(u"Restrictions", {filter}),
              u"columns TABLE_CATALOG columns TABLE_SCHEMA columns TABLE_NAME columns COLUMN_NAME ");
  FServer.MetaData[u"tables"] = {{Variant(), u"SCOTT", u"EMP", u"TABLE"}};
  EXPECT_EQ(list(u" Tables ", {}), u" SCOTT EMP TABLE ");
  EXPECT_THROW(list(u"roles", {}), Exception);
}

}  // namespace
}  // namespace tervak
