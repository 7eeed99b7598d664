#include <gtest/gtest.h>

#include "error_message.h"
#include "tervak/runtime/threads.h"
#include "test_data_set.h"

namespace tervak {
namespace {

const std::vector<Column> People = {{u"ID", dtInt32}, {u"NAME", dtString, 10}, {u"BORN", dtDate}};
const Rows PeopleRows = {
    {3, u"Carl", Variant::Null()}, {1, u"Anna", Variant::Date(2)}, {2, Variant::Null(), Variant::Date(3)}};

TEST(DataSet, WalksBothWays) {
  Made<TTestDataSet> data(People, PeopleRows);
  EXPECT_TRUE(data.Eof());
  data.Open();
  EXPECT_TRUE(data.Bof());
  EXPECT_FALSE(data.Eof());
  EXPECT_EQ(data.GetRecNo(), 1);
  EXPECT_EQ(data.GetRecordCount(), 3);
  TField& id = data.FieldByName(u"id");
  TField& name = data.FieldByName(u"Name");
  EXPECT_EQ(id.AsInteger(), 3);
  String text = u"old";
  EXPECT_TRUE(name.ReadText(text));
  EXPECT_EQ(text, u"Carl");

  const TBookmark first = data.GetBookmark();
  EXPECT_EQ(data.MoveBy(2), 2);
  EXPECT_FALSE(name.ReadText(text));
  EXPECT_EQ(text, u"");
  EXPECT_TRUE(name.IsNull());
  EXPECT_FALSE(data.Eof());
  data.Next();
  EXPECT_TRUE(data.Eof());
  EXPECT_EQ(id.AsInteger(), 2);
  data.Prior();
  EXPECT_FALSE(data.Eof());
  EXPECT_EQ(id.AsInteger(), 1);
  EXPECT_EQ(data.CompareBookmarks(first, data.GetBookmark()), -1);
  data.GotoBookmark(first);
  EXPECT_EQ(id.AsInteger(), 3);
  data.Last();
  EXPECT_EQ(data.GetRecNo(), 3);
  data.SetRecNo(2);
  EXPECT_EQ(id.AsInteger(), 1);
  EXPECT_EQ(data.All(u"ID"), u"3 1 2");

  data.SetIndexFieldNames(u"ID DESC");
  EXPECT_EQ(data.All(u"ID"), u"3 2 1");
  data.Close();
  EXPECT_EQ(data.Fields().Count(), 0u);
  EXPECT_EQ(MessageOf([&] { data.First(); }), u"Cannot perform this operation on a closed dataset");
}

TEST(DataSet, EveryTypeKeepsItsValue) {
  const struct {
    Column Of;
    TFieldType Type;
    const char16_t *In, *Out;
  } cases[] = {
      {{u"C", dtString, 9}, ftString, u"\u00E4b", u"\u00E4b"},
      {{u"C", dtExtString, 9}, ftString, u"heap", u"heap"},
      {{u"C", dtWideString, 9}, ftWideString, u"\u4F60x", u"\u4F60x"},
      {{u"C", dtExtWideString, 9}, ftWideString, u"\u4F60x", u"\u4F60x"},
      {{u"C", dtInt8}, ftShortint, u"-128", u"-128"},
      {{u"C", dtUInt8}, ftByte, u"255", u"255"},
      {{u"C", dtInt16}, ftSmallint, u"-32768", u"-32768"},
      {{u"C", dtUInt16}, ftWord, u"65535", u"65535"},
      {{u"C", dtInt32}, ftInteger, u"-2147483648", u"-2147483648"},
      {{u"C", dtUInt32}, ftLongWord, u"4294967295", u"4294967295"},
      {{u"C", dtInt64}, ftLargeint, u"9223372036854775807", u"9223372036854775807"},
      {{u"C", dtUInt64}, ftLargeint, u"18446744073709551615", u"18446744073709551615"},
      {{u"C", dtSingle}, ftSingle, u"0.1", u"0.1"},
      {{u"C", dtFloat}, ftFloat, u"-1234567.25", u"-1234567.25"},
      {{u"C", dtFloat}, ftFloat, u"1E20", u"1E20"},
      {{u"C", dtFloat}, ftFloat, u"123456789012345", u"123456789012345"},
      {{u"C", dtBCD, 10, 4}, ftBCD, u"-0.0001", u"-0.0001"},
      {{u"C", dtFMTBCD, 38, 10},
       ftFMTBcd,
       u"12345678901234567890123456789.5",
       u"12345678901234567890123456789.5"},
      {{u"C", dtDate}, ftDate, u"0987-06-05", u"0987-06-05"},
      {{u"C", dtTime}, ftTime, u"23:59:58", u"23:59:58"},
      {{u"C", dtDateTime}, ftDateTime, u"1899-12-29 06:00:00", u"1899-12-29 06:00:00"},
      {{u"C", dtSQLTimeStamp}, ftTimeStamp, u"2024-02-29 01:02:03", u"2024-02-29 01:02:03"},
      {{u"C", dtBoolean}, ftBoolean, u"true", u"True"},
      {{u"C", dtMemo}, ftMemo, u"long \u00E4", u"long \u00E4"},
      {{u"C", dtWideMemo}, ftWideMemo, u"long \u4F60", u"long \u4F60"},
      {{u"C", dtVariant}, ftVariant, u"any", u"any"},
      {{u"C", dtGuid, 38},
       ftGuid,
       u"{00000000-0000-0000-0000-000000000001}",
       u"{00000000-0000-0000-0000-000000000001}"},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(FieldTypeName(c.Type));
    Made<TTestDataSet> data(std::vector<Column>{c.Of}, Rows{});
    data.Open();
    TField& field = data.FieldByName(u"C");
    EXPECT_EQ(field.DataType(), c.Type);
    data.Append();
    EXPECT_TRUE(field.IsNull());
    field.SetAsString(c.In);
    data.Post();
    data.Append();
    data.Post();
    data.First();
    EXPECT_EQ(ToUtf8(field.AsString()), ToUtf8(c.Out));
    EXPECT_FALSE(field.IsNull());
    data.Next();
    EXPECT_TRUE(field.IsNull());
    EXPECT_TRUE(field.Value().IsNull());
  }
  for (TDataTypeCode type : {dtBytes, dtVarBytes, dtExtVarBytes, dtBlob}) {
    Made<TTestDataSet> data(std::vector<Column>{{u"C", type, 4}}, Rows{{Bytes{0, 1, 255}}});
    data.Open();
    EXPECT_EQ(data.FieldByName(u"C").AsBytes(), (Bytes{0, 1, 255})) << type;
  }
}

TEST(DataSet, BytesHaveHexadecimalTexts) {
  Made<TTestDataSet> data(std::vector<Column>{{u"B", dtBytes, 4}, {u"V", dtVarBytes, 4}, {u"ANY", dtVariant}},
                          Rows{{Bytes{0x41, 0xFF}, Bytes{0, 1, 2}, Bytes{0xAB}}});
  data.Open();
  EXPECT_EQ(data.Text(u"V") + u" " + data.Text(u"ANY"), u"000102 AB");
  data.Edit();
  for (const StringView name : {u"B", u"V"}) {
    TField& field = data.FieldByName(name);
    field.SetAsString(u"0aFf10");
    EXPECT_EQ(field.AsString().substr(0, 6), u"0AFF10");
    EXPECT_THROW(field.SetAsString(u"ABC"), EDatabaseError);
    EXPECT_THROW(field.SetAsString(u"XY"), EDatabaseError);
  }
  EXPECT_EQ(data.FieldByName(u"V").AsBytes(), (Bytes{0x0A, 0xFF, 0x10}));
  data.FieldByName(u"V").SetValue(Bytes{0x58});
  EXPECT_EQ(data.Text(u"V"), u"58");
  data.Cancel();
  for (const StringView name : {u"B", u"V"}) {  // searches and filters take them, too
    const String text = data.Text(String(name)).substr(0, 4);
    EXPECT_EQ(data.Locate(String(name), text), name == u"B");
    for (const auto& [filter, count] :
         {std::pair{u" > '00'", 1}, {u" < '00'", 0}, {u" like '%f%'", name == u"B"}}) {
      data.SetFilter(String(name) + filter);
      data.SetFiltered(true);
      EXPECT_EQ(data.GetRecordCount(), count) << ToUtf8(data.Filter());
    }
    data.SetFiltered(false);
  }
}

TEST(DataSet, InsertsEditsCancelsAndDeletes) {
  Made<TTestDataSet> data(People, PeopleRows);
  data.Open();
  data.Next();
  data.Insert();
  EXPECT_EQ(data.State(), dsInsert);
  EXPECT_TRUE(data.FieldByName(u"ID").OldValue().IsNull());
  data.FieldByName(u"ID").SetValue(10);
  data.Post();
  EXPECT_EQ(data.FieldByName(u"ID").AsInteger(), 10);
  EXPECT_EQ(data.All(u"ID"), u"3 10 1 2");

  data.First();
  data.Edit();
  data.FieldByName(u"NAME").SetAsString(u"Karl");
  EXPECT_EQ(data.FieldByName(u"NAME").OldValue().ToString(), u"Carl");
  data.Next();  // posts
  EXPECT_EQ(data.FieldByName(u"ID").AsInteger(), 10);
  data.Append();
  data.FieldByName(u"ID").SetValue(11);
  data.Cancel();
  EXPECT_EQ(data.FieldByName(u"ID").AsInteger(), 2);
  data.Delete();
  EXPECT_EQ(data.FieldByName(u"ID").AsInteger(), 1);
  data.Append();
  data.FieldByName(u"ID").SetValue(12);
  data.Post();
  EXPECT_EQ(data.All(u"ID"), u"3 10 1 12");
  data.First();
  EXPECT_EQ(data.Text(u"NAME"), u"Karl");

  while (!data.IsEmpty()) data.Delete();
  EXPECT_TRUE(data.Bof() && data.Eof());
  data.Edit();  // an insert
  data.FieldByName(u"ID").SetValue(1);
  data.Post();
  EXPECT_EQ(data.GetRecordCount(), 1);
}

TEST(DataSet, RefusesWrongValues) {
  Made<TTestDataSet> data(People, PeopleRows);
  data.Open();
  TField &id = data.FieldByName(u"ID"), &name = data.FieldByName(u"NAME");
  EXPECT_EQ(MessageOf([&] { id.SetValue(1); }), u"Dataset not in edit or insert mode");
  data.Edit();
  EXPECT_EQ(MessageOf([&] { name.SetAsString(u"elevenchars"); }), u"Value is too long for field 'NAME'");
  EXPECT_EQ(
      MessageOf([&] { id.SetValue(int64_t{1} << 31); }),
      u"2147483648 is not a valid value for field 'ID'. The allowed range is -2147483648 to 2147483647");
  dynamic_cast<TIntegralField&>(id).MaxValue = int64_t{1} << 40;  // wider than the column
  EXPECT_THROW(id.SetValue(int64_t{1} << 32), EDatabaseError);
  EXPECT_THROW(id.SetAsString(u"x"), EConvertError);
  id.OnValidate = [](TField& field) {
    if (field.AsInteger() > 100) throw EDatabaseError(u"No more than 100");
  };
  EXPECT_EQ(MessageOf([&] { id.SetValue(101); }), u"No more than 100");
  EXPECT_EQ(id.AsInteger(), 3);
  name.ReadOnly = true;
  EXPECT_EQ(MessageOf([&] { name.Clear(); }), u"Field 'NAME' cannot be modified");
  name.ReadOnly = false;
  name.Required = true;
  name.Clear();
  data.SetName(u"Query");
  EXPECT_EQ(MessageOf([&] { data.Post(); }), u"Query: Field 'NAME' must have a value");
  EXPECT_EQ(data.State(), dsEdit);
  data.OnPostError = [&](TDataSet&, const EDatabaseError&, TDataAction& action) {
    name.SetAsString(u"mended");
    action = daRetry;
  };
  data.Post();
  EXPECT_EQ(name.AsString(), u"mended");
}

TEST(DataSet, Constraints) {
  Made<TTestDataSet> data(People, PeopleRows);
  data.Constraints = {{u"ID < 100 AND NAME <> 'Bad'", u"record refused"}};
  data.Open();
  data.Edit();
  data.FieldByName(u"NAME").SetAsString(u"Bad");
  EXPECT_EQ(MessageOf([&] { data.Post(); }), u"record refused");
  data.Cancel();
  EXPECT_EQ(data.Text(u"NAME"), u"Carl");
}

TEST(DataSet, BlobStreamsWorkOnTheValue) {
  Made<TTestDataSet> data(std::vector<Column>{{u"ID", dtInt32}, {u"TEXT", dtMemo}, {u"WIDE", dtWideMemo}},
                          Rows{{1, u"old value", u"abc"}, {2, Variant::Null(), Variant::Null()}});
  data.Open();
  auto& text = dynamic_cast<TBlobField&>(data.FieldByName(u"TEXT"));
  EXPECT_EQ(dynamic_cast<TBlobField&>(data.FieldByName(u"WIDE")).BlobSize(), 6);
  EXPECT_EQ(MessageOf([&] { data.CreateBlobStream(text, bmReadWrite); }),
            u"Dataset not in edit or insert mode");
  data.Edit();
  {
    auto stream = data.CreateBlobStream(text, bmReadWrite);
    stream->SetPosition(4);
    stream->WriteExact("VALUE!", 6);
    EXPECT_THROW(stream->Seek(-1, TSeekOrigin::Beginning), EStreamError);
    stream->SetPosition(100);
    char byte;
    EXPECT_EQ(stream->Read(&byte, 1), 0u);
  }
  EXPECT_TRUE(text.Modified);
  EXPECT_EQ(text.AsString(), u"old VALUE!");
  EXPECT_EQ(text.OldValue().ToString(), u"old value");
  data.Cancel();
  EXPECT_EQ(text.AsString(), u"old value");
  data.Edit();
  data.CreateBlobStream(text, bmWrite);
  EXPECT_TRUE(text.IsNull());
  data.Post();
  EXPECT_TRUE(text.IsNull());
  EXPECT_FALSE(text.Modified);
  data.Append();
  text.SetAsString(u"new");
  data.Cancel();
  EXPECT_EQ(data.GetRecordCount(), 2);
}

TEST(DataSet, CalculatedAndLookupFields) {
  Made<TTestDataSet> names(std::vector<Column>{{u"KEY", dtInt32}, {u"WORD", dtString, 9}},
                           Rows{{1, u"one"}, {3, u"three"}});
  names.Open();
  for (bool cached : {false, true}) {
    Made<TTestDataSet> data(People, PeopleRows);
    data.CacheCalcFields = cached;
    const auto add = [&](Own<TField> field, const char16_t* name, TFieldKind kind) {
      TField* added = data.Fields().Add(std::move(field));
      added->SetFieldName(name);
      added->FieldKind = kind;
      return added;
    };
    add(New<TIntegerField>(), u"ID", fkData);
    add(New<TIntegerField>(), u"SQUARE", fkCalculated);
    TField* word = add(New<TStringField>(), u"WORD", fkLookup);
    word->SetSize(9);
    word->LookupDataSet = &names;
    word->KeyFields = u"ID";
    word->LookupKeyFields = u"KEY";
    word->LookupResultField = u"WORD";
    data.OnCalcFields = [](TDataSet& d) {
      const int id = d.FieldByName(u"ID").AsInteger();
      d.FieldByName(u"SQUARE").SetValue(id * id);
    };
    data.Open();
    EXPECT_EQ(data.All(u"SQUARE"), u"9 1 4");
    EXPECT_EQ(data.All(u"WORD"), u"three one ");
    EXPECT_TRUE(data.Locate(u"SQUARE", 4));
    EXPECT_EQ(data.Text(u"ID"), u"2");
    data.SetFilter(u"SQUARE > 3");
    data.SetFiltered(true);
    EXPECT_EQ(data.All(u"ID"), u"3 2");
    data.Refresh();
    EXPECT_EQ(data.All(u"ID"), u"3 2");
    data.Close();
    EXPECT_EQ(data.Fields().Count(), 3u);
    add(New<TMemoField>(), u"NOTE", fkCalculated);
    EXPECT_THROW(data.Open(), EDatabaseError);
  }
}

TEST(DataSet, LookupsTouchNothing) {
  Made<TTestDataSet> data(
      std::vector<Column>{{u"ID", dtInt32}, {u"NAME", dtExtString, 10}, {u"BOSS_ID", dtInt32}},
      Rows{{1, u"Anna", 3}, {2, u"Carl", 1}, {3, u"Zoe", Variant::Null()}});
  for (const char16_t* name : {u"ID", u"NAME", u"BOSS_ID", u"BOSS", u"TOP"}) {
    TField* const field =
        data.Fields().Add(DefaultFieldClass(String(name).ends_with(u"ID") ? ftInteger : ftString).Make());
    field->SetFieldName(name);
    if (field->DataType() == ftString) field->SetSize(10);
  }
  TField& boss = data.FieldByName(u"BOSS");
  boss.FieldKind = fkLookup;
  boss.LookupDataSet = &data;
  boss.KeyFields = u"BOSS_ID";
  boss.LookupKeyFields = u"ID";
  boss.LookupResultField = u"NAME";
  TField& top = data.FieldByName(u"TOP");
  top.FieldKind = fkCalculated;
  for (const char16_t* order : {u"", u"ID"}) {
    data.SetIndexFieldNames(order);
    data.Open();
    EXPECT_EQ(data.All(u"BOSS"), u"Zoe Anna ");
    data.First();
    data.BeforePost = [](TDataSet& d) { EXPECT_EQ(d.Lookup(u"ID", 1, u"NAME").ToString(), u"Anna"); };
    data.Edit();
    data.FieldByName(u"NAME").SetAsString(u"Ann");
    EXPECT_EQ(data.Lookup(u"ID", 2, u"NAME;BOSS").Items()[1].ToString(), u"Anna");
    EXPECT_EQ(data.State(), dsEdit);
    data.Post();
    data.BeforePost = nullptr;
    EXPECT_EQ(data.All(u"NAME"), u"Ann Carl Zoe");

    // Up to the one who has no boss, who is then given one.
    data.OnCalcFields = [](TDataSet& d) {
      const Variant id = d.FieldByName(u"BOSS_ID").Value();
      d.FieldByName(u"TOP").SetValue(id.IsNull() ? d.FieldByName(u"NAME").Value()
                                                 : d.Lookup(u"ID", id, u"TOP"));
    };
    EXPECT_EQ(data.All(u"TOP"), u"Zoe Zoe Zoe");
    data.Edit();
    data.FieldByName(u"BOSS_ID").SetValue(3);
    EXPECT_EQ(MessageOf([&] { data.Post(); }), u"A lookup leads back to itself");
    data.OnCalcFields = nullptr;
    data.Close();
  }
}

TEST(DataSet, Locates) {
  const std::vector<Column> columns = {
      {u"N", dtInt32}, {u"NAME", dtString, 10}, {u"F", dtFloat}, {u"DAY", dtDateTime}, {u"YES", dtBoolean}};
  const Rows rows = {{2, u"Beta", 0.5, Variant::Date(10.5), false},
                     {Variant::Null(), u"alpha", 1.5, Variant::Null(), true},
                     {1, u"Alpha", Variant::Null(), Variant::Date(11), Variant::Null()},
                     {2, u"alphabet", 2, Variant::Date(12), Variant::Null()},
                     {2, u"Beta", 3, Variant::Date(13), Variant::Null()}};
  const struct {
    const char16_t* Fields;
    Variant Values;
    int Options;
    int Found;  // record number in the order of the fetch, 0 = none
  } cases[] = {
      {u"N", 1, 0, 3},
      {u"N", u"1", 0, 3},
      {u"N", u"abc", 0, 0},
      {u"N", Variant::Null(), 0, 2},
      {u"N", 7, 0, 0},
      {u"NAME", u"BETA", 0, 0},
      {u"NAME", u"BETA", loCaseInsensitive, 1},
      {u"NAME", u"alphab", loPartialKey, 4},
      {u"N;NAME", Variant::Array{2, u"alphabet"}, 0, 4},
      {u"NAME;N", Variant::Array{u"Beta", 2}, 0, 1},
      {u"N;NAME", Variant::Array{1, u"Beta"}, 0, 0},
      {u"N", 1.5, 0, 0},
      {u"F", 1.5, 0, 2},
      {u"F", 2, 0, 4},
      {u"DAY", Variant::Date(12), 0, 4},
      {u"YES", true, 0, 2},
      {u"YES", false, 0, 1},
  };
  for (const char16_t* order : {u"", u"N", u"N DESC; NAME", u"F"}) {
    Made<TTestDataSet> data(columns, rows);
    data.SetIndexFieldNames(order);
    data.Open();
    for (auto& c : cases) {
      SCOPED_TRACE(ToUtf8(order) + " / " + ToUtf8(c.Fields) + " = " +
                   ToUtf8(c.Values.IsArray() ? String(u"...") : c.Values.ToString()));
      data.Last();
      const int before = data.GetRecNo();
      ASSERT_EQ(data.Locate(c.Fields, c.Values, c.Options), c.Found != 0);
      if (!c.Found) {
        EXPECT_EQ(data.GetRecNo(), before);
        continue;
      }
      const std::vector<Variant>& row = rows[static_cast<size_t>(c.Found - 1)];
      EXPECT_EQ(data.FieldByName(u"NAME").Value().Compare(row[1]), 0);
      EXPECT_TRUE(data.FieldByName(u"N").Value() == row[0]);
    }
    data.First();
    EXPECT_EQ(data.Lookup(u"NAME", u"alphabet", u"F").ToDouble(), 2);
    EXPECT_EQ(data.Lookup(u"NAME", u"Alpha", u"N;NAME").Items()[1].ToString(), u"Alpha");
    EXPECT_TRUE(data.Lookup(u"NAME", u"nobody", u"N").IsNull());
    EXPECT_EQ(data.GetRecNo(), 1);
  }

  // Onwards, backwards, and to the nearest, in sorted records.
  Made<TTestDataSet> data(columns, rows);
  data.SetIndexFieldNames(u"N");  // null 1 2 2 2
  data.Open();
  const std::vector<TFieldDesc*> key = {data.GetFieldDesc(data.FieldByName(u"N"))};
  const auto find = [&](const Variant& value, int options) {
    const bool found = data.LocateRecord(key, value, options, false);
    return found ? data.Data()->GetRecordNo() : 0;
  };
  EXPECT_EQ(find(2, 0), 3);
  data.SetRecNo(3);
  EXPECT_EQ(find(2, loNext), 4);
  data.SetRecNo(5);
  EXPECT_EQ(find(2, loNext), 0);
  data.SetRecNo(5);
  EXPECT_EQ(find(2, loUp), 4);
  EXPECT_EQ(find(1, loUp), 2);
}

// By its value, by the text that its field shows, by a filter with that text, and by a master.
TEST(DataSet, FindsEveryTypeOfValue) {
  const struct {
    Column Of;
    Variant Other, Value;
  } cases[] = {
      {{u"C", dtUInt64}, 5, uint64_t{18446744073709551615u}},
      {{u"C", dtInt64}, 5, int64_t{-9007199254740993}},
      {{u"C", dtSingle}, 5, 0.1},
      {{u"C", dtFloat}, 5, 0.1},
      {{u"C", dtBCD, 10, 4}, 5, 0.1},
      {{u"C", dtFMTBCD, 38, 10}, 5, u"12345678901234567890.5"},
      {{u"C", dtDate}, Variant::Date(3), Variant::Date(45000)},
      {{u"C", dtTime}, Variant::Date(0.1), Variant::Date(0.25)},
      {{u"C", dtDateTime}, Variant::Date(3), Variant::Date(-5.75)},
      {{u"C", dtSQLTimeStamp}, Variant::Date(3), Variant::Date(45000.123)},
      {{u"C", dtSQLTimeStampOffset}, Variant::Date(3), Variant::Date(45000.123)},
      {{u"C", dtBoolean}, false, true},
      {{u"C", dtVarBytes, 4}, Bytes{1}, Bytes{2, 3}},
      {{u"C", dtMemo}, u"b", u"x\u00E4"},
      {{u"C", dtWideMemo}, u"b", u"x\u00E4"},
      {{u"C", dtGuid, 38}, u"{1}", u"{A0000000-0000-0000-0000-00000000000B}"},
  };
  for (auto& c : cases)
    for (const char16_t* order : {u"", u"C"}) {
      SCOPED_TRACE(std::to_string(c.Of.Type) + ToUtf8(order));
      Made<TTestDataSet> master(std::vector<Column>{c.Of}, Rows{{c.Value}});
      Made<TTestDataSet> data(std::vector<Column>{c.Of, {u"NO", dtInt32}},
                              Rows{{c.Other, 1}, {c.Value, 2}, {Variant::Null(), 3}});
      master.Open();
      data.SetIndexFieldNames(order);
      data.Open();
      const String text = master.Text(u"C");
      for (const Variant& key : {master.FieldByName(u"C").Value(), Variant(text)}) {
        data.First();
        EXPECT_TRUE(data.Locate(u"C", key)) << ToUtf8(text);
        EXPECT_EQ(data.Text(u"NO"), u"2");
      }
      data.SetFilter(u"C = '" + text + u"'");
      data.SetFiltered(true);
      EXPECT_EQ(data.All(u"NO"), u"2");
      data.SetFiltered(false);
      Made<TDataSource> source;
      source.SetDataSet(&master);
      data.SetMasterFields(u"C");
      data.SetDetailFields(u"C");
      data.SetMasterSource(&source);
      EXPECT_EQ(data.All(u"NO"), u"2");
    }
}

TEST(DataSet, Filters) {
  Made<TTestDataSet> data(People, PeopleRows);
  data.Open();
  data.SetFilter(u"ID >= 2");
  EXPECT_EQ(data.All(u"ID"), u"3 1 2");
  EXPECT_TRUE(data.FindFirst());
  EXPECT_TRUE(data.FindNext());
  EXPECT_EQ(data.Text(u"ID"), u"2");
  EXPECT_FALSE(data.FindNext());
  EXPECT_EQ(data.Text(u"ID"), u"2");
  data.SetFiltered(true);
  EXPECT_EQ(data.All(u"ID"), u"3 2");
  EXPECT_EQ(data.GetRecordCount(), 2);
  EXPECT_TRUE(data.Lookup(u"ID", 1, u"NAME").IsNull());
  data.SetOnFilterRecord([](TDataSet& d, bool& accept) { accept = !d.FieldByName(u"NAME").IsNull(); });
  EXPECT_EQ(data.All(u"ID"), u"3");
  data.SetFilter(u"");
  EXPECT_EQ(data.All(u"ID"), u"3 1");
  EXPECT_THROW(data.SetFilter(u"ID >"), Exception);
  EXPECT_EQ(data.Filter(), u"");
  EXPECT_EQ(data.All(u"ID"), u"3 1");
  data.SetFiltered(false);
  EXPECT_EQ(data.All(u"ID"), u"3 1 2");
}

TEST(DataSet, DetailsFollowTheirMaster) {
  Made<TTestDataSet> master(std::vector<Column>{{u"ID", dtInt32}}, Rows{{1}, {2}, {Variant::Null()}, {4}});
  Made<TTestDataSet> detail(std::vector<Column>{{u"OWNER", dtString, 5}, {u"NO", dtInt32}},
                            Rows{{u"2", 20}, {u"1", 10}, {u"2", 21}, {Variant::Null(), 0}});
  Made<TDataSource> source;
  source.SetDataSet(&master);
  detail.SetMasterSource(&source);
  detail.SetMasterFields(u"ID");
  detail.SetDetailFields(u"OWNER");
  EXPECT_THROW(master.SetMasterSource(&source), EDatabaseError);
  master.Open();
  detail.Open();
  for (const char16_t* expected : {u"10", u"20 21", u"0", u""}) {
    EXPECT_EQ(detail.All(u"NO"), expected);
    master.Next();
  }
  master.First();
  detail.Append();
  EXPECT_EQ(detail.Text(u"OWNER"), u"1");
  detail.FieldByName(u"NO").SetValue(11);
  master.Next();  // posts the detail
  master.Prior();
  EXPECT_EQ(detail.All(u"NO"), u"10 11");

  detail.SetDetailDelay(1);
  master.Next();
  EXPECT_EQ(detail.All(u"NO"), u"10 11");
  for (int i = 0; i < 100 && detail.GetRecNo() != 1; ++i) {
    WaitMainQueue(20);
    ProcessMainQueue();
  }
  EXPECT_EQ(detail.All(u"NO"), u"20 21");

  detail.SetDetailDelay(0);
  detail.Refresh();
  EXPECT_EQ(detail.All(u"NO"), u"20 21");
  Made<TTestDataSet> other(std::vector<Column>{{u"ID", dtInt32}}, Rows{{1}});
  other.Open();
  source.SetDataSet(&other);
  EXPECT_EQ(detail.All(u"NO"), u"10");
}

TEST(DataSet, AnEditedDetailIsPostedBeforeItFollows) {
  Made<TTestDataSet> master(std::vector<Column>{{u"ID", dtInt32}}, Rows{{1}, {2}});
  Made<TTestDataSet> detail(std::vector<Column>{{u"OWNER", dtInt32}, {u"NAME", dtExtString, 20}},
                            Rows{{1, u"one"}, {2, u"two"}});
  Made<TDataSource> source;
  source.SetDataSet(&master);
  master.Open();
  detail.Open();
  const std::function<void()> moves[] = {
      [&] {
        master.DisableControls();
        master.Next();
        master.EnableControls();
      },
      [&] {
        master.Close();
        master.Open();
        master.Next();
      },
      [&] { detail.SetMasterSource(nullptr); },
  };
  int edits = 0;
  for (const auto& move : moves) {
    master.First();
    detail.SetMasterSource(&source);
    detail.SetMasterFields(u"ID");
    detail.SetDetailFields(u"OWNER");
    detail.Edit();
    const String name = u"a text of edit " + IntToStr(++edits);
    detail.FieldByName(u"NAME").SetAsString(name);
    move();
    EXPECT_EQ(detail.State(), dsBrowse);
    EXPECT_EQ(detail.Text(u"OWNER"), detail.MasterSource() ? u"2" : u"1");
    detail.SetMasterSource(nullptr);
    EXPECT_EQ(detail.All(u"NAME"), name + u" two");
  }
}

TEST(DataSet, AMasterValueOfAnotherTypeHasNoDetails) {
  Made<TTestDataSet> master(std::vector<Column>{{u"K", dtString, 5}}, Rows{{u"10"}, {u"abc"}, {u"20"}});
  Made<TTestDataSet> detail(std::vector<Column>{{u"DEPTNO", dtInt32}}, Rows{{10}, {20}, {Variant::Null()}});
  Made<TDataSource> source;
  source.SetDataSet(&master);
  detail.SetMasterSource(&source);
  detail.SetMasterFields(u"K");
  detail.SetDetailFields(u"DEPTNO");
  master.Open();
  detail.Open();
  for (const char16_t* expected : {u"10", u"", u"20"}) {
    EXPECT_EQ(detail.All(u"DEPTNO"), expected);
    master.Next();
  }
  master.First();
  master.Next();
  detail.Close();
  detail.Open();
  EXPECT_TRUE(detail.IsEmpty());
  EXPECT_THROW(detail.Append(), EConvertError);  // nor can it get one
  EXPECT_EQ(detail.State(), dsBrowse);
  detail.Close();
}

TEST(DataSet, ASizedBlobComesBack) {
  for (const bool cached : {false, true}) {
    Made<TTestDataSet> data(std::vector<Column>{{u"M", dtMemo}}, Rows{{u"hello"}});
    data.SetCachedUpdates(cached);
    data.Open();
    TField& memo = data.FieldByName(u"M");
    for (const int64_t size : {2, 9, 0}) {
      data.Edit();
      data.CreateBlobStream(memo, bmReadWrite)->SetSize(size);
      EXPECT_EQ(memo.IsNull(), size == 0);
      EXPECT_EQ(memo.OldValue().ToString(), u"hello");
      if (cached) {
        data.Post();
        EXPECT_NE(memo.AsString(), u"hello");
        data.CancelUpdates();
      } else {
        data.Cancel();
      }
      EXPECT_EQ(memo.AsString(), u"hello");
    }
  }
}

TEST(DataSet, BookmarksNeverLeadToOtherRecords) {
  Made<TTestDataSet> data(People, PeopleRows);
  data.SetCachedUpdates(true);
  data.Open();
  data.Append();
  data.FieldByName(u"ID").SetValue(9);
  data.Post();
  const TBookmark gone = data.GetBookmark();
  data.Delete();
  data.First();
  const TBookmark first = data.GetBookmark();
  data.Edit();  // its old values take the memory that became free
  data.FieldByName(u"ID").SetValue(4);
  data.Post();
  EXPECT_FALSE(data.BookmarkValid(gone));
  EXPECT_TRUE(data.BookmarkValid(first));
  data.Last();
  data.GotoBookmark(first);
  EXPECT_EQ(data.Text(u"ID"), u"4");
}

TEST(DataSet, CountsWhatItShows) {
  Made<TTestDataSet> memos(std::vector<Column>{{u"M", dtMemo}}, Rows{{Variant::Null()}, {Variant::Null()}});
  memos.SetFilter(u"M IS NULL");
  memos.SetFiltered(true);
  memos.Open();
  memos.Edit();
  memos.FieldByName(u"M").SetAsString(u"text");
  memos.Post();
  EXPECT_EQ(memos.GetRecordCount(), 1);

  Made<TTestDataSet> data(People, PeopleRows);
  data.SetCachedUpdates(true);
  data.Open();
  while (!data.IsEmpty()) data.Delete();
  data.FindNext();
  data.CancelUpdates();
  EXPECT_EQ(data.GetRecordCount(), 3);
  EXPECT_FALSE(data.IsEmpty());
}

TEST(DataSet, TimeStampsHaveTheirFractionsInTexts) {
  Made<TTestDataSet> data(
      std::vector<Column>{{u"T", dtSQLTimeStamp}, {u"Z", dtSQLTimeStampOffset}},
      Rows{{TSQLTimeStamp{2021, 3, 4, 5, 6, 7, 8}, TSQLTimeStampOffset{2021, 3, 4, 5, 6, 7, 123, -5, 30}}});
  data.Open();
  const String stamp = data.Text(u"T"), zoned = data.Text(u"Z");
  EXPECT_TRUE(stamp.ends_with(u":07.008")) << ToUtf8(stamp);
  EXPECT_TRUE(zoned.ends_with(u":07.123 -05:30")) << ToUtf8(zoned);
  EXPECT_TRUE(data.Locate(u"Z", zoned));
  data.Edit();
  data.FieldByName(u"T").SetAsString(stamp);
  data.FieldByName(u"Z").SetAsString(zoned);
  data.Post();
  EXPECT_EQ(data.Text(u"T") + data.Text(u"Z"), stamp + zoned);
}

TEST(DataSet, UsersFieldsMustFitTheirColumns) {
  Made<TTestDataSet> data(People, PeopleRows);
  data.FieldDefs.Update();
  ASSERT_EQ(data.FieldDefs.Count(), 3u);
  EXPECT_EQ(data.FieldDefs.Find(u"name").Size, 10);
  EXPECT_FALSE(data.Active());
  TField* field = data.Fields().Add(New<TDateField>());
  field->SetFieldName(u"NAME");
  EXPECT_EQ(MessageOf([&] { data.Open(); }),
            u"Type mismatch for field 'NAME', expecting: Date actual: String");
  EXPECT_EQ(data.State(), dsInactive);
  EXPECT_FALSE(data.Data()->Active());
  field->SetFieldName(u"OTHER");
  EXPECT_EQ(MessageOf([&] { data.Open(); }), u"Field 'OTHER' not found");
  field->SetFieldName(u"BORN");
  data.Open();
  EXPECT_EQ(data.All(u"BORN"), u"1900-01-01 1900-01-02");
}

TEST(DataSet, UsersFieldsMayDifferInWidthFromTheirColumns) {
  const struct {
    Column Of;
    TFieldClass Class;
    Variant Stored;
    const char16_t* Text;
  } cases[] = {
      {{u"C", dtInt8}, DefaultFieldClass(ftInteger), -5, u"-5"},
      {{u"C", dtInt32}, DefaultFieldClass(ftSmallint), -70000, u"-70000"},
      {{u"C", dtExtString, 9}, DefaultFieldClass(ftWideString), u"\u00E4b", u"\u00E4b"},
      {{u"C", dtWideString, 9}, DefaultFieldClass(ftString), u"\u4F60x", u"\u4F60x"},
      {{u"C", dtBytes, 2}, DefaultFieldClass(ftVarBytes), Bytes{1, 255}, u"01FF"},
      {{u"C", dtVarBytes, 3}, DefaultFieldClass(ftBytes), Bytes{1}, u"01"},
      {{u"C", dtDateTime}, DefaultFieldClass(ftDate), Variant::Date(45000.25), u"2023-03-15"},
      {{u"C", dtDateTime}, DefaultFieldClass(ftTime), Variant::Date(45000.25), u"06:00:00"},
  };
  for (auto& c : cases) {
    Made<TTestDataSet> data(std::vector<Column>{c.Of}, Rows{{c.Stored}});
    data.Fields().Add(c.Class.Make())->SetFieldName(u"C");
    data.Open();
    EXPECT_EQ(ToUtf8(data.Text(u"C")), ToUtf8(c.Text));
    data.Append();
    data.FieldByName(u"C").SetAsString(c.Text);
    data.Post();
    EXPECT_EQ(ToUtf8(data.Text(u"C")), ToUtf8(c.Text));
  }
}

// PERSON (NAME, TAGS[2], HOME (CITY, ZIP)), AGE
class TObjectStore : public TTestStore {
 public:
  using TTestStore::TTestStore;

