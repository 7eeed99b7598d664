#include "tervak/typemap/map_rules.h"

#include <gtest/gtest.h>

namespace tervak {
namespace {

constexpr uint16_t kNumber = 60001, kInteger = 60002;

struct TManager : TConverterManager {
  using TConverterManager::AddFetchConverter;
  using TConverterManager::AddOnDemandConverter;
  using TConverterManager::CloneOnDemandConverters;
  const TDBTypeInfo* FindDBType(uint16_t dbType) const override {
    static constexpr TDBTypeInfo types[] = {{kNumber, u"Decimals", true, true}, {kInteger, u"Whole numbers"}};
    for (const TDBTypeInfo& type : types)
      if (type.DBType == dbType) return &type;
    return nullptr;
  }
  String GetDateFormat() const override { return u"dd.mm.yyyy"; }
};

struct TRules : TCRMapRules {
  const TConverterManager& GetConverterManager() const override {
    static const TManager manager;
    return manager;
  }
};

TEST(ConverterManager, TheFirstFetchRuleThatFits) {
  TManager manager;
  manager.AddFetchConverter({105, -1, 14, -1, 4, dtBCD, dtBCD});
  manager.AddFetchConverter({105, -1, -1, -1, -1, dtBCD, dtFMTBCD});
  const std::tuple<int, int, TDataTypeCode> cases[] = {
      {10, 2, dtBCD}, {20, 2, dtFMTBCD}, {10, 5, dtFMTBCD}, {-1, -1, dtBCD}};
  for (const auto& [length, scale, fetchType] : cases)
    EXPECT_EQ(manager.FindFetchConverter(105, length, scale, dtBCD)->FetchType, fetchType) << length;
  EXPECT_EQ(manager.FindFetchConverter(105, 10, 2, dtInt8), nullptr);
  EXPECT_THROW(manager.AddFetchConverter({105, -1, 14, -1, 4, dtBCD, dtInt64}), EDataTypeMappingError);
}

TEST(ConverterManager, Clones) {
  TManager manager;
  manager.AddOnDemandConverter({200, dtBytes, nullptr, nullptr, TSizeConverters::HalfSize});
  manager.AddOnDemandConverter({200, dtString, nullptr, nullptr});
  manager.CloneOnDemandConverters(200, 103);
  EXPECT_EQ(manager.FindOnDemandConverter(103, dtBytes)->LengthConverter(7), 3);
  EXPECT_NE(manager.FindOnDemandConverter(103, dtString), nullptr);
  EXPECT_THROW(manager.CloneOnDemandConverters(200, 103), EDataTypeMappingError);
}

TEST(MapRules, InvalidRules) {
  const std::tuple<const char16_t*, uint16_t, int, int, const char*> cases[] = {
      {u"", 0, -1, -1, "Database type is not defined"},
      {u"A", 0, -1, -1, ""},
      {u"", 999, -1, -1, "Unsupported database type: 999"},
      {u"", kInteger, 1, -1, "Length can't be specified for the \"Whole numbers\" database type"},
      {u"", kInteger, -1, 0, "Scale can't be specified for the \"Whole numbers\" database type"},
      {u"", kNumber, 1, 0, ""},
  };
  for (const auto& [name, type, lengthMin, scaleMax, message] : cases) {
    Made<TRules> rules;
    std::string error;
    try {
      rules.AddRule(name, type, lengthMin, -1, -1, scaleMax, dtBoolean, -1, -1, false, {});
    } catch (const EInvalidDBTypeMapping& e) {
      error = ToUtf8(e.Message());
    }
    EXPECT_EQ(error, message);
    EXPECT_EQ(rules.Count(), error.empty() ? 1u : 0u);
    rules.IgnoreInvalidRules = true;
    EXPECT_EQ(rules.AddRule(name, type, lengthMin, -1, -1, scaleMax, dtBoolean, -1, -1, false, {}) == nullptr,
              !error.empty());
  }
}

TEST(MapRules, Search) {
  Made<TRules> rules;
  auto add = [&](const char16_t* name, uint16_t type, int min, int max) {
    return rules.AddRule(name, type, min, max, -1, -1, dtDate, -1, -1, false, {});
  };
  const TCRMapRule* small = add(u"", kNumber, 1, 4);
  const TCRMapRule* salaryNumber = add(u"SALARY", kNumber, 5, 9);
  const TCRMapRule* salary = add(u"salary", 0, -1, -1);
  EXPECT_EQ(small->Format, u"dd.mm.yyyy");
  EXPECT_EQ(rules.FindRuleByFieldName(u"Salary", kNumber, 9, 0), salaryNumber);
  EXPECT_EQ(rules.FindRuleByFieldName(u"Salary", kNumber, 10, 0), salary);
  EXPECT_EQ(rules.FindRuleByFieldName(u"Salary", kInteger, -1, -1), salary);
  EXPECT_EQ(rules.FindRuleByFieldName(u"Name", kNumber, 1, 0), nullptr);
  EXPECT_EQ(rules.FindRuleByDBType(kNumber, 4, 0), small);
  EXPECT_EQ(rules.FindRuleByDBType(kNumber, 5, 0), salaryNumber);
  EXPECT_EQ(rules.FindRuleByDBType(kNumber, 0, 0), nullptr);
  EXPECT_EQ(rules.FindRuleByDBType(kNumber, -1, -1), small);
}

}  // namespace
}  // namespace tervak
