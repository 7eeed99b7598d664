// The calls of the table that need no server: handles, errors, numbers, times, intervals, strings.
#include <gtest/gtest.h>

#include <cstring>

#include "common/memory.h"
#include "oranet/net_handle.h"
#include "runtime/text.h"

namespace tervak {

class ValueCalls : public testing::TestWithParam<bool> {
 protected:
  ValueCalls() {
    Api.OCIEnvCreate(&Env, GetParam() ? OCI_UTF16 : OCI_DEFAULT, nullptr, nullptr, nullptr, nullptr, 0,
                     nullptr);
    Error = Handle(OCI_HTYPE_ERROR);
  }
  ~ValueCalls() override {
    for (auto it = FHandles.rbegin(); it != FHandles.rend(); ++it) Api.OCIHandleFree(*it, 0);
    Api.OCIHandleFree(Env, OCI_HTYPE_ENV);
  }
  OCIHandle Handle(uint32_t type) {
    OCIHandle handle = nullptr;
    const int32_t status = type < OCI_DTYPE_LOB ? Api.OCIHandleAlloc(Env, &handle, type, 0, nullptr)
                                                : Api.OCIDescriptorAlloc(Env, &handle, type, 0, nullptr);
    EXPECT_EQ(status, OCI_SUCCESS);
    FHandles.push_back(handle);
    return handle;
  }

  // Text as this environment takes it.
  AnsiString In(StringView text) const {
    if (!GetParam()) return ToUtf8(text);
    return {reinterpret_cast<const char*>(text.data()), text.size() * 2};
  }
  String Out(const void* text, size_t bytes) const { return NetTextToString(GetParam(), text, bytes); }

  const TOCI8API& Api = DirectAPI();
  OCIHandle Env = nullptr, Error = nullptr;

