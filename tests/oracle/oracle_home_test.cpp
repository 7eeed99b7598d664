#include "tervak/oracle/oracle_home.h"

#include <gtest/gtest.h>

#include <cstring>

#include "tervak/oracle/ora_error.h"

namespace tervak {

namespace {

// A table whose handles are only counted.
struct TFake {
  static inline int Alive = 0;
  static inline uint32_t Mode = 0, Charset = 0;
  static inline int32_t ErrorResult = 0, Code = 0;
  static inline const char* ErrorText = "";

  TFake() {
    Api.OCIEnvNlsCreate = [](OCIHandle* env, uint32_t mode, void*, void*, void*, void*, size_t, void**,
                             uint16_t charset, uint16_t) -> int32_t {
      Mode = mode;
      Charset = charset;
      *env = reinterpret_cast<OCIHandle>(static_cast<uintptr_t>(++Alive));
      return OCI_SUCCESS;
    };
    Api.OCIHandleAlloc = [](OCIHandle, OCIHandle* handle, uint32_t, size_t, void**) -> int32_t {
      *handle = reinterpret_cast<OCIHandle>(static_cast<uintptr_t>(++Alive));
      return OCI_SUCCESS;
    };
    Api.OCIHandleFree = [](OCIHandle, uint32_t) -> int32_t {
      --Alive;
      return OCI_SUCCESS;
    };
    Api.OCIErrorGet = [](OCIHandle, uint32_t, void*, int32_t* code, void* buffer, uint32_t, uint32_t) {
      *code = Code;
      std::strcpy(static_cast<char*>(buffer), ErrorText);
      return ErrorResult;
    };
  }
  TOCI8API Api;
};

}  // namespace

TEST(OracleHome, SharesEnvironmentsOfAKind) {
  TFake fake;
  {
    TOracleHome home(u"Fake", fake.Api, u"19.3.0.0.0");
    auto ansi = home.AllocEnvironment(false);
    EXPECT_EQ(TFake::Mode, 7u);
    auto wide = home.AllocEnvironment(true);
    EXPECT_EQ(TFake::Mode, 7u | 0x400000);
    EXPECT_EQ(TFake::Charset, 1000u);
    EXPECT_EQ(home.AllocEnvironment(false).Get(), ansi.Get());
    EXPECT_NE(wide.Get(), ansi.Get());

    auto svcCtx = NewShared<TOCISvcCtx>(ansi, true);
    ansi = nullptr;
    svcCtx->AllocSvcCtxHandle();
    EXPECT_THROW(svcCtx->AllocSvcCtxHandle(), EAssertionFailed);
    EXPECT_NE(svcCtx->hOCIError(), svcCtx->Environment().hOCIError());
  }
  EXPECT_EQ(TFake::Alive, 0);
  EXPECT_THROW(OracleHomes().GetHome(u"XE"), Exception);
}

TEST(OraError, TellsCodeAndTextOfAStatus) {
  TFake fake;
  struct {
    int32_t Status, Result, Code;
    const char* Text;
    int ExpectedCode;
    const char16_t* ExpectedText;
  } const cases[] = {
      {-1, 0, 942, "ORA-00942: no table", 942, u"ORA-00942: no table"},
      {-1, 0, 942, "", 942, u"ORA-942"},
      {-1, -1, 0, "ORA-01017: denied", 1017, u"ORA-01017: denied"},
      {-1, 0, -1, "NET: host gone", 0, u"NET: host gone"},
      {100, 100, 0, "", 100, u"OCI_NO_DATA"},
      {99, 0, 5, "x", 99, u"OCI_NEED_DATA"},
      {-2, 0, 5, "x", 2, u"OCI_INVALID_HANDLE"},
      {-3, 0, 5, "x", 3, u"Unknown error: ORA--3"},
  };
  for (const auto& c : cases) {
    TFake::ErrorResult = c.Result, TFake::Code = c.Code, TFake::ErrorText = c.Text;
    String text;
    EXPECT_EQ(TOraError::GetOraError(c.Status, fake.Api, false, nullptr, text), c.ExpectedCode);
    EXPECT_EQ(text, c.ExpectedText);
  }
  TFake::ErrorResult = 0, TFake::Code = 3113, TFake::ErrorText = "ORA-03113: gone \n";
  TOraError::Check(OCI_SUCCESS_WITH_INFO, fake.Api, false, nullptr);
  try {
    TOraError::Check(OCI_ERROR, fake.Api, false, nullptr);
    ADD_FAILURE();
  } catch (const EOraError& e) {
    EXPECT_EQ(e.Message(), u"ORA-03113: gone");
    EXPECT_TRUE(e.IsFatalError());
    EXPECT_FALSE(e.IsKeyViolation());
  }
}

}  // namespace tervak
