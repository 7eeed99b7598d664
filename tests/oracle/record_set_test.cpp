// Every type of column, from the server into records and back as values.
#include "oracle/oci_record_set.h"

#include "oracle/ora_lob.h"
#include "oracle/ora_number.h"
#include "oracle_fixture.h"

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
      {u"number(4)", u"-12", "-12", dtInt32},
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

}  // namespace
}  // namespace tervak
