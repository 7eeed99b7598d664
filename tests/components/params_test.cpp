#include "tervak/components/params.h"

#include <gtest/gtest.h>

#include "error_message.h"
#include "fake_provider/fake_provider.h"
#include "tervak/components/dataset.h"

namespace tervak {
namespace {

class ParamsTest : public testing::Test {
 protected:
  TDAParam& Add(TFieldType type = ftUnknown, const String& name = u"p") {
    return FParams.CreateParam(type, name, ptInput);
  }
  Made<TDAParams> FParams;
};

TEST_F(ParamsTest, ValuesGiveTypes) {
  const std::pair<Variant, TFieldType> cases[] = {{1, ftInteger},
                                                  {int64_t{1}, ftLargeint},
                                                  {1.5, ftFloat},
                                                  {u"x", ftWideString},
                                                  {AnsiString("x"), ftString},
                                                  {true, ftBoolean},
                                                  {Variant::Date(1.5), ftDateTime},
                                                  {Currency{5}, ftBCD},
                                                  {TBcd(), ftFMTBcd},
                                                  {TSQLTimeStamp(), ftTimeStamp},
                                                  {Bytes{1}, ftBytes},
                                                  {Variant::Null(), ftUnknown}};
  for (const auto& [value, type] : cases) {
    TDAParam& param = Add();
    EXPECT_TRUE(param.Bound && param.IsNull() && param.ArraySize() == 1);
    param.SetValue(value);
    EXPECT_EQ(param.DataType(), type);
    EXPECT_EQ(param.Value(), value);
  }

  TDAParam& date = Add(ftDate);
  date.SetValue(Variant::Date(EncodeDate(2020, 2, 29) + 0.5));
  EXPECT_EQ(date.AsString(), u"2020-02-29");
  TDAParam& text = Add(ftFixedChar);
  text.SetAsString(u"ä");
  EXPECT_EQ(text.DataType(), ftFixedChar);
  EXPECT_EQ(text.AsAnsiString(), "ä");
  text.SetAsInteger(7);
  EXPECT_EQ(text.DataType(), ftInteger);
  text.SetAsBytes({0x0A, 0xFF});
  EXPECT_EQ(text.AsString(), u"0AFF");
  text.Clear();
  EXPECT_EQ(text.AsInteger(), 0);
  EXPECT_EQ(text.AsString(), u"");
}

TEST_F(ParamsTest, NamesOfALongListMayChange) {
  for (int i = 0; i < 100; ++i) Add(ftInteger, u"p" + IntToStr(i));
  EXPECT_EQ(FParams.FindParam(u"P70"), &FParams[70]);
  FParams[70].Name = u"q";
  EXPECT_EQ(FParams.FindParam(u"p70"), nullptr);
  EXPECT_EQ(FParams.FindParam(u"Q"), &FParams[70]);
  FParams.Delete(0);
  EXPECT_EQ(FParams.FindParam(u"q"), &FParams[69]);
  EXPECT_EQ(FParams.FindParam(u"p99"), &FParams[98]);
}

TEST_F(ParamsTest, BlobsKeepTheirBytes) {
  const Bytes binary = {0, 0xFF, 0x80, 13, 10};
  TDAParam& param = Add();
  param.SetAsBlob(binary);
  EXPECT_EQ(param.DataType(), ftBlob);
  EXPECT_EQ(param.AsBytes(), binary);

  param.SetArraySize(2);  // and back
  EXPECT_EQ(param.Values(0).AsBytes(), binary);
  EXPECT_TRUE(param.Values(1).IsNull());
  param.SetArraySize(1);
  EXPECT_EQ(param.AsBytes(), binary);

  // A description from the server may refine the type after the value was set.
  param.SetDataType(ftGraphic);
  EXPECT_EQ(param.AsBytes(), binary);
  TDAParam& text = Add();
  text.SetAsString(u"Größe");
  text.SetDataType(ftWideMemo);
  EXPECT_FALSE(text.IsNull());
  EXPECT_EQ(text.AsBlobObject()->GetAsWideString(), u"Größe");
  EXPECT_TRUE(text.AsBlobObject()->IsUnicode());
  text.SetDataType(ftMemo);
  EXPECT_EQ(text.AsString(), u"Größe");

  const Ref<TBlob> blob = NewShared<TBlob>(true);
  param.SetAsMemoObject(blob.Get());
  EXPECT_EQ(param.DataType(), ftWideMemo);
  EXPECT_TRUE(param.IsNull());
  blob->SetAsWideString(u"x");
  EXPECT_EQ(param.Value(), Variant(u"x"));
  TMemoryStream stream(binary);
  stream.SetPosition(3);
  param.LoadFromStream(stream, ftBlob);
  EXPECT_EQ(param.AsBytes(), binary);
  EXPECT_THROW(param.LoadFromStream(stream, ftString), Exception);

  param.Assign(TStrings{u"a", u"b"});
  EXPECT_EQ(param.AsString(), u"a\r\nb\r\n");
  EXPECT_EQ(param.DataType(), ftMemo);
  blob->SetAsBytes(binary);
  param.Assign(*blob);
  EXPECT_EQ(param.AsBytes(), binary);
  EXPECT_EQ(param.DataType(), ftBlob);
}

TEST_F(ParamsTest, ArraysHaveOneType) {
  TDAParam& param = Add();
  param.SetAsInteger(7);
  param.SetArraySize(3);
  EXPECT_EQ(param.Values(0).AsInteger(), 7);
  EXPECT_TRUE(param.Values(2).IsNull());
  param.Values(2).SetAsSmallInt(9);
  EXPECT_EQ(MessageOf([&] { param.Values(1).SetAsString(u"x"); }), u"The parameter has different data type");
  EXPECT_EQ(MessageOf([&] { param.AsInteger(); }), u"Can not access a DML array as a single value");
  EXPECT_EQ(MessageOf([&] { param.Values(3); }), u"Array index out of range");

  // A copy has all elements: it carries the values over a change of the text.
  Made<TDAParams> copies;
  copies.Assign(FParams);
  EXPECT_EQ(copies[0].ArraySize(), 3);
  EXPECT_EQ(copies[0].Values(0).AsInteger(), 7);
  EXPECT_EQ(copies[0].Values(2).AsInteger(), 9);

  param.SetArraySize(1);
  EXPECT_EQ(param.AsInteger(), 7);
  param.SetValue(Variant::Array{Variant::Null(), 5, u"6"});
  EXPECT_EQ(param.DataType(), ftInteger);
  EXPECT_EQ(param.Values(2).Value(), Variant(6));
  param.SetAsString(u"x");
  EXPECT_EQ(param.ArraySize(), 1);

  TDAParam& large = Add(ftLargeint);
  large.SetArraySize(2);
  large.Values(0).SetAsInteger(1);
  EXPECT_EQ(large.DataType(), ftLargeint);

  // No digit is lost on the way to the provider.
  const std::pair<TFieldType, const char16_t*> numbers[] = {
      {ftFloat, u"12345678901234567890123456789012345678"}, {ftBCD, u"1.23456"}, {ftInteger, u"2.5"}};
  for (const auto& [type, digits] : numbers) {
    TDAParam& number = Add(type);
    number.SetArraySize(2);
    number.Values(0).SetValue(StrToBcd(digits));
    EXPECT_EQ(number.Values(0).AsString(), digits);
  }
}

TEST_F(ParamsTest, NamesThatOccurTwiceKeepTheirValues) {
  for (const auto& [name, value] : {std::pair(u"a", 1), {u"A", 2}, {u"b", 3}})
    Add(ftUnknown, name).SetAsInteger(value);
  Made<TDAParams> others;
  for (const auto* name : {u"a", u"a", u"c", u"B"}) others.CreateParam(ftUnknown, name, ptUnknown);
  others.AssignValues(FParams);
  EXPECT_EQ(others[0].AsInteger(), 1);
  EXPECT_EQ(others[1].AsInteger(), 2);
  EXPECT_TRUE(others[2].IsNull());
  EXPECT_EQ(others.ParamByName(u"b").AsInteger(), 3);
  EXPECT_THROW(others.ParamByName(u"x"), EDatabaseError);
}

// --- Between a statement and its command

class TTestConnection : public TCustomDAConnection {
 public:
  using TCustomDAConnection::TCustomDAConnection;
  TCRConnectionClass GetConnectionClass() const override { return fake::ConnectionClass(); }
};

class BindingTest : public testing::Test {
 protected:
  BindingTest() {
    FStatement.SetConnection(&FConnection);
    FConnection.LoginPrompt = false;
    FConnection.Connect();
  }
  TParamDesc& Desc(int index) { return FStatement.Command()->Params[index]; }

