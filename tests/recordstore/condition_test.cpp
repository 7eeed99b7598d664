#include "tervak/recordstore/condition.h"

#include <gtest/gtest.h>

#include "recordstore/test_store.h"

namespace tervak {
namespace {

class ConditionTest : public ::testing::Test {
 protected:
  ConditionTest()
      : FStore(std::vector<Column>{{u"Name", dtWideString, 20},
                                   {u"Age", dtInt32},
                                   {u"Order Date", dtDateTime},
                                   {u"Active", dtBoolean},
                                   {u"Rate", dtFloat}}) {
    FStore.Open();
    FStore.Add({u"John", 42, Variant::Date(EncodeDate(2021, 3, 4)), true, 1.5});
    FStore.Add({u"O'Brien", 17, Variant::Null(), false, -5.0});
    FStore.Add({u"A_B", Variant::Null(), Variant::Date(EncodeDate(2019, 1, 1)), true, 0.25});
    FStore.Add({u"AxB", 65, Variant::Null(), Variant::Null(), 1e6});
  }

  std::string Shown() {  // the first letters and lengths tell the records apart
    std::string result;
    FStore.FilterUpdated();
    FStore.SetToBegin();
    for (FStore.GetNextRecord(nullptr); !FStore.GetEOF(); FStore.GetNextRecord(nullptr))
      result += ToUtf8(FStore.Get(0).ToString()) + " ";
    return result;
  }

  Made<TTestStore> FStore;
};

TEST_F(ConditionTest, SelectsRecords) {
  const struct {
    const char16_t* Filter;
    const char* Shown;
  } cases[] = {
      {u"", "John O'Brien A_B AxB "},
      {u"Name = 'O''Brien'", "O'Brien "},
      {u"name in ('O''Brien', 'John')", "John O'Brien "},
      {u"Age NOT IN (17, +65)", "John A_B "},
      {u"Rate IN (-5, 1.5)", "John O'Brien "},
      {u"Age BETWEEN 18 AND 65", "John AxB "},
      {u"Age NOT BETWEEN 18 AND 64", "O'Brien AxB "},
      {u"Age < 18446744073709551615 AND Age > -18446744073709551615", "John O'Brien AxB "},
      {u"Age > NULL", ""},
      {u"Age IS NULL", "A_B "},
      {u"Age IS NOT NULL AND NOT Age >= 42", "O'Brien "},
      {u"Age = 42 OR Age = 17 AND Name = 'x'", "John "},
      {u"(Age = 42 OR Age = 17) AND Name = 'x'", ""},
      {u"Name = 'J*'", "John "},
      {u"Name = 'A_B'", "A_B AxB "},
      {u"Name LIKE 'A\\_B'", "A_B "},
      {u"Name NOT LIKE '%n'", "A_B AxB "},
      {u"[Order Date] > '2020-01-01'", "John "},
      {u"Active = TRUE", "John A_B "},
      {u"Active <> TRUE AND Active IS NOT NULL", "O'Brien "},
      {u"UPPER(Name) = 'JOHN' OR LOWER([Name]) = 'axb'", "John AxB "},
      {u"Rate = -5", "O'Brien "},
      {u"TRUE AND NOT FALSE", "John O'Brien A_B AxB "},
  };
  for (const auto& c : cases) {
    FStore.SetFilterText(c.Filter);
    EXPECT_EQ(Shown(), c.Shown) << ToUtf8(c.Filter);
  }
  FStore.FilterNoPartialCompare = true;
  FStore.SetFilterText(u"Name = 'J*' OR Name LIKE 'Joh*'");
  EXPECT_EQ(Shown(), "");
  FStore.FilterCaseInsensitive = true;
  FStore.SetFilterText(u"Name = 'JOHN' OR Name IN ('a_b')");
  EXPECT_EQ(Shown(), "John A_B ");
}

TEST_F(ConditionTest, ChainsAndListsMayBeLong) {
  String chain, list;
  for (int i = 1000; i < 201000; ++i) chain += u"Age = " + IntToStr(i) + u" OR ";
  for (int i = 0; i < 2000; ++i) list += u"'x" + IntToStr(i) + u"', ";
  FStore.SetFilterText(chain + u"Age = 17");
  EXPECT_EQ(Shown(), "O'Brien ");
  const String names = u"(" + list + u"'john', 'A?_')";
  FStore.SetFilterText(u"Name IN " + names);
  EXPECT_EQ(Shown(), "");
  FStore.FilterCaseInsensitive = true;  // holds for the constants that are there, too
  EXPECT_EQ(Shown(), "John ");
  FStore.SetFilterText(u"Name NOT IN (" + list + u"'a_b')");
  EXPECT_EQ(Shown(), "John O'Brien ");
}

TEST_F(ConditionTest, RefusesWhatIsNoExpression) {
  const String deep(100000, u'(');
  for (const String& text :
       {String(u"Name ="), String(u"Age 5"), String(u"Age IN ()"), String(u"Age IN (1"), String(u"(Age = 1"),
        String(u"Age = 1 Age"), String(u"Age IS 5"), String(u"Age = - Name"), String(u"= 5"),
        String(u"Age NOT 5"), String(u"LOWER(5) = 5"), String(u"Age BETWEEN 1"), deep}) {
    try {
      FStore.SetFilterText(text);
      ADD_FAILURE() << ToUtf8(text.substr(0, 50));
    } catch (const Exception& e) {
      EXPECT_EQ(e.Message(), u"Illegal filter expression") << ToUtf8(text.substr(0, 50));
    }
  }
  EXPECT_THROW(FStore.SetFilterText(u"Nobody = 1"), Exception);
}

TEST_F(ConditionTest, MatchesPatternsInLinearTime) {
  const String text(20000, u'a');
  String pattern;
  for (int i = 0; i < 200; ++i) pattern += u"%a";
  EXPECT_TRUE(FStore.MatchPattern(text, pattern));
  EXPECT_FALSE(FStore.MatchPattern(text, pattern + u"b"));
}

}  // namespace
}  // namespace tervak
