// Every type of column, from the server into records and back as values.
#include "tervak/oracle/oci_record_set.h"

#include "oracle_fixture.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_number.h"

namespace tervak {
namespace {

class OraRecordSet : public TOracleTest {
 protected:
  Own<TCRRecordSet> Query(const String& sql) {
    Own<TCRRecordSet> data = TOCIRecordSetClass::Get().Make();
    data->SetConnection(Connection.get());
    data->SetProp(prFlatBuffers, false);
    data->SetProp(prFetchRows, 25);
    data->SetCommandSQL(sql);
    return data;
  }
  // All records: a line each, columns separated by "|", "-" for null.
  static std::string Rows(TCRRecordSet& data) {
    String all;
    RecBufHolder record(data);
    for (;;) {
      data.GetNextRecord(record);
      if (data.GetEOF()) return ToUtf8(all);
      for (const TFieldDesc* field : data.Fields()) {
        if (field != data.Fields()[0]) all += u'|';
        const Variant value = data.GetFieldAsVariant(field, record);
        all += value.IsNull()                 ? u"-"
               : value.Type() == varByteArray ? Hex(value.ByteArray())
                                              : value.ToString();
      }
      all += u'\n';
    }
  }
  static String Hex(const Bytes& bytes) {
    String text;
    for (const uint8_t b : bytes) text += IntToHex(b, 2);
    return text;
  }
  std::string Read(const String& sql) {
    auto data = Query(sql);
    data->Open();
    return Rows(*data);
  }
};

TEST_F(OraRecordSet, SaysThatATableHasChanged) {
  Run(u"create table grows (a number(4))");
  Run(u"insert into grows values (1)");
  const auto data = Query(u"select * from grows");
  data->Prepare();
  data->Open();
  EXPECT_EQ(Rows(*data), "1\n");
  data->Close();
  Run(u"alter table grows add b varchar2(10)");
  try {
    data->Open();
    FAIL();
  } catch (const EDatabaseError& error) {
    EXPECT_NE(error.Message().find(u"a table has changed"), String::npos) << error.what();
  }
  data->UnPrepare();
  data->Open();
  EXPECT_EQ(Rows(*data), "1|-\n");
}

TEST_F(OraRecordSet, ColumnsThatCannotBeReadNameTheWayOut) {
  Run(u"create table answers (yes boolean)");
  try {
    Query(u"select * from answers")->Open();
    FAIL();
  } catch (const EDatabaseError& error) {
    EXPECT_NE(error.Message().find(u"BOOLEAN. Select to_char(YES)"), String::npos) << error.what();
  }
}

// With 8-bit text and UTF-16 text, in the record and in the string heap.
TEST_F(OraRecordSet, EveryTypeOfColumnWithItsNulls) {
  const struct {
    const char16_t *Type, *Value;
    const char* Expected;
    TDataTypeCode DataType = 0;  // 0: text
  } cases[] = {
      {u"varchar2(10 char)", u"'Größe€\U0001F600'", "Größe€\U0001F600"},
      {u"varchar2(100)", u"'Größe€\U0001F600 in the heap'", "Größe€\U0001F600 in the heap"},
      {u"char(6 char)", u"'zwölf'", "zwölf "},
      {u"nvarchar2(20)", u"'Ω€\U0001F600'", "Ω€\U0001F600"},
      {u"nchar(4)", u"'Ω'", "Ω   "},
      {u"number(4)", u"-12", "-12", dtInt16},
      {u"number(12,2)", u"12345678.25", "12345678.25", dtFloat},
      {u"number", u"0.5", "0.5", dtFloat},
      {u"float", u"0.25", "0.25", dtFloat},
      {u"binary_float", u"1.5", "1.5", dtFloat},
      {u"binary_double", u"-2.5", "-2.5", dtFloat},
      {u"date", u"to_date('2024-02-29 13:45:59', 'YYYY-MM-DD HH24:MI:SS')", "2024-02-29 13:45:59",
       dtDateTime},
      {u"timestamp(3)", u"timestamp '2024-02-29 13:45:59.125'", "2024-02-29 13:45:59", dtTimeStamp},
      {u"timestamp with time zone", u"timestamp '2024-02-29 13:45:59.125 +05:30'", "2024-02-29 13:45:59",
       dtTimeStampTZ},
      {u"interval year to month", u"interval '2-6' year to month", "+02-06", dtIntervalYM},
      {u"interval day to second", u"interval '1 02:03:04.5' day to second", "+01 02:03:04.500000",
       dtIntervalDS},
      {u"raw(8)", u"hextoraw('00FF')", "00FF", dtVarBytes},
      {u"raw(200)", u"hextoraw('00FF10')", "00FF10", dtExtVarBytes},
      {u"long", u"'a long text €'", "a long text €", dtMemo},
      {u"long raw", u"hextoraw('0102')", "0102", dtBlob},
      {u"clob", u"'a clob €\U0001F600'", "a clob €\U0001F600", dtOraClob},
      {u"nclob", u"'an nclob €'", "an nclob €", dtOraClob},
      {u"blob", u"hextoraw('00010203')", "00010203", dtOraBlob},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.Type));
    Run(u"create table t (v " + String(c.Type) + u")");
    Run(u"insert into t values (" + String(c.Value) + u")");
    Run(u"insert into t values (null)");
    for (const bool unicode : {false, true})
      for (const bool flat : {false, true}) {
        SCOPED_TRACE(unicode ? "UTF-16" : "8-bit");
        Connection->SetProp(prUseUnicode, unicode);
        auto data = Query(u"select v from t");
        data->SetProp(prFlatBuffers, flat);
        data->Open();
        EXPECT_EQ(Rows(*data), c.Expected + std::string("\n-\n"));
        TDataTypeCode expected = c.DataType;
        if (!expected) expected = flat || data->Fields()[0]->Length < 32 ? dtString : dtExtString;
        if (expected == dtExtVarBytes && flat) expected = dtVarBytes;
        if (unicode && expected <= dtExtString) expected += 2;
        if (unicode && (expected == dtMemo || expected == dtOraClob)) ++expected;
        EXPECT_EQ(data->Fields()[0]->DataType(), expected);
      }
    Run(u"drop table t");
  }
}

