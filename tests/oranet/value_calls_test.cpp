// The calls of the table that need no server: handles, errors, names of files.
#include <gtest/gtest.h>

#include <cstring>

#include "tervak/oranet/net_handle.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/runtime/text.h"

namespace tervak {

class ValueCalls : public testing::TestWithParam<bool> {
 protected:
  ValueCalls() {
    const uint16_t charset = GetParam() ? csUtf16 : csUtf8;
    Api.OCIEnvNlsCreate(&Env, OCI_DEFAULT, nullptr, nullptr, nullptr, nullptr, 0, nullptr, charset, charset);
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
  String Out(const void* text, size_t bytes) const { return OCITextToStringLen(text, bytes, GetParam()); }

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
  EXPECT_THROW(Api.OCIStmtFetch2(Env, Error, 1, 4, 0, 0), Exception);
  EXPECT_THROW(TOCI8API().OCIStmtFetch2(Env, Error, 1, 2, 0, 0), Exception);
}

TEST_P(ValueCalls, ErrorTextsAreCutToTheirBuffer) {
  int32_t code = 7;
  char buffer[10];
  std::memset(buffer, 'x', sizeof buffer);
  EXPECT_EQ(Api.OCIErrorGet(Error, 1, nullptr, &code, buffer, 8, OCI_HTYPE_ERROR), OCI_NO_DATA);
  EXPECT_EQ(code, 0);
  dynamic_cast<TNetErrorHandle&>(*ObjectOf(Error)).Set(942, u"ORA-00942");
  EXPECT_EQ(Api.OCIErrorGet(Error, 5, nullptr, &code, buffer, 9, OCI_HTYPE_ERROR), OCI_SUCCESS);
  EXPECT_EQ(code, 942);
  EXPECT_EQ(Out(buffer, GetParam() ? 6 : 8), GetParam() ? u"ORA" : u"ORA-0094");
  EXPECT_EQ(buffer[GetParam() ? 6 : 8], 0);
  EXPECT_EQ(buffer[9], 'x');
  EXPECT_EQ(Api.OCIErrorGet(Error, 1, nullptr, &code, buffer, 9, OCI_HTYPE_ENV), OCI_INVALID_HANDLE);
}

TEST_P(ValueCalls, FileNames) {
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