 protected:
  static Ref<TObjectType> MakeType(TDataTypeCode type, int size,
                                   std::vector<std::pair<const char16_t*, Ref<TObjectType>>> attributes) {
    Ref<TObjectType> made = NewShared<TObjectType>();
    made->DataType = type;
    made->Size = size;
    for (auto& [name, objectType] : attributes) {
      Own<TAttribute> attribute = New<TAttribute>();
      attribute->Name = name;
      attribute->DataType = objectType ? objectType->DataType : TDataTypeCode{dtString};
      attribute->Length = 9;
      attribute->SetObjectType(objectType.Get());
      made->AddAttribute(std::move(attribute));
    }
    return made;
  }
  void CreateFieldDescs() override {
    const auto home = MakeType(dtObject, 0, {{u"CITY", {}}, {u"ZIP", {}}});
    const auto tags = MakeType(dtArray, 2, {{u"ELEMENT", {}}});
    const auto person = MakeType(dtObject, 0, {{u"NAME", {}}, {u"TAGS", tags}, {u"HOME", home}});
    TFieldDesc* column = AddField({u"PERSON", dtObject});
    column->SetObjectType(person.Get());
    AddObjectFieldDescs(person.Get(), column);
    AddField({u"AGE", dtInt32});
  }
};

TEST(DataSet, AttributesOfObjectsAreFields) {
  for (bool objectView : {false, true}) {
    Made<TMemDataSet> data;
    data.SetData(New<TObjectStore>(std::vector<Column>{}));
    data.ObjectView = objectView;
    data.Open();
    EXPECT_EQ(data.Fields().Count(), objectView ? 2u : 6u);
    for (const char16_t* name : {u"PERSON.NAME", u"PERSON.HOME.CITY", u"PERSON.HOME.ZIP", u"PERSON.TAGS[0]",
                                 u"PERSON.TAGS[1]", u"AGE"}) {
      TField& field = data.FieldByName(name);
      EXPECT_EQ(ToUtf8(data.GetFieldDesc(field)->ActualName()), ToUtf8(name));
      EXPECT_TRUE(field.IsNull());
    }
    data.Close();
    data.SetSparseArrays(true);
    data.Open();
    EXPECT_EQ(data.Fields().FindField(u"PERSON.TAGS[1]"), nullptr);
    EXPECT_EQ(data.GetFieldDesc(data.FieldByName(u"PERSON.HOME.CITY"))->ActualName(), u"PERSON.HOME.CITY");
  }
}

// --- Cached updates

std::vector<String> Sent;
bool Batches = false;

class TRecordingUpdater : public TDataSetUpdater {
 public:
  using TDataSetUpdater::TDataSetUpdater;
  bool PerformAppend() override { return Send(u"+"); }
  bool PerformDelete() override { return Send(u"-"); }
  bool PerformUpdate() override { return Send(u"*"); }
  bool IsBatchUpdate() override { return Batches; }
  void FlushBatch() override {
    if (!Sent.empty() && Sent.back() != u"!") Sent.push_back(u"!");
  }

