// Rules of connections and datasets, from the columns that the provider has to the fields and back.
#include "components_fixture.h"

namespace tervak {
namespace {

constexpr uint16_t kNumber = fake::kNumberDBType;

class TypeMappingTest : public ComponentsTest {
 protected:
  TypeMappingTest() {
    FServer.Results[u"SELECT * FROM M"] = {
        {{u"ID", dtInt32, 9, 0, false, false, false, kNumber},
         {u"PRICE", dtFloat, 12, 2, false, false, false, kNumber},
         {u"DAY", dtDateTime},
         {u"NAME", dtString, 20},
         {u"FLAG", dtInt32, 1, 0, false, false, false, kNumber},
         {u"CODE", dtVarBytes, 16},
         {u"NOTE", dtMemo},
         {u"ANY", dtVariant}},
        {{7, 12.5, Variant::Date(45306.75), u"42", 1, Bytes(16, 0xAB), u"größer", 3}, {}}};
    FQuery.SetSQL(u"SELECT * FROM M");
    FQuery.SetLocalUpdate(true);
  }
  TField& Field(const String& name) { return FQuery.FieldByName(name); }
};

TEST_F(TypeMappingTest, FieldsHaveTheTypeOfTheirRule) {
  FConnection.DataTypeMap().AddDBTypeRule(kNumber, 1, 1, 0, 0, ftBoolean);
  FConnection.DataTypeMap().AddRule(u"ID", ftLargeint);
  auto& rules = FQuery.DataTypeMap();
  rules.AddRule(u"ID", ftString, 5);  // goes before the connection's
  rules.AddRule(u"PRICE", ftBCD, 10, 2);
  rules.AddRule(u"DAY", ftWideString, 10, -1, false, u"dd.mm.yyyy");
  rules.AddRule(u"NAME", ftInteger);
  rules.AddRule(u"CODE", ftGuid);
  rules.AddRule(u"NOTE", ftString, 6);
  rules.AddRule(u"ANY", ftFloat);
  FQuery.Open();
  const struct {
    const char16_t* Name;
    TFieldType Type;
    Variant Shown, Written, ShownThen;
  } cases[] = {
      {u"ID", ftString, u"7", u"12", u"12"},
      {u"PRICE", ftBCD, 12.5, 99.75, 99.75},
      {u"DAY", ftWideString, u"15.01.2024", u"29.02.2024", u"29.02.2024"},
      {u"NAME", ftInteger, 42, -5, -5},
      {u"FLAG", ftBoolean, true, false, false},
      {u"CODE", ftGuid, u"{ABABABAB-ABAB-ABAB-ABAB-ABABABABABAB}", u"{00112233-4455-6677-8899-AABBCCDDEEFF}",
       u"{00112233-4455-6677-8899-AABBCCDDEEFF}"},
      {u"NOTE", ftString, u"größer", u"süß", u"süß"},
      {u"ANY", ftFloat, 3.0, 4.5, 4.5},
  };
  FQuery.Edit();
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.Name));
    EXPECT_EQ(Field(c.Name).DataType(), c.Type);
    EXPECT_EQ(Field(c.Name).Value(), c.Shown);
    Field(c.Name).SetValue(c.Written);
    EXPECT_EQ(Field(c.Name).Value(), c.ShownThen);
  }
  FQuery.Post();
  FQuery.Next();
  for (const auto& c : cases) EXPECT_TRUE(Field(c.Name).IsNull()) << ToUtf8(c.Name);
  for (const auto& c : cases) EXPECT_TRUE(Field(c.Name).Value().IsNull()) << ToUtf8(c.Name);
}

TEST_F(TypeMappingTest, WhatDoesNotConvert) {
  FQuery.DataTypeMap().AddRule(u"NAME", ftInteger);
  FQuery.DataTypeMap().AddRule(u"PRICE", ftInteger);
  FQuery.Open();
  EXPECT_EQ(MessageOf([&] { Field(u"PRICE").AsInteger(); }),
            u"Field: PRICE\r\nFractional part was truncated: 12.5");
  FQuery.Close();
  FQuery.DataTypeMap().GetItem(1).IgnoreErrors = true;
  FQuery.Open();
  EXPECT_EQ(Field(u"PRICE").AsInteger(), 12);
  FQuery.Close();

  FQuery.DataTypeMap().AddRule(u"DAY", ftInteger);
  EXPECT_EQ(MessageOf([&] { FQuery.Open(); }),
            u"Unsupported data type mapping: \"Unknown(0)\" to \"Integer\"");
  FQuery.DataTypeMap().IgnoreInvalidRules = true;
  FQuery.Open();
  EXPECT_EQ(Field(u"DAY").DataType(), ftDateTime);
}

TEST_F(TypeMappingTest, AChangedRuleClosesTheDataset) {
  TDAMapRule& rule = FQuery.DataTypeMap().AddRule(u"NAME", ftInteger);
  Made<TDAMapRule> other(nullptr);
  other.FieldName = u"ID";
  other.FieldType = ftString;
  FQuery.Open();
  rule.Assign(other);
  EXPECT_FALSE(FQuery.Active());
}

}  // namespace
}  // namespace tervak
