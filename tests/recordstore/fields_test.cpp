// The fields of a store: their places in the record, their names, and values in and out.
#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "recordstore/test_store.h"
#include "tervak/recordstore/condition.h"
#include "tervak/recordstore/line_breaks.h"

namespace tervak {
namespace {

TEST(Fields, LieWhereTheLayoutSays) {
  Made<TTestStore> data(std::vector<Column>{{u"N", dtInt32}, {u"W", dtWideString, 5}, {u"S", dtString, 3}});
  data.OnFieldsDescribed = [&] { data.AddField({u"C", dtWideString, 1}, fdkCalculated); };
  data.InitFields();
  const TFieldDescs& fields = data.Fields();
  EXPECT_EQ(fields[1]->Offset, 4);
  EXPECT_EQ(fields[1]->DataOffset, 6);
  EXPECT_EQ(fields[2]->DataOffset, 20);
  EXPECT_EQ(data.RecordSize(), 24);
  EXPECT_EQ(data.DataSize(), 28);  // four indicators
  EXPECT_EQ(fields[3]->Offset, 28);
  EXPECT_EQ(data.IndicatorOffset(fields[3]), 34);
  EXPECT_EQ(data.CalcDataSize(), 8);

  Made<TTestStore> odd(std::vector<Column>{{u"S", dtString, 2}, {u"W", dtWideString, 1}});
  odd.InitFields();
  EXPECT_EQ(odd.Fields()[1]->Offset, 6);
  EXPECT_EQ(odd.RecordSize(), 12);
}

TEST(Fields, GetNamesOfTheirOwn) {
  Made<TTestStore> data(std::vector<Column>{
      {u"id", dtInt32}, {u"ID", dtInt32}, {u"", dtInt32}, {u"Id", dtInt32}, {u"X", dtInt32}, {u"", dtInt32}});
  data.InitFields();
  std::vector<String> names;
  for (const TFieldDesc* field : data.Fields()) names.push_back(field->Name());
  EXPECT_EQ(names, (std::vector<String>{u"id", u"ID_1", u"_0", u"Id_2", u"X", u"_1"}));
  EXPECT_EQ(data.FieldByName(u"id_1"), data.Fields()[1]);
  EXPECT_THROW(data.FieldByName(u"Y"), Exception);
  data.Fields()[4]->SetName(u"Y");
  EXPECT_EQ(data.FieldByName(u"y"), data.Fields()[4]);
  EXPECT_EQ(data.FindField(u"X"), data.Fields()[4]) << "by its full name";
}

Own<TAttribute> Attribute(const char16_t* name, TDataTypeCode type, Ref<TObjectType> objectType = nullptr) {
  auto attribute = New<TAttribute>();
  attribute->Name = name;
  attribute->DataType = type;
  attribute->SetObjectType(objectType.Get());
  return attribute;
}

Ref<TObjectType> Type(TDataTypeCode type, int size = 0) {
  auto made = NewShared<TObjectType>();
  made->DataType = type;
  made->Size = size;
  return made;
}

TEST(Fields, OfObjectsAreFoundByPath) {
  const auto line = Type(dtObject);
  line->AddAttribute(Attribute(u"QTY", dtInt32));
  const auto lines = Type(dtArray, 250);
  lines->AddAttribute(Attribute(u"ELEMENT", dtObject, line));
  const auto order = Type(dtObject);
  order->AddAttribute(Attribute(u"NAME", dtString));
  order->AddAttribute(Attribute(u"LINES", dtArray, lines));

  const TAttributeChain chain = order->GetAttributeChain(u"lines[3].qty");
  ASSERT_EQ(chain.size(), 3u);
  EXPECT_EQ(chain[1].Index, 3);
  EXPECT_EQ(chain[2].Attribute, line->GetAttribute(0));
  for (const char16_t* path :
       {u"QTY", u"LINES[x].QTY", u"LINES[3", u"NAME.X", u"LINES[3].ZIP", u"", u"LINES."})
    EXPECT_EQ(order->FindAttribute(path), nullptr) << ToUtf8(path);

  Made<TTestStore> data(std::vector<Column>{{u"QTY", dtInt32}, {u"O", dtObject}});
  data.OnFieldsDescribed = [&] { data.AddObjectFieldDescs(order.Get(), data.Fields()[1]); };
  data.InitFields();
  EXPECT_EQ(data.Fields().Count(), 2 + 2 + 100 * 2);
  EXPECT_EQ(data.FindField(u"qty"), data.Fields()[0]) << "before the attributes of that name";
  EXPECT_TRUE(data.FindField(u"O.LINES[99].QTY"));
  EXPECT_EQ(data.RecordSize(), 12) << "attributes have no slot";
}

class TStoredAttributes : public TDBObject {
 public:
  bool GetIsNull() override { return false; }
  void SetAttributeValue(StringView path, const TFieldValue& value) override {
    Values[String(path)] = Bytes(value.Data, value.Data + (value.Len ? value.Len : 8));
  }
  std::map<String, Bytes> Values;
};

TEST(Fields, OfObjectsAreWrittenInTheFormOfASlot) {
  const auto type = Type(dtObject);
  type->AddAttribute(Attribute(u"RAW", dtVarBytes))->Length = 4;
  type->AddAttribute(Attribute(u"DAY", dtDate));
  Made<TTestStore> data(std::vector<Column>{{u"O", dtObject}});
  data.OnFieldsDescribed = [&] { data.AddObjectFieldDescs(type.Get(), data.Fields()[0]); };
  data.InitFields();
  const RecBufHolder record(data);
  data.InitRecord(record);
  const auto object = NewShared<TStoredAttributes>();
  Marshal::WritePtr(record, data.Fields()[0]->DataOffset, static_cast<TSharedObject*>(object.Get()));
  const uint8_t raw[] = {2, 0, 0xAB, 0xCD};  // as a field hands it over
  data.PutField(data.FindField(u"O.RAW"), record, raw, 2);
  EXPECT_EQ(object->Values[u"RAW"], (Bytes{0xAB, 0xCD}));
  const int32_t day = DateDelta + 5;
  data.PutField(data.FindField(u"O.DAY"), record, &day, 4);
  EXPECT_EQ(Marshal::Read<TDateTime>(object->Values[u"DAY"].data()), 5);
}

struct RoundTrip {
  Column Field;
  Variant In, Out;  // an empty Out = an error
};

TEST(Fields, KeepVariants) {
  const String text = u"h\u00e9";
  const TDateTime when = EncodeDate(2024, 2, 29) + EncodeTime(13, 14, 15, 0);
  const RoundTrip cases[] = {
      {{u"S", dtString, 5}, text, AnsiString("h\xC3\xA9")},
      {{u"S", dtString, 2}, text, {}},  // does not fit
      {{u"S", dtExtString, 5}, text, AnsiString("h\xC3\xA9")},
      {{u"S", dtWideString, 2}, text, text},
      {{u"S", dtWideString, 1}, text, {}},
      {{u"S", dtExtWideString, 5}, String(), String()},
      {{u"N", dtInt8}, -128, int8_t{-128}},
      {{u"N", dtInt8}, 128, {}},
      {{u"N", dtUInt8}, u"255", uint8_t{255}},
      {{u"N", dtInt16}, 40000, {}},
      {{u"N", dtInt32}, u"-2147483648", INT32_MIN},
      {{u"N", dtInt32}, int64_t{1} << 31, {}},
      {{u"N", dtUInt32}, u"4294967295", UINT32_MAX},
      {{u"N", dtUInt32}, int64_t{1} << 32, {}},
      {{u"N", dtInt64}, u"9007199254740993", int64_t{9007199254740993}},
      {{u"N", dtInt64}, u"12x", {}},
      {{u"N", dtInt64}, true, {}},
      {{u"N", dtUInt64}, 7, uint64_t{7}},
      {{u"F", dtFloat, 0, 1}, 1.25, 1.3},
      {{u"F", dtFloat, 0, 1}, u"-1.25", -1.3},
      {{u"F", dtFloat}, 1.25, 1.25},
      {{u"F", dtSingle}, 0.5f, 0.5},
      {{u"F", dtExtended}, 1e300, 1e300},
      {{u"B", dtBCD}, u"12.5", Currency{125000}},
      {{u"B", dtFMTBCD}, u"12345678901234567890.5", StrToBcd(u"12345678901234567890.5")},
      {{u"D", dtDate}, Variant::Date(when), Variant::Date(std::trunc(when))},
      {{u"D", dtDateTime}, Variant::Date(when), Variant::Date(when)},
      {{u"T", dtBoolean}, u"true", true},
      {{u"T", dtBoolean}, 0, false},
      {{u"X", dtBytes, 3}, Bytes{1, 2}, Bytes{1, 2}},
      {{u"X", dtVarBytes, 3}, Bytes{1, 2, 3, 4}, {}},
      {{u"X", dtExtVarBytes, 3}, Bytes{1, 2, 3}, Bytes{1, 2, 3}},
      {{u"L", dtBlob}, Bytes{0, 255, 0}, Bytes{0, 255, 0}},
      {{u"L", dtMemo}, text, text},
      {{u"L", dtWideMemo}, text, text},
      {{u"V", dtVariant}, 5, 5},
      {{u"G", dtGuid, 38}, String(39, u'x'), {}},
      {{u"N", dtInt32}, Variant::Null(), Variant::Null()},
  };
  for (const RoundTrip& c : cases) {
    SCOPED_TRACE(testing::Message() << "type " << c.Field.Type << ", "
                                    << ToUtf8(c.In.IsArray() ? u"" : c.In.ToString()));
    Made<TTestStore> data(std::vector<Column>{c.Field});
    data.Open();
    if (c.Out.IsEmpty()) {
      const RecBufHolder record(data);
      EXPECT_THROW(data.Fill(record, {c.In}), Exception);
      data.FreeComplexFields(record, true);
      continue;
    }
    data.Add({c.In});
    EXPECT_EQ(data.Get(0).Type(), c.Out.Type());
    EXPECT_TRUE(data.Get(0) == c.Out);
    data.Edit(0, c.In);  // over the old value
    EXPECT_TRUE(data.Get(0) == c.Out);
  }
}

TEST(Fields, HandOverTheFormsOfADataset) {
  Made<TTestStore> data(std::vector<Column>{{u"S", dtString, 6},
                                            {u"D", dtDate},
                                            {u"T", dtTime},
                                            {u"M", dtDateTime},
                                            {u"B", dtVarBytes, 4},
                                            {u"X", dtBytes, 4}});
  data.SetTrimVarChar(true);
  data.Open();
  const RecBufHolder record(data);
  data.Fill(record, {});
  uint8_t buffer[64];
  uint16_t length;
  EXPECT_FALSE(data.GetField(data.Fields()[0], record, buffer, length));

  const auto pass = [&](int field, const void* value, int size) {
    data.PutField(data.Fields()[field], record, value, static_cast<uint16_t>(size));
    EXPECT_TRUE(data.GetField(data.Fields()[field], record, buffer, length));
  };
  pass(0, "ab  ", 4);
  EXPECT_STREQ(reinterpret_cast<char*>(buffer), "ab");
  EXPECT_EQ(length, 2);
  const int32_t day = 738945, ms = 3600000;
  pass(1, &day, 4);
  EXPECT_EQ(Marshal::ReadInt32(buffer), day);
  pass(2, &ms, 4);
  EXPECT_EQ(Marshal::ReadInt32(buffer), ms);
  const double both = 86400000.0 * day + ms + 1;
  pass(3, &both, 8);
  EXPECT_EQ(Marshal::Read<double>(buffer), both);
  pass(4, "\2\0xy", 4);
  EXPECT_EQ(std::memcmp(buffer, "\2\0xy", 4), 0);
  std::memset(buffer, 1, sizeof buffer);
  pass(5, "xy", 2);
  EXPECT_EQ(std::memcmp(buffer, "xy\0\0\1", 5), 0) << "filled up with zeros";

  pass(0, "", 0);
  pass(0, "   ", 3);
  EXPECT_EQ(length, 0);
  data.EmptyStrIsNull = true;
  data.PutField(data.Fields()[0], record, "", 0);
  EXPECT_TRUE(data.GetNull(data.Fields()[0], record));
  pass(0, "   ", 3);
  EXPECT_STREQ(reinterpret_cast<char*>(buffer), " ");
  EXPECT_EQ(data.GetFieldAsVariant(data.Fields()[0], record).ToString(), u" ");
}

TEST(Fields, BlobsOfTheOtherTextForm) {
  Made<TTestStore> data(std::vector<Column>{{u"L", dtWideMemo}});
  data.Open();
  const RecBufHolder record(data);
  data.Fill(record, {});
  TFieldDesc* field = data.Fields()[0];
  EXPECT_EQ(data.GetBlobSize(field, record), 0u);
  data.WriteBlob(field, record, 0, 7, "ab\xC3\xA9\x64\x65\x66");  // "abédef"
  EXPECT_EQ(data.GetBlobSize(field, record, false, true), 12u);
  EXPECT_EQ(data.GetBlobSize(field, record), 7u);
  char part[8] = {};
  EXPECT_EQ(data.ReadBlob(field, record, 2, 3, part), 3u);
  EXPECT_STREQ(part, "\xC3\xA9\x64");
  data.WriteBlob(field, record, 4, 1, "X");
  EXPECT_EQ(data.GetBlob(field, record)->GetAsString(), u"ab\u00e9Xef");
  data.TruncateBlob(field, record, 4);
  EXPECT_EQ(data.GetBlob(field, record)->GetAsString(), u"ab\u00e9");
  data.TruncateBlob(field, record, 0);
  EXPECT_TRUE(data.GetNull(field, record));
  data.FreeComplexFields(record, true);
}

TEST(Fields, ConstraintsSeeTheNewValueBeforeTheRecordDoes) {
  for (const TDataTypeCode type : {dtString, dtExtString}) {
    Made<TTestStore> data(std::vector<Column>{{u"S", type, 10}});
    data.Open();
    TFieldDesc* field = data.Fields()[0];
    Made<TFieldConstraint> constraint(&data, u"VALUE <> 'bad'", u"Not that one", field);
    constraint.Compile();
    field->Constraint = &constraint;
    data.Add({});
    uint8_t* record = data.CurrentItem()->Record();
    data.PutField(field, record, "good", 4);
    EXPECT_THROW(data.PutField(field, record, "bad", 3), Exception);
    EXPECT_TRUE(data.Get(0) == Variant(u"good"));
  }
}

TEST(LineBreaks, ExpandWithinTheirRoom) {
  const struct {
    const char* Text;
    size_t Room;
    const char* Result;
  } cases[] = {{"a\nb", 10, "a\r\nb"},
               {"a\nb", 2, "a\r"},
               {"a\r\nb", 10, "a\r\nb"},
               {"\xC3\xA9\xC3\xA9", 3, "\xC3\xA9"}};
  for (const auto& c : cases) {
    char into[16];
    const size_t length = ExpandLineBreaksA(c.Text, std::strlen(c.Text), into, c.Room);
    EXPECT_EQ(AnsiView(into, length), c.Result);
    EXPECT_EQ(into[length], 0);
  }
}

}  // namespace
}  // namespace tervak
