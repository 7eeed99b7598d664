#include <gtest/gtest.h>

#include "tervak/recordstore/xml_writer.h"
#include "test_data_set.h"

namespace tervak {
namespace {

TEST(DataSetService, NumberRange) {
  const struct {
    Column Of;
    int64_t Max;
  } cases[] = {{{u"C", dtInt32, 5}, 99999},  {{u"C", dtInt64, 18}, 999999999999999999},
               {{u"C", dtFloat, 5, 2}, 999}, {{u"C", dtInt32, 10}, 0},  // more digits than the type holds
               {{u"C", dtInt64, 19}, 0},     {{u"C", dtFloat, 0}, 0}};
  for (auto& c : cases) {
    Made<TTestDataSet> data(std::vector<Column>{c.Of}, Rows{});
    data.NumberRange = true;
    data.Open();
    TField& field = data.FieldByName(u"C");
    data.Append();
    field.SetValue(c.Max);
    field.SetValue(-c.Max);
    if (c.Max == 0) {
      field.SetValue(2147483647);
    } else {
      EXPECT_THROW(field.SetValue(c.Max + 1), EDatabaseError) << c.Of.Type;
    }
  }
}

TEST(DataSetService, XmlOfColumnsAndValues) {
  const struct {
    Column Of;
    Variant Value;
    const char16_t *Type, *Text;
  } cases[] = {
      {{u"C", dtSingle, 7}, 1.5f, u"dt:type=\"r4\" dt:maxLength=\"4\" rs:precision=\"7\"", u"1.5"},
      {{u"C", dtFloat, 15}, 0.5, u"dt:type=\"float\" dt:maxLength=\"8\" rs:precision=\"15\"", u"0.5"},
      {{u"C", dtString, 9}, u"a<b", u"dt:type=\"string\" dt:maxLength=\"9\" rs:dbtype=\"str\"", u"a<b"},
      {{u"C", dtMemo},
       u"m",
       u"dt:type=\"string\" dt:maxLength=\"2147483647\" rs:dbtype=\"str\" rs:long=\"true\"",
       u"m"},
      {{u"C", dtDate}, Variant::Date(-333309), nullptr, u"0987-06-05"},
      {{u"C", dtDateTime}, Variant::Date(45293.127844), nullptr, u"2024-01-02T03:04:05"},
      {{u"C", dtVarBytes, 4}, Bytes{0, 0xAB}, u"dt:type=\"bin.hex\" dt:maxLength=\"4\"", u"00AB"},
      {{u"C", dtBoolean}, true, u"dt:type=\"boolean\" dt:maxLength=\"2\"", u"True"},
  };
  FormatSettings.DecimalSeparator = u',';
  for (auto& c : cases) {
    Made<TTestDataSet> data(std::vector<Column>{c.Of}, Rows{{c.Value}});
    data.Open();
    TField& field = data.FieldByName(u"C");
    TFieldDesc& desc = *data.GetFieldDesc(field);
    String text = u"<s:datatype/>";
    XmlTextWriter writer(text);
    writer.SetOpenTag(11);
    data.DataSetService()->WriteFieldXMLType(field, desc, {}, writer);
    if (c.Type) {
      EXPECT_EQ(ToUtf8(text), ToUtf8(u"<s:datatype " + String(c.Type) + u"/>"));
    }
    EXPECT_EQ(ToUtf8(data.DataSetService()->GetFieldXMLValue(field, desc)), ToUtf8(c.Text));
  }
  FormatSettings.DecimalSeparator = u'.';
  EXPECT_EQ(XmlEscapeAttribute(u"a<b & \"c\""), u"a&#x3c;b &#x26; &#x22;c&#x22;");
  String text = u"<a>";
  XmlTextWriter writer(text);
  writer.SetOpenTag(String::npos);
  EXPECT_THROW(writer.WriteAttributeString(u"x", u"y"), XmlException);
}

}  // namespace
}  // namespace tervak
