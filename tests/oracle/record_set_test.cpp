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

TEST_F(OraRecordSet, ScalarTypes) {
  Run(u"create table scalars (id number(4), c char(5), v varchar2(40), n number(12,2), f float, d date, r "
      u"raw(8))");
  Run(u"insert into scalars values (1, 'ab', 'plain text', 12.5, 0.25, to_date('2024-02-29 13:45:59', "
      u"'YYYY-MM-DD HH24:MI:SS'), hextoraw('00FF'))");
  Run(u"insert into scalars (id) values (2)");
  EXPECT_EQ(Read(u"select * from scalars order by id"),
            "1|ab   |plain text|12.5|0.25|2024-02-29 13:45:59|00FF\n2|-|-|-|-|-|-\n");
}

}  // namespace
}  // namespace tervak