 private:
  std::vector<OCIHandle> FHandles;
};
INSTANTIATE_TEST_SUITE_P(Encodings, ValueCalls, testing::Bool(),
                         [](const auto& info) { return info.param ? "Utf16" : "Ansi"; });

TEST_P(ValueCalls, RefuseWhatTheClientDoesNotHave) {
  OCIHandle handle = Error;
  for (uint32_t type : {1u, 5u, 6u, 10u})
    EXPECT_EQ(Api.OCIHandleAlloc(Env, &handle, type, 0, nullptr), OCI_INVALID_HANDLE);
  EXPECT_EQ(handle, Error);
  EXPECT_EQ(Api.OCIStmtExecute(Env, Error, Error, 1, 0, nullptr, nullptr, 0), OCI_INVALID_HANDLE);
  EXPECT_EQ(Api.OCIDescriptorFree(Error, OCI_DTYPE_PARAM), OCI_SUCCESS);  // belongs to somebody else
  EXPECT_THROW(Api.OCIStmtFetch2(Env, Error, 1, 2, 0, 0), Exception);
  EXPECT_THROW(TOCI8API().OCIStmtFetch(Env, Error, 1, 2, 0), Exception);

  EXPECT_EQ(Api.OCIObjectPin2(Env, nullptr, Error, nullptr, nullptr, 3, 10, 1, &handle), OCI_ERROR);
  int32_t code = 0;
  char16_t text[100];
  EXPECT_EQ(Api.OCIErrorGet(Error, 1, nullptr, &code, text, sizeof text, OCI_HTYPE_ERROR), OCI_SUCCESS);
  EXPECT_EQ(code, -1);
}

TEST_P(ValueCalls, ErrorTextsAreCutToTheirBuffer) {
  int32_t code = 7;
  char buffer[10];
  std::memset(buffer, 'x', sizeof buffer);
  EXPECT_EQ(Api.OCIErrorGet(Error, 1, nullptr, &code, buffer, 8, OCI_HTYPE_ERROR), OCI_NO_DATA);
  EXPECT_EQ(code, 0);
  static_cast<TNetErrorHandle*>(Error)->Set(942, u"ORA-00942");
  EXPECT_EQ(Api.OCIErrorGet(Error, 5, nullptr, &code, buffer, 9, OCI_HTYPE_ERROR), OCI_SUCCESS);
  EXPECT_EQ(code, 942);
  EXPECT_EQ(Out(buffer, GetParam() ? 6 : 8), GetParam() ? u"ORA" : u"ORA-0094");
  EXPECT_EQ(buffer[GetParam() ? 6 : 8], 0);
  EXPECT_EQ(buffer[9], 'x');
  EXPECT_EQ(Api.OCIErrorGet(Error, 1, nullptr, &code, buffer, 9, OCI_HTYPE_ENV), OCI_INVALID_HANDLE);
}

TEST_P(ValueCalls, Numbers) {
  uint8_t number[22], other[22];
  const int32_t integer[2] = {-7, -1};
  Api.OCINumberFromInt(Error, integer, 4, OCI_NUMBER_SIGNED, number);
  int32_t back[2] = {0, 55};
  Api.OCINumberToInt(Error, number, 4, OCI_NUMBER_SIGNED, back);
  EXPECT_EQ(back[0], -7);
  EXPECT_EQ(back[1], 55);

  const AnsiString text = In(u"-1234567.5");
  Api.OCINumberFromText(Error, text.data(), static_cast<uint32_t>(text.size()), nullptr, 0, nullptr, 0,
                        other);
  int32_t order = 0;
  Api.OCINumberCmp(Error, number, other, &order);
  EXPECT_GT(order, 0);
  double real = 0;
  Api.OCINumberToReal(Error, other, 8, &real);
  EXPECT_EQ(real, -1234567.5);

  char buffer[32];
  uint32_t size = sizeof buffer;
  Api.OCINumberToText(Error, other, nullptr, 0, nullptr, 0, &size, buffer);
  EXPECT_EQ(Out(buffer, size), u"-1234567.5");
  size = 4;
  Api.OCINumberToText(Error, other, nullptr, 0, nullptr, 0, &size, buffer);
  EXPECT_EQ(size, GetParam() ? 2u : 3u);

  const AnsiString bad = In(u"12x");
  EXPECT_THROW(Api.OCINumberFromText(Error, bad.data(), static_cast<uint32_t>(bad.size()), nullptr, 0,
                                     nullptr, 0, other),
               Exception);
}

TEST_P(ValueCalls, TimesAndIntervals) {
  OCIHandle time = Handle(OCI_DTYPE_TIMESTAMP_TZ), copy = Handle(OCI_DTYPE_TIMESTAMP_TZ);
  const AnsiString zone = In(u"+05:30"), format = In(u"YYYY-MM-DD HH24:MI:SS.FF TZH:TZM");
  Api.OCIDateTimeConstruct(Env, Error, time, 2024, 2, 29, 1, 2, 3, 40'000'000, zone.data(), zone.size());
  Api.OCIDateTimeAssign(Env, Error, time, copy);
  char buffer[100];
  uint32_t size = sizeof buffer;
  ASSERT_EQ(Api.OCIDateTimeToText(Env, Error, copy, format.data(), static_cast<uint8_t>(format.size()), 3,
                                  nullptr, 0, &size, buffer),
            OCI_SUCCESS);
  EXPECT_EQ(Out(buffer, size), u"2024-02-29 01:02:03.040 +05:30");
  int8_t hour = 0, minute = 0;
  Api.OCIDateTimeGetTimeZoneOffset(Env, Error, copy, &hour, &minute);
  EXPECT_EQ(hour * 60 + minute, 330);
  EXPECT_THROW(Api.OCIDateTimeAssign(Env, Error, time, Handle(OCI_DTYPE_TIMESTAMP)), Exception);

  OCIHandle days = Handle(OCI_DTYPE_INTERVAL_DS), months = Handle(OCI_DTYPE_INTERVAL_YM);
  Api.OCIIntervalSetDaySecond(Env, Error, -1, -2, -3, -4, -500'000'000, days);
  size_t written = 0;
  Api.OCIIntervalToText(Env, Error, days, 2, 3, buffer, sizeof buffer, &written);
  EXPECT_EQ(Out(buffer, written), u"-01 02:03:04.500");
  int32_t year = 0, month = 0;
  EXPECT_THROW(Api.OCIIntervalGetYearMonth(Env, Error, &year, &month, days), EInvalidCast);
  EXPECT_THROW(Api.OCIIntervalAssign(Env, Error, days, months), Exception);
}

TEST_P(ValueCalls, StringsAndFileNames) {
  OCIHandle string = nullptr;
  const AnsiString text = In(u"Größe");
  Api.OCIStringAssignText(Env, Error, text.data(), static_cast<uint32_t>(text.size()), &string);
  ASSERT_NE(string, nullptr);
  EXPECT_EQ(Out(Api.OCIStringPtr(Env, string), Api.OCIStringSize(Env, string)), u"Größe");
  Api.OCIHandleFree(string, 0);

  OCIHandle file = Handle(OCI_DTYPE_FILE);
  int32_t init = 1;
  Api.OCILobLocatorIsInit(Env, Error, file, &init);
  EXPECT_EQ(init, 0);
  const AnsiString directory = In(u"MEDIA_DIR"), name = In(u"Größe.jpg");
  ASSERT_EQ(
      Api.OCILobFileSetName(Env, Error, &file, directory.data(), static_cast<uint16_t>(directory.size()),
                            name.data(), static_cast<uint16_t>(name.size())),
      OCI_SUCCESS);
  char buffer[100];
  uint16_t size = sizeof buffer;
  Api.OCILobFileGetName(Env, Error, file, buffer, &size, nullptr, nullptr);
  EXPECT_EQ(Out(buffer, size), u"MEDIA_DIR");
  size = sizeof buffer;
  Api.OCILobFileGetName(Env, Error, file, nullptr, nullptr, buffer, &size);
  EXPECT_EQ(Out(buffer, size), u"Größe.jpg");
}

}  // namespace tervak
