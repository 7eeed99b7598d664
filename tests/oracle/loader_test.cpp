#include "tervak/oracle/oci_loader.h"

#include "oracle_fixture.h"

namespace tervak {
namespace {

class OraLoader : public TOracleTest {
 protected:
  void SetUp() override {
    TOracleTest::SetUp();
    Run(u"create table load (id number(6) primary key, name varchar2(30), born date, \"Note\" clob, price "
        u"number)");
    Loader->SetConnection(Connection.get());
    Loader->SetProp(prDirectPath, false);
    Loader->TableName = u" load ";
    Loader->SetProp(prQuoteNames, true);  // one of the names has small letters
  }
  void TearDown() override { Run(u"drop table load"); }
  int Count(const String& where = u"1 = 1") {
    return StrToInt(Select(u"select to_char(count(*)) into :r from load where " + where));
  }

  Own<TCRLoader> Loader = TOCILoader::Class.Make();
};

TEST_F(OraLoader, SendsRowsInBatches) {
  Loader->CreateColumns();
  ASSERT_EQ(Loader->FindColumn(u"NOTE"), 3);
  Loader->Prepare();
  const TDateTime born = EncodeDate(2021, 3, 5);
  for (int row = 1; row <= 450; ++row) {
    Loader->PutColumnData(0, row, row);
    if (row % 2)
      Loader->PutColumnData(1, row, u"näme " + IntToStr(row) + String(static_cast<size_t>(row) / 20, u'x'));
    Loader->PutColumnData(2, row, Variant::Date(born + row));
    if (row % 200 == 7) Loader->PutColumnData(3, row, u"note €" + IntToStr(row));
    Loader->PutColumnData(4, row, u"12345678901234567890.5");
  }
  EXPECT_EQ(Count(), 400);
  Loader->PutColumnData(0, 451, 1);
  Loader->PutColumnData(1, 451, u"discarded");
  Loader->PutColumnData(3, 451, u"discarded");
  Loader->DiscardRow();
  Loader->PutColumnData(0, 451, 451);
  Loader->DoLoad();
  Loader->DoLoad();  // nothing is left
  Loader->Finish();
  EXPECT_EQ(Count(), 451);
  EXPECT_EQ(Count(u"name like 'näme%' and mod(id, 2) = 1"), 225);
  EXPECT_EQ(Count(u"name is null and \"Note\" is null"), 226);
  EXPECT_EQ(Count(u"born = date '2021-03-05' + id"), 450);
  EXPECT_EQ(Count(u"price = 12345678901234567890.5"), 450);
  EXPECT_EQ(Select(u"select to_char(\"Note\") into :r from load where id = 407"), u"note €407");
}

TEST_F(OraLoader, RefusesWhatCannotBeLoaded) {
  const auto message = [](auto&& call) {
    try {
      call();
    } catch (const Exception& error) {
      return ToUtf8(error.Message());
    }
    return std::string("nothing");
  };
  const auto put = [&](int column, int row) {
    return message([&] { Loader->PutColumnData(column, row, 1); });
  };
  EXPECT_EQ(put(0, 1), "The PutColumnData method must be called from the OnPutData event only");
  Loader->CreateColumns();
  Loader->Prepare();
  EXPECT_EQ(put(9, 1), "Invalid column number");
  EXPECT_EQ(put(0, 2), "Invalid row number");
  EXPECT_EQ(put(0, 1), "nothing");
  EXPECT_EQ(put(0, 3), "Invalid row number");
  EXPECT_EQ(put(0, 2), "nothing");  // the same key
  EXPECT_THROW(Loader->DoLoad(), EOraError);
  Loader->Finish();
  EXPECT_EQ(Count(), 0);  // the batch is undone

  Loader->SetProp(prDirectPath, true);
  if (!ClientHome()) {
    EXPECT_EQ(message([&] { Loader->Prepare(); }), "Direct path loading is not supported in Direct mode");
  }
  Loader->TableName = u"  ";
  EXPECT_EQ(message([&] { Loader->Prepare(); }), "TableName must be defined");
}

}  // namespace
}  // namespace tervak
