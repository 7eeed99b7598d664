#include "tervak/oracle/ora_data_types.h"

#include <gtest/gtest.h>

namespace tervak {
namespace {

TEST(OraDataTypes, ColumnsGetTheirDatabaseType) {
  const std::tuple<int, TDataTypeCode, bool, int, const char*> cases[] = {
      {1, 0, false, 102, "Varchar2"},
      {97, 0, true, 104, "NVarchar2"},
      {96, 0, true, 103, "NChar"},
      {112, 0, true, 119, "NClob"},
      {2, 0, false, 105, "Number"},
      {7, 0, false, 153, "Decimal"},
      {116, 0, false, 127, "Cursor"},
      {108, dtXML, false, 130, "XML"},
      {108, dtAnyData, false, 131, "AnyData"},
      {108, dtObject, false, 128, "Object"},
      {232, 0, false, 114, "Time Stamp With Local Time Zone"},
      {5, 0, false, 0, nullptr},
  };
  for (const auto& [sqlType, objectType, national, code, name] : cases) {
    const TOraTypeInfo* const info = FindOraTypeByCode(static_cast<uint16_t>(sqlType), objectType, national);
    ASSERT_EQ(info != nullptr, name != nullptr) << sqlType;
    EXPECT_EQ(TOraConverterManager::Get().FindDBType(static_cast<uint16_t>(code)), info);
    if (name) {
      EXPECT_EQ(ToUtf8(info->TypeName), name);
    }
  }
}

}  // namespace
}  // namespace tervak
