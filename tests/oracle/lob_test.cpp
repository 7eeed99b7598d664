// LOBs of records and parameters: what lies in memory, and what goes to the server.
#include "tervak/oracle/ora_lob.h"

#include <malloc.h>

#include "oracle_fixture.h"
#include "tervak/oracle/oci_record_set.h"

namespace tervak {
namespace {

constexpr uint32_t kMegabyte = 1 << 20;

size_t AllocatedBytes() {
  const struct mallinfo2 info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

class OraLob : public TOracleTest {
 protected:
  void SetUp() override {
    TOracleTest::SetUp();
    Run(u"create table lobs (id number(4), b blob, c clob)");
  }
  void TearDown() override { Run(u"drop table lobs"); }

  // A byte that tells its place.
  static uint8_t ByteAt(uint32_t position) { return static_cast<uint8_t>(position * 2654435761u >> 24); }
  static Bytes Pattern(uint32_t from, uint32_t count) {
    Bytes bytes(count);
    for (uint32_t i = 0; i < count; ++i) bytes[i] = ByteAt(from + i);
    return bytes;
  }

  void Insert(int id, TDataTypeCode type, const char16_t* column, Ref<TBlob> value, bool before) {
    const String name = column;
    auto command = NewCommand(before ? u"insert into lobs (id, " + name + u") values (:id, :v)"
                                     : u"insert into lobs (id, " + name + u") values (:id, empty_" + name +
                                           u"lob()) returning " + name + u" into :v");
    command->SetProp(prTemporaryLobUpdate, before);
    command->Params[0].SetValue(id);
    TParamDesc& param = command->Params[1];
    param.SetDataType(type);
    param.SetParamType(pdInput);
    param.SetObject(value.Get());
    command->Execute();
  }
  // The record's LOB; `data` must outlive its use.
  TOraLob& Fetch(TCRRecordSet& data, const String& sql, bool cached) {
    data.SetConnection(Connection.get());
    data.GetCommand().SetProp(prCacheLobs, cached);
    data.SetCommandSQL(sql);
    data.Open();
    data.GetNextRecord(nullptr);
    return static_cast<TOraLob&>(*data.GetFieldObject(data.Fields()[0], data.CurrentItem()->Record()));
  }
};

TEST_F(OraLob, GoesThereAndBackInEverySize) {
  int id = 0;
  for (const bool before : {true, false})
    for (const uint32_t size : {0u, 1u, 1000u, 3 * kMegabyte + 1}) {
      SCOPED_TRACE(size);
      auto blob = NewShared<TOraLob>(nullptr, ltBlob, false);
      blob->SetAsBytes(Pattern(0, size));
      Insert(++id, dtOraBlob, u"b", blob, before);
      auto text = NewShared<TOraLob>(nullptr, ltClob, true);
      String value;
      while (value.size() < size) value += u"a€\U0001F600";
      text->SetAsWideString(value);
      Insert(++id, dtWideOraClob, u"c", text, before);
      for (const bool cached : {true, false}) {
        const auto data = TOCIRecordSetClass::Get().Make(), texts = TOCIRecordSetClass::Get().Make();
        TOraLob& lob = Fetch(*data, u"select b from lobs where id = " + IntToStr(id - 1), cached);
        EXPECT_EQ(lob.GetSize(), size);
        EXPECT_TRUE(lob.GetAsBytes() == Pattern(0, size));
        TOraLob& clob = Fetch(*texts, u"select c from lobs where id = " + IntToStr(id), cached);
        EXPECT_TRUE(clob.GetAsWideString() == value);
      }
    }
}

TEST_F(OraLob, HundredMegabytesAreReadWithoutKeepingThem) {
  constexpr uint32_t size = 100 * kMegabyte;
  {
    auto blob = NewShared<TOraLob>(nullptr, ltBlob, false);
    for (uint32_t at = 0; at < size; at += kMegabyte)
      blob->Write(at, kMegabyte, Pattern(at, kMegabyte).data());
    Insert(1, dtOraBlob, u"b", blob, false);
  }
  const auto data = TOCIRecordSetClass::Get().Make();
  TOraLob& lob = Fetch(*data, u"select b from lobs", false);
  ASSERT_EQ(lob.GetSize(), size);
  Bytes part(kMegabyte);
  const size_t before = AllocatedBytes();
  for (uint32_t at = 0; at < size; at += kMegabyte) {
    ASSERT_LT(AllocatedBytes(), before + 20 * kMegabyte);
    ASSERT_EQ(lob.Read(at, kMegabyte, part.data()), kMegabyte);
    ASSERT_EQ(part, Pattern(at, kMegabyte)) << at;
  }
  EXPECT_EQ(lob.GetFirstPiece(), nullptr);
}

TEST_F(OraLob, ACancelledChangeBringsTheServersValueBack) {
  Run(u"insert into lobs (id, c) values (1, 'the old value')");
  for (const bool cached : {true, false})
    for (const int change : {0, 1, 2}) {
      SCOPED_TRACE(change);
      const auto data = TOCIRecordSetClass::Get().Make();
      data->SetProp(prDeferredLobRead, true);
      TOraLob& lob = Fetch(*data, u"select c from lobs", cached);
      if (change == 0)
        lob.Clear();
      else if (change == 1)
        lob.SetAsString(u"new");
      else
        lob.Write(4, 3, "NEW");
      EXPECT_EQ(lob.GetAsString(), change == 0 ? u"" : change == 1 ? u"new" : u"the NEW value");
      {
        RollbackUse old(lob, true);
        EXPECT_EQ(lob.GetAsString(), u"the old value");
      }
      lob.Cancel();
      EXPECT_EQ(lob.GetAsString(), u"the old value");
    }
}

TEST_F(OraLob, ADisconnectedRecordKeepsWhatWasRead) {
  Run(u"insert into lobs (id, c) values (1, 'value')");
  for (const bool deferred : {false, true}) {
    const auto data = TOCIRecordSetClass::Get().Make();
    data->SetProp(prDeferredLobRead, deferred);
    TOraLob& lob = Fetch(*data, u"select c from lobs", true);
    data->Disconnect();
    if (deferred)
      EXPECT_THROW(lob.GetAsString(), Exception);
    else
      EXPECT_EQ(lob.GetAsString(), u"value");
  }
}

TEST_F(OraLob, SeveralRowsMayShareATemporaryOne) {
  for (int i = 0; i < 10; ++i) Run(u"insert into lobs (id) values (" + IntToStr(i) + u")");
  for (const bool forwardOnly : {true, false}) {
    const auto data = TOCIRecordSetClass::Get().Make();
    data->SetConnection(Connection.get());
    data->SetProp(prUniDirectional, forwardOnly);
    data->SetProp(prFetchRows, 7);
    data->SetCommandSQL(u"select a.id, to_clob('x') k from lobs a, lobs b, lobs c");
    data->Open();
    RecBufHolder record(*data);
    int rows = 0;
    for (data->SetToBegin(); data->GetNextRecord(record), !data->GetEOF(); ++rows)
      ASSERT_EQ(data->GetFieldAsVariant(data->Fields()[1], record).ToString(), u"x") << rows;
    EXPECT_EQ(rows, 1000);
    data->Close();
    Run(u"begin null; end;");  // carries what is freed
  }
}

TEST(OraFile, ReadsItsFileAndKnowsOneThatIsMissing) {
  StandInServer::Options options;
  options.files["DATA/hello.txt"] = "hello";
  StandInServer server(options);
  Made<TOCIConnection> connection;
  connection.SetProp(prDirect, true);
  connection.SetUsername(u"scott");
  connection.SetPassword(u"tiger");
  connection.SetServer(FromUtf8(server.Address()));
  connection.Connect();
  const auto data = TOCIRecordSetClass::Get().Make();
  data->SetConnection(&connection);
  data->SetCommandSQL(u"select bfilename('DATA', 'hello.txt') f from dual");
  data->Open();
  data->GetNextRecord(nullptr);
  auto& file =
      static_cast<TOraFile&>(*data->GetFieldObject(data->Fields()[0], data->CurrentItem()->Record()));
  EXPECT_EQ(file.GetAsAnsiString(), "hello");
  EXPECT_EQ(file.GetFileDir(), u"DATA");
  file.SetFileName(u"gone.txt");
  EXPECT_FALSE(file.Exists());
  EXPECT_TRUE(file.IsNull());
  file.Cancel();
  EXPECT_EQ(file.GetFileName(), u"hello.txt");
  EXPECT_EQ(file.GetAsAnsiString(), "hello");
}

TEST_F(OraLob, AShorterValueLeavesNothingOfTheOneBefore) {
  Run(u"insert into lobs (id, c) values (1, 'a long text')");
  Connection->GetInternalTransaction().StartTransaction();
  const String sql = u"select c from lobs for update";
  Made<TOCIRecordSet> data, after;
  TOraLob& lob = Fetch(data, sql, false);
  lob.SetAsWideString(u"short");
  lob.WriteLob();
  EXPECT_EQ(Fetch(after, sql, false).GetAsWideString(), u"short");
  Connection->GetInternalTransaction().Rollback();
}

// A change that touches no row returns no locator to write the value to.
TEST_F(OraLob, OfARowThatIsGone) {
  auto command = NewCommand(u"update lobs set c = empty_clob() where id = 99 returning c into :v");
  TParamDesc& param = command->Params[0];
  param.SetDataType(dtWideOraClob);
  param.SetParamType(pdInput);
  const auto lob = NewShared<TOraLob>(nullptr, ltClob, true);
  lob->SetAsWideString(u"text");
  param.SetObject(lob.Get());
  command->Execute();
  EXPECT_EQ(command->RowsProcessed(), 0);
}

// The server's values are temporary ones, which the next execution replaces.
TEST_F(OraLob, ABlockTakesAndGivesThemAgainAndAgain) {
  Run(u"create procedure pass(a in out clob, b out clob) is begin b := a; end;");
  auto command = NewCommand(u"begin pass(:a, :b); end;");
  command->SetProp(prTemporaryLobUpdate, true);
  for (const int i : {0, 1}) {
    command->Params[i].SetDataType(dtWideOraClob);
    command->Params[i].SetParamType(i ? pdOutput : pdInputOutput);
  }
  for (const String& text : {String(u"first"), String(40000, u'ü'), String(u"third")}) {
    command->Params[0].SetValue(text);
    command->Execute();
    for (const int i : {0, 1}) EXPECT_EQ(command->Params[i].GetValue(), Variant(text));
  }
  Run(u"drop procedure pass");
}

}  // namespace
}  // namespace tervak
