#include <gtest/gtest.h>

#include "recordstore/test_store.h"

namespace tervak {
namespace {

class RecordSortTest : public ::testing::Test {
 protected:
  RecordSortTest()
      : FStore(std::vector<Column>{{u"ID", dtInt32}, {u"NAME", dtWideString, 10}, {u"CITY OF", dtInt32}}) {
    FStore.Open();
    const struct {
      const char16_t* Name;
      Variant City;
    } rows[] = {{u"b", 2}, {u"A", 1}, {u"a", Variant::Null()}, {u"B", 1}, {u"c", 2}};
    int id = 0;
    for (const auto& row : rows) FStore.Add({++id, row.Name, row.City});
  }
  std::string Ids() {
    std::string result;
    int number = 0;
    FStore.SetToBegin();
    for (FStore.GetNextRecord(nullptr); !FStore.GetEOF(); FStore.GetNextRecord(nullptr)) {
      result += std::to_string(FStore.Get(0).ToInt32());
      EXPECT_EQ(FStore.GetRecordNo(), ++number);
    }
    EXPECT_EQ(FStore.GetRecordCount(), number);
    return result;
  }
  Made<TTestStore> FStore;
};

TEST_F(RecordSortTest, ByColumnsAndBack) {
  const struct {
    const char16_t* Names;
    const char* Ids;
  } cases[] = {{u"ID DESC", "54321"},
               {u"[city of], ID", "32415"},
               {u";'CITY OF' desc;;", "15243"},  // equal records keep their order
               {u"NAME BIN", "24315"},
               {u"\"NAME\" CIS ASC; ID DESC", "32415"},
               {u"", "12345"}};
  for (const auto& c : cases) {
    FStore.SetIndexFieldNames(u"");  // each case starts from the order of the fetch
    FStore.SetIndexFieldNames(c.Names);
    EXPECT_EQ(Ids(), c.Ids) << ToUtf8(c.Names);
  }
  for (const char16_t* wrong : {u"ID DESC DESC", u"ID CS BIN", u"ID x", u"AND", u"ID . NAME"}) {
    try {
      FStore.SetIndexFieldNames(wrong);
      ADD_FAILURE() << ToUtf8(wrong);
    } catch (const Exception& e) {
      EXPECT_EQ(e.Message(), u"Invalid IndexFieldNames format!") << ToUtf8(wrong);
    }
  }
  FStore.SetIndexFieldNames(u"ID DESC");
  EXPECT_THROW(FStore.SetIndexFieldNames(u"NOSUCH"), Exception);
  EXPECT_EQ(FStore.IndexFieldNames(), u"ID DESC");
  FStore.SetRecordNo(1);
  FStore.Edit(0, 0);
  EXPECT_EQ(Ids(), "43210");
}

TEST_F(RecordSortTest, ChangedRecordsMove) {
  FStore.SetIndexFieldNames(u"ID");
  FStore.Add({0, u"x", 1});
  FStore.Add({9, u"x", 1});
  FStore.Add({4, u"y", 1});
  EXPECT_EQ(Ids(), "01234459");
  FStore.SetRecordNo(2);
  FStore.Edit(0, 7);
  EXPECT_EQ(Ids(), "02344579");
  FStore.SetRecordNo(8);
  FStore.Edit(0, 1);
  EXPECT_EQ(Ids(), "01234457");
  FStore.SetToBegin();  // where a dataset stands whose filter hides every record
  const RecBufHolder record(FStore);
  FStore.Fill(record, {6, u"z", 1});
  FStore.InsertRecord(record);
  EXPECT_EQ(Ids(), "012344567");
  FStore.SetIndexFieldNames(u"");
  EXPECT_EQ(Ids(), "723450146");  // what came after the fetch stands at the end
}

TEST_F(RecordSortTest, HiddenRecordsStayHiddenWhenOthersMoveAfterASearch) {
  FStore.OnFilterRecord = [this](uint8_t* record) {
    return FStore.GetFieldAsVariant(FStore.Fields()[0], record).ToInt32() % 2 == 1;
  };
  FStore.SetIndexFieldNames(u"ID");
  FStore.FilterUpdated();
  FStore.SetRecordNo(1);
  FStore.BeginFindRecord();
  FStore.GetNextRecord(nullptr);  // past a hidden one
  FStore.EndFindRecord();
  FStore.Edit(0, 9);
  EXPECT_EQ(Ids(), "159");
}

}  // namespace
}  // namespace tervak