TEST_F(OraRecordSet, EverythingAsTextInTheFormatsOfTheSession) {
  Run(u"create table texts (n number, d date, t timestamp(3), i interval day(4) to second(2), r raw(4))");
  Run(u"insert into texts values (12345678901234567890.5, to_date('2024-09-30', 'YYYY-MM-DD'), "
      u"timestamp '2024-09-30 13:45:59.125', interval '1000 02:03:04.5' day to second, hextoraw('0AFF'))");
  Run(u"insert into texts (n) values (null)");
  Run(u"insert into texts (n) values (-0.00000000012345678901234567890123456789012345678)");
  Connection->SetProp(prDateFormat, u"DD MONTH YYYY");
  Connection->SetProp(prTimeStampFormat, u"YYYY-MM-DD HH24:MI:SSXFF");
  for (const bool unicode : {false, true}) {
    Connection->SetProp(prUseUnicode, unicode);
    auto data = Query(u"select * from texts");
    data->SetProp(prFieldsAsString, true);
    data->Open();
    EXPECT_EQ(Rows(*data),
              "12345678901234567890.5|30 SEPTEMBER 2024|2024-09-30 13:45:59.125|+1000 02:03:04.50|0AFF\n"
              "-|-|-|-|-\n"
              "-.00000000012345678901234567890123456789012345678|-|-|-|-\n");
  }
  Run(u"drop table texts");
}

TEST_F(OraRecordSet, TextsOfTimesHaveRoomInEveryFormat) {
  Run(u"create table stamps (t timestamp(9), z timestamp(9) with time zone)");
  Run(u"insert into stamps values (timestamp '2024-09-30 13:45:59.123456789', "
      u"timestamp '2024-09-30 13:45:59.123456789 +05:30')");
  const std::pair<String, std::string> formats[] = {{u"HH24:MI:SS.FF", "13:45:59.123456789"},
                                                    {u"SS.FF9", "59.123456789"},
                                                    {u"SSXFF", "59.123456789"},
                                                    {u"DAY DD MONTH", "MONDAY    30 SEPTEMBER"}};
  for (const auto& [format, text] : formats) {
    Connection->SetProp(prTimeStampFormat, format);
    Connection->SetProp(prTimeStampTZFormat, format + u" TZH:TZM");
    auto data = Query(u"select * from stamps");
    data->SetProp(prFieldsAsString, true);
    data->Open();
    EXPECT_EQ(Rows(*data), text + "|" + text + " +05:30\n");
  }
  Run(u"drop table stamps");
}