  fake::TServer FServer;
  Made<TTestConnection> FConnection;
  Made<TCustomDASQL> FStatement;
};

TEST_F(BindingTest, SendsValuesInTheirForm) {
  FStatement.SetSQL(u"INSERT INTO t VALUES (:text, :empty, :out, :day, :raw)");
  TDAParams& params = FStatement.Params();
  for (const int i : {0, 1, 3, 4}) params[i].ParamType = ptInput;
  params[0].SetAsString(u"Größe");
  params[1].SetAsString(u"");
  params[2].SetDataType(ftString);
  params[2].ParamType = ptOutput;
  params[3].SetDataType(ftDate);
  params[3].SetValue(u"2020-02-29 13:00:00");
  params[4].SetDataType(ftBytes);
  params[4].SetValue(u"ä");
  FStatement.WriteParams(true);
  Variant most;
  FConnection.InternalConnection()->GetProp(prMaxStringSize, most);
  EXPECT_EQ(Desc(0).GetSize(), 7);  // bytes
  EXPECT_EQ(Desc(1).GetSize(), 1);
  EXPECT_EQ(Desc(2).GetSize(), most.ToInt32());
  EXPECT_EQ(Desc(3).GetValue(), Variant::Date(EncodeDate(2020, 2, 29)));
  EXPECT_EQ(Desc(4).GetValue(), Variant(Bytes{0xC3, 0xA4}));
}

TEST_F(BindingTest, BindsByPositionOrName) {
  FStatement.SetSQL(u"UPDATE t SET a = :a, b = :b, c = :c");
  TDAParams& params = FStatement.Params();
  const auto order = [&](std::initializer_list<const char16_t*> names, TParamBinding binding) {
    params.Clear();
    int value = 0;
    for (const auto* name : names) params.CreateParam(ftUnknown, name, ptInput).SetAsInteger(++value);
    params.Binding = binding;
    FStatement.WriteParams(true);
    String bound;
    for (int i = 0; i < FStatement.Command()->Params.Count(); ++i)
      bound += Desc(i).GetName() + Desc(i).GetValue().ToString() + u" ";
    return bound;
  };
  EXPECT_EQ(order({u"C", u"a", u"b"}, pbByName), u"a2 b3 C1 ");
  EXPECT_EQ(order({u"x", u"a"}, pbByName), u"a2 b3 C1 x1 ");
  EXPECT_EQ(params.Binding, pbByPosition);
  EXPECT_EQ(order({u"x", u"a"}, pbByPosition), u"x1 a2 ");
  for (const TDAParamInfo& info : FStatement.Command()->ParamsInfo)  // none to a description that is gone
    EXPECT_TRUE(!info.ParamRef || info.ParamRef == &Desc(0) || info.ParamRef == &Desc(1));
}

TEST_F(BindingTest, ReadsFromWhereItWrote) {
  FStatement.SetSQL(u"UPDATE t SET a = 1 RETURNING a, b INTO :a, :b, :c");
  TDAParams& params = FStatement.Params();
  params.Clear();
  for (const auto* name : {u"b", u"b", u"a"}) params.CreateParam(ftInteger, name, ptOutput);
  params.CreateParam(ftInteger, u"c", ptInput).SetAsInteger(5);
  params.Binding = pbByName;
  FServer.OnExecute = [](TCRCommand&) {
    fake::TResult result;
    result.OutParams = {{u"a", 1}, {u"b", 2}, {u"c", 3}};
    return result;
  };
  FStatement.Execute();
  EXPECT_EQ(params[0].AsInteger(), 2);
  EXPECT_EQ(params[1].AsInteger(), 2);
  EXPECT_EQ(params[2].AsInteger(), 1);
  EXPECT_EQ(params[3].AsInteger(), 5);
}

TEST_F(BindingTest, ANewTextKeepsABatch) {
  FStatement.SetSQL(u"INSERT INTO t VALUES (:a, :b)");
  FStatement.ParamByName(u"a").SetValue(Variant::Array{1, 2, 3});
  FStatement.ParamByName(u"b").SetValue(Variant::Array{u"x", Variant::Null(), u"z"});
  FStatement.SetSQL(u"INSERT INTO u VALUES (:b, :a)");
  FStatement.ExecuteIters(2, 1);
  ASSERT_EQ(FServer.Executed.size(), 2u);
  EXPECT_EQ(FServer.Executed[0].Params, (fake::TRow{Variant(), 2}));
  EXPECT_EQ(FServer.Executed[1].Params, (fake::TRow{u"z", 3}));
}

}  // namespace
}  // namespace tervak