 private:
  bool Send(const char16_t* mark) {
    TField& name = FDataSet.FieldByName(u"NAME");
    const String old = name.OldValue().ToString(), text = name.NewValue().ToString();
    if (text == u"bad") throw EDatabaseError(u"refused");
    Sent.push_back(mark + (old.empty() || old == text ? text : old + u">" + text));
    return true;
  }
};

class TRecordingService : public TDataSetService {
 public:
  using TDataSetService::TDataSetService;
  void CreateDataSetUpdater() override { SetUpdater(New<TRecordingUpdater>(*this)); }
};

class TSendingDataSet : public TTestDataSet {
 public:
  using TTestDataSet::TTestDataSet;

 protected:
  TDataSetServiceClass GetDataSetServiceClass() const override {
    static constexpr ClassRecord<TDataSetService, TMemDataSet&> record = {
        "TRecordingService", nullptr, MakerOf<TRecordingService, TDataSetService, TMemDataSet&>};
    return &record;
  }
};

TEST(DataSetUpdates, GoOutAtOnceOrWhenApplied) {
  const Rows rows = {{1, u"a", Variant::Null()}, {2, u"b", Variant::Null()}, {3, u"c", Variant::Null()}};
  const auto change = [](TTestDataSet& data) {
    data.First();
    data.Edit();
    data.FieldByName(u"NAME").SetAsString(u"A");
    data.Post();
    data.Next();
    data.Delete();
    data.Append();
    data.FieldByName(u"NAME").SetAsString(u"d");
    data.Post();
  };
  const std::vector<String> all = {u"*a>A", u"-b", u"+d"};

  Sent.clear();
  Made<TSendingDataSet> direct(People, rows);
  direct.Open();
  change(direct);
  EXPECT_EQ(Sent, all);

  Sent.clear();
  Made<TSendingDataSet> data(People, rows);
  data.SetCachedUpdates(true);
  data.Open();
  change(data);
  EXPECT_TRUE(Sent.empty());
  EXPECT_TRUE(data.UpdatesPending());
  EXPECT_EQ(data.UpdateStatus(), usInserted);
  EXPECT_EQ(data.All(u"NAME"), u"A c d");
  data.ApplyUpdates();
  EXPECT_EQ(Sent, all);
  EXPECT_FALSE(data.UpdatesPending());
  data.CommitUpdates();
  EXPECT_EQ(data.All(u"NAME"), u"A c d");

  change(data);
  data.CancelUpdates();
  EXPECT_EQ(data.All(u"NAME"), u"A c d");
  data.First();
  data.Edit();
  data.FieldByName(u"NAME").SetAsString(u"x");
  data.Post();
  EXPECT_EQ(data.FieldByName(u"NAME").OldValue().ToString(), u"A");
  data.RevertRecord();
  EXPECT_EQ(data.Text(u"NAME"), u"A");

  // A refused record stays pending and is the one on which the dataset stands.
  data.Last();
  data.Edit();
  data.FieldByName(u"NAME").SetAsString(u"bad");
  data.Post();
  data.First();
  EXPECT_THROW(data.ApplyUpdates(), EDatabaseError);
  EXPECT_EQ(data.Text(u"NAME"), u"bad");
  EXPECT_TRUE(data.UpdatesPending());
  data.OnUpdateError = [](TMemDataSet&, const EDatabaseError&, TUpdateKind, TUpdateAction& action) {
    action = uaSkip;
  };
  data.ApplyUpdates();
  EXPECT_TRUE(data.UpdatesPending());
  data.OnUpdateRecord = [](TMemDataSet&, TUpdateKind, TUpdateAction& action) { action = uaApplied; };
  data.ApplyUpdates();
  EXPECT_FALSE(data.UpdatesPending());
  EXPECT_THROW(data.SetCachedUpdates(false), EDatabaseError);

  Sent.clear();
  Batches = true;
  Made<TSendingDataSet> batch(People, rows);
  batch.SetCachedUpdates(true);
  batch.Open();
  change(batch);
  batch.ApplyUpdates();
  EXPECT_EQ(Sent, (std::vector<String>{u"*a>A", u"-b", u"+d", u"!"}));
  EXPECT_FALSE(batch.UpdatesPending());
  Batches = false;

  Sent.clear();
  Made<TSendingDataSet> local(People, rows);
  local.SetLocalUpdate(true);
  local.Open();
  change(local);
  EXPECT_TRUE(Sent.empty());
  EXPECT_EQ(local.All(u"NAME"), u"A c d");
}

TEST(DataSet, AnEditThatFailsLeavesTheStoreItsValues) {
  class TUnreachable : public TFilledStore {
   public:
    using TFilledStore::TFilledStore;
    void EnsureRecordFetched(uint8_t*, const TFieldDesc*) override { throw EDatabaseError(u"Lost"); }
  };
  Made<TTestDataSet> data(People, PeopleRows);
  data.SetData(New<TUnreachable>(std::vector<Column>{{u"V", dtVariant}}, Rows{{5}}));
  data.Open();
  auto& store = static_cast<TUnreachable&>(*data.Data());
  const Ref value(store.GetFieldObject(store.Fields()[0], store.FirstItem()->Record())), other = value;
  EXPECT_THROW(data.Edit(), EDatabaseError);
  data.Close();
  EXPECT_EQ(value->RefCount(), 2);
}

}  // namespace
}  // namespace tervak
