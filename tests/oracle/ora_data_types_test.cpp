#include "oracle/ora_data_types.h"

#include <gtest/gtest.h>

namespace tervak {
namespace {

TEST(OraDataTypes, ColumnsGetTheirDatabaseType) {
  RegisterOraDBTypes();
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
    EXPECT_EQ(TOraConverterManager::GetDBType(static_cast<uint16_t>(sqlType), objectType, national), code);
    const TDBTypeInfo* info = DBTypeInfos().FindTypeInfo(static_cast<uint16_t>(code));
    ASSERT_EQ(info != nullptr, name != nullptr) << code;
    if (name) {
      EXPECT_EQ(ToUtf8(info->TypeName), name);
    }
  }
}

}  // namespace
}  // namespace tervak