TEST_F(OraRecordSet, YearsBeforeTheFirstKeepTheirSign) {
  Run(u"create table old (d date, t timestamp(3))");
  Run(u"insert into old values (to_date('-0044-03-15', 'SYYYY-MM-DD'), "
      u"to_timestamp('-0044-03-15 12:00:00.5', 'SYYYY-MM-DD HH24:MI:SS.FF'))");
  auto data = Query(u"select d, t from old");
  data->GetCommand().SetProp(prTimeStampAsString, true);
  data->Open();
  RecBufHolder record(*data);
  data->GetNextRecord(record);
  EXPECT_EQ(data->GetFieldAsVariant(data->Fields()[1], record), Variant(u"-0044-03-15 12:00:00.500"));
  const Variant date = data->GetFieldAsVariant(data->Fields()[0], record);
  EXPECT_EQ(date.ToString(), u"-0044-03-15");

  auto find = NewCommand(u"begin select count(*) into :n from old where d = :d; end;");
  find->Params[0].SetDataType(dtInt32);
  find->Params[0].SetParamType(pdOutput);
  find->Params[1].SetDataType(dtDateTime);
  find->Params[1].SetValue(date);
  find->Execute();
  EXPECT_EQ(find->Params[0].GetValue(), Variant(1));
  Run(u"drop table old");
}

TEST_F(OraRecordSet, ScrollableCursorsAreRefusedInDirectMode) {
  if (ClientHome()) GTEST_SKIP();
  auto data = Query(u"select 1 from dual");
  data->GetCommand().SetProp(prScrollableCursor, true);
  String message;
  try {
    data->Open();
  } catch (const Exception& error) {
    message = error.Message();
  }
  EXPECT_EQ(message, u"Scrollable cursors are not supported in Direct mode");
}

class OraFetch : public OraRecordSet {
 protected:
  static constexpr int kRows = 130;
  void SetUp() override {
    OraRecordSet::SetUp();
    Run(u"create table many (id number(6), v varchar2(50), n number, t timestamp)");
    auto command = NewCommand(u"insert into many values (:id, :v, :n, :t)");
    for (int i = 0; i < 4; ++i) {
      static constexpr TDataTypeCode types[] = {dtInt32, dtWideString, dtNumber, dtSQLTimeStamp};
      command->Params[i].SetDataType(types[i]);
      command->Params[i].SetSize(50);
      command->Params[i].SetArraySize(kRows);
    }
    for (int i = 0; i < kRows; ++i) {
      command->Params[0].SetItemValue(i, i + 1);
      command->Params[1].SetItemValue(i, Text(i + 1));
      command->Params[2].SetItemValue(i, IntToStr(i * 37 % kRows) + u".5");
      command->Params[3].SetItemValue(
          i, TSQLTimeStamp{2024, 1, 1, 0, static_cast<uint16_t>(i * 53 % kRows % 60), 0, 0});
    }
    command->ExecuteBatch(kRows);
  }
  void TearDown() override {
    Connection->SetProp(prEnableNumbers, false);
    Run(u"drop table many");
  }
  static String Text(int id) { return u"text of " + IntToStr(id); }

  // The records from the cursor on: their number; each must hold what belongs to it.
  static int Count(TCRRecordSet& data, int first = 1) {
    RecBufHolder record(data);
    int count = 0;
    for (;; ++count) {
      data.GetNextRecord(record);
      if (data.GetEOF()) return count;
      const Variant id = data.GetFieldAsVariant(data.Fields()[0], record);
      EXPECT_EQ(id, Variant(first + count));
      EXPECT_EQ(data.GetFieldAsVariant(data.Fields()[1], record), Variant(Text(first + count)));
    }
  }
};

TEST_F(OraFetch, BlocksOfEverySizeGiveEveryRowOnce) {
  for (const int fetchRows : {1, 7, 25, 130, 200})
    // 1: one block only, 2: all at once, 3: in the background, 4: while the main thread serves its queue
    for (const int mode : {0, 1, 2, 3, 4}) {
      SCOPED_TRACE(fetchRows * 10 + mode);
      auto data = Query(u"select id, v from many where id > :id order by id");
      data->GetCommand().Params[0].SetValue(0);
      data->SetProp(prFetchRows, fetchRows);
      data->SetProp(prUniDirectional, mode == 1);
      data->SetProp(prFetchAll, mode >= 2);
      data->GetCommand().SetProp(prNonBlocking, mode >= 3);
      data->Open();
      for (int i = 0; mode == 4 && !data->IsFetchIdle() && i < 1000; ++i) {
        WaitMainQueue(100);
        ProcessMainQueue();
      }
      EXPECT_TRUE(mode != 4 || data->IsFetchIdle());
      EXPECT_EQ(Count(*data), kRows);
      if (mode != 1) {
        EXPECT_EQ(data->GetRecordCount(), kRows);
      }
      data->GetCommand().Params[0].SetValue(100);
      data->Reopen();
      EXPECT_EQ(Count(*data, 101), kRows - 100);
      data->Close();
      data->Open();
      data->GetNextRecord(nullptr);
      data->Close();  // in the middle of everything
    }
}

TEST_F(OraFetch, WideRowsTakeFewCallsHoweverManyComeAhead) {
  String columns = u"id, v";
  for (int i = 0; i < 25; ++i) columns += u", cast(v as varchar2(4000)) c" + IntToStr(i);
  for (const int prefetchRows : {0, 5, -1}) {
    auto data = Query(u"select " + columns + u" from many order by id");
    data->GetCommand().SetProp(prPrefetchRows, prefetchRows);
    data->SetProp(prFetchRows, 5);
    data->SetProp(prFetchAll, true);
    const int64_t before = Server->Calls();
    data->Open();
    EXPECT_EQ(Count(*data), kRows);
    EXPECT_LT(Server->Calls() - before, 10) << prefetchRows;
  }
}

TEST_F(OraFetch, TheEndIsBehindTheLastRowOfTheServer) {
  for (const bool nonBlocking : {false, true}) {
    auto data = Query(u"select id, v from many order by id");
    data->GetCommand().SetProp(prNonBlocking, nonBlocking);
    data->Open();
    data->SetToEnd();
    RecBufHolder record(*data);
    data->GetPriorRecord(record);
    EXPECT_EQ(data->GetFieldAsVariant(data->Fields()[0], record), Variant(kRows));
  }
}

TEST_F(OraFetch, ValueObjectsSortAndCompare) {
  Connection->SetProp(prEnableNumbers, true);
  for (const bool nonBlocking : {false, true})
    for (const char16_t* column : {u"N", u"T"}) {
      auto data = Query(u"select n, t from many");
      data->GetCommand().SetProp(prNonBlocking, nonBlocking);
      data->SetProp(prIndexFieldNames, String(column) + u" DESC");
      data->Open();
      data->SortItems();
      data->SetToEnd();  // in the background the last block sorts
      data->SetToBegin();
      TFieldDesc* const field = data->FieldByName(column);
      RecBufHolder record(*data), last(*data);
      int count = 0;
      for (data->GetNextRecord(record); !data->GetEOF(); data->GetNextRecord(record), ++count) {
        if (count > 0) {
          EXPECT_GE(data->CompareFieldValue(data->GetFieldValue(field, last), field, record), 0);
        }
        std::copy_n(static_cast<uint8_t*>(record), data->DataSize(), static_cast<uint8_t*>(last));
      }
      EXPECT_EQ(count, kRows);
    }
  // Searched values come as texts and numbers.
  auto data = Query(u"select n from many where id = 2");
  data->Open();
  RecBufHolder record(*data);
  data->GetNextRecord(record);
  const String text = u"37.5";
  const double real = 37.25;
  EXPECT_EQ(data->CompareFieldValue(TFieldValue(text.data(), 4, dtWideString), data->Fields()[0], record), 0);
  EXPECT_EQ(data->CompareFieldValue(TFieldValue(&real, 0, dtFloat), data->Fields()[0], record), -1);
}

TEST_F(OraFetch, ABlockGivesItsRowsThroughCursors) {
  auto data = Query(
      u"begin open :a for select id, v from many where id <= 30 order by id; "
      u"open :b for select id from many where id > 120; end;");
  for (int i = 0; i < 2; ++i) {
    data->GetCommand().Params[i].SetDataType(dtCursor);
    data->GetCommand().Params[i].SetParamType(pdOutput);
  }
  for (int i = 0; i < 2; ++i) {
    data->Open();
    EXPECT_EQ(Count(*data), 30);
    data->Close();
  }
  EXPECT_THROW(Query(u"begin null; end;")->Open(), Exception);
  EXPECT_THROW(Query(u"delete from many where id = 0")->Open(), Exception);
}

TEST_F(OraFetch, AFailureInTheBackgroundReachesWhoAsksForRows) {
  auto data = Query(u"select id, 1 / (id - 60) from many order by id");
  data->GetCommand().SetProp(prNonBlocking, true);
  data->Open();
  EXPECT_THROW(
      {
        for (data->GetNextRecord(nullptr); !data->GetEOF();) data->GetNextRecord(nullptr);
      },
      EOraError);
  data->Close();
  EXPECT_EQ(Read(u"select count(*) from many"), "130\n");  // the connection goes on
}

}  // namespace
}  // namespace tervak
