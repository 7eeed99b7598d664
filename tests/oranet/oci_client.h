// A caller of the table, as short as tests want it. Failed calls throw the error's code and text.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <stdexcept>

#include "tervak/oranet/net_handle.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/runtime/text.h"

namespace tervak {

struct TOciError : std::runtime_error {
  TOciError(int code, const std::string& text) : runtime_error(text), Code(code) {}
  int Code;
};

class TOciClient {
 public:
  explicit TOciClient(bool utf16 = false) : FUtf16(utf16) {
    const uint16_t charset = utf16 ? csUtf16 : csUtf8;
    Api.OCIEnvNlsCreate(&Env, OCI_DEFAULT, nullptr, nullptr, nullptr, nullptr, 0, nullptr, charset, charset);
    Error = Alloc(OCI_HTYPE_ERROR);
    SvcCtx = Alloc(OCI_HTYPE_SVCCTX);
    Server = Alloc(OCI_HTYPE_SERVER);
    Session = Alloc(OCI_HTYPE_SESSION);
  }
  ~TOciClient() {
    for (OCIHandle handle : {Session, Server, SvcCtx, Error, Env}) Api.OCIHandleFree(handle, 0);
  }

  OCIHandle Alloc(uint32_t type) {
    OCIHandle handle = nullptr;
    (type < OCI_DTYPE_LOB ? Api.OCIHandleAlloc : Api.OCIDescriptorAlloc)(Env, &handle, type, 0, nullptr);
    return handle;
  }

  AnsiString Text(AnsiView utf8) const {
    if (!FUtf16) return AnsiString(utf8);
    const String wide = FromUtf8(utf8);
    return {reinterpret_cast<const char*>(wide.data()), wide.size() * 2};
  }

  // 0, 99 and 100 are results; everything else throws.
  int32_t Check(int32_t status) const {
    if (status == OCI_SUCCESS || status == OCI_NEED_DATA || status == OCI_NO_DATA) return status;
    int32_t code = 0;
    char16_t buffer[1024] = {};
    Api.OCIErrorGet(Error, 1, nullptr, &code, buffer, sizeof buffer, OCI_HTYPE_ERROR);
    const size_t size =
        FUtf16 ? std::u16string(buffer).size() * 2 : std::strlen(reinterpret_cast<char*>(buffer));
    throw TOciError(code, ToUtf8(OCITextToStringLen(buffer, size, FUtf16)));
  }

  void Set(OCIHandle handle, uint32_t attribute, AnsiView utf8) {
    const AnsiString text = Text(utf8);
    Check(Api.OCIAttrSet(handle, 0, text.data(), static_cast<uint32_t>(text.size()), attribute, Error));
  }
  void Set(OCIHandle handle, uint32_t attribute, uint32_t value) {
    Check(Api.OCIAttrSet(handle, 0, &value, 0, attribute, Error));
  }
  uint32_t Get(OCIHandle handle, uint32_t attribute) {
    uint32_t value = 0;
    Check(Api.OCIAttrGet(handle, 0, &value, nullptr, attribute, Error));
    return value;
  }
  AnsiString GetText(OCIHandle handle, uint32_t attribute) {
    const char* text = nullptr;
    uint32_t size = 0;
    Check(Api.OCIAttrGet(handle, 0, &text, &size, attribute, Error));
    return ToUtf8(OCITextToStringLen(text, size, FUtf16));
  }

  void Logon(AnsiView address, AnsiView user = "scott", AnsiView password = "tiger", uint32_t mode = 0) {
    const AnsiString text = Text(address);
    Check(Api.OCIServerAttach(Server, Error, text.data(), static_cast<int32_t>(text.size()), 0));
    Api.OCIAttrSet(SvcCtx, 0, Server, 0, OCI_ATTR_SERVER, Error);
    Set(SvcCtx, OCI_ATTR_CONNECT_TIMEOUT, 10);
    Set(Session, OCI_ATTR_USERNAME, user);
    Set(Session, OCI_ATTR_PASSWORD, password);
    Check(Api.OCISessionBegin(SvcCtx, Error, Session, OCI_CRED_RDBMS, mode));
  }
  void Logoff() { Check(Api.OCISessionEnd(SvcCtx, Error, Session, 0)); }
  void Commit() { Check(Api.OCITransCommit(SvcCtx, Error, 0)); }
  void Rollback() { Check(Api.OCITransRollback(SvcCtx, Error, 0)); }

  const TOCI8API& Api = DirectAPI();
  OCIHandle Env = nullptr, Error = nullptr, SvcCtx = nullptr, Server = nullptr, Session = nullptr;

 private:
  bool FUtf16;
};

// Room for the rows of one define or the elements of one bind.
template <class T>
struct TCells {
  explicit TCells(uint32_t rows = 1, uint32_t bytes = sizeof(T)) : Size(bytes), Data(size_t{rows} * bytes) {}
  TCells(std::initializer_list<T> values) : TCells(static_cast<uint32_t>(values.size())) {
    std::memcpy(Data.data(), values.begin(), Data.size());
  }
  T At(uint32_t row) const {
    T value;
    std::memcpy(&value, Data.data() + size_t{row} * Size, sizeof value);
    return value;
  }
  uint32_t Size;
  Bytes Data;
};

// Texts (UTF-8), or raw bytes, with their lengths.
struct TTexts {
  explicit TTexts(uint32_t rows, uint32_t size) : Size(size), Data(size_t{rows} * size), Lengths(rows) {}
  TTexts(std::initializer_list<AnsiView> values) : TTexts(static_cast<uint32_t>(values.size()), 64) {
    uint32_t row = 0;
    for (AnsiView value : values) {
      value.copy(reinterpret_cast<char*>(Data.data()) + size_t{row} * Size, Size);
      Lengths[row++] = static_cast<uint16_t>(value.size());
    }
  }
  AnsiString At(uint32_t row) const {
    return {reinterpret_cast<const char*>(Data.data()) + size_t{row} * Size, Lengths[row]};
  }
  uint32_t Size;
  Bytes Data;
  std::vector<uint16_t> Lengths;
};

class TOciStatement {
 public:
  explicit TOciStatement(TOciClient& client, AnsiView sql = {})
      : Client(client), Stmt(client.Alloc(OCI_HTYPE_STMT)) {
    if (!sql.empty()) Prepare(sql);
  }
  ~TOciStatement() { Client.Api.OCIHandleFree(Stmt, OCI_HTYPE_STMT); }

  void Prepare(AnsiView sql) {
    const AnsiString text = Client.Text(sql);
    Client.Api.OCIHandleFree(Stmt, OCI_HTYPE_STMT);
    Client.Check(Client.Api.OCIStmtPrepare2(Client.SvcCtx, &Stmt, Client.Error, text.data(),
                                            static_cast<uint32_t>(text.size()), nullptr, 0, OCI_NTV_SYNTAX,
                                            0));
  }

  OCIHandle Bind(AnsiView name, void* value, uint32_t size, uint16_t type, int16_t* indicators = nullptr,
                 uint16_t* lengths = nullptr, uint32_t maxElements = 0, uint32_t* elements = nullptr) {
    OCIHandle bind = nullptr;
    const AnsiString text = Client.Text(name);
    Client.Check(Client.Api.OCIBindByName(
        Stmt, &bind, Client.Error, text.data(), static_cast<int32_t>(text.size()), value,
        static_cast<int32_t>(size), type, indicators, lengths, nullptr, maxElements, elements, 0));
    return bind;
  }
  template <class T>
  OCIHandle Bind(AnsiView name, TCells<T>& cells, uint16_t type, int16_t* indicators = nullptr) {
    return Bind(name, cells.Data.data(), cells.Size, type, indicators);
  }
  OCIHandle Bind(AnsiView name, TTexts& texts, uint16_t type = otVarchar, int16_t* indicators = nullptr) {
    return Bind(name, texts.Data.data(), texts.Size, type, indicators, texts.Lengths.data());
  }

  OCIHandle Define(uint32_t position, void* value, uint32_t size, uint16_t type,
                   int16_t* indicators = nullptr, uint16_t* lengths = nullptr) {
    OCIHandle define = nullptr;
    Client.Check(Client.Api.OCIDefineByPos(Stmt, &define, Client.Error, position, value,
                                           static_cast<int32_t>(size), type, indicators, lengths, nullptr,
                                           0));
    return define;
  }
  template <class T>
  OCIHandle Define(uint32_t position, TCells<T>& cells, uint16_t type, int16_t* indicators = nullptr) {
    return Define(position, cells.Data.data(), cells.Size, type, indicators);
  }
  OCIHandle Define(uint32_t position, TTexts& texts, uint16_t type = otVarchar,
                   int16_t* indicators = nullptr) {
    return Define(position, texts.Data.data(), texts.Size, type, indicators, texts.Lengths.data());
  }

  int32_t Execute(uint32_t iterations = 1, uint32_t offset = 0, uint32_t mode = 0) {
    return Client.Check(Client.Api.OCIStmtExecute(Client.SvcCtx, Stmt, Client.Error, iterations, offset,
                                                  nullptr, nullptr, mode));
  }
  void Query() { Execute(0); }
  int32_t Fetch(uint32_t rows) {
    return Client.Check(Client.Api.OCIStmtFetch2(Stmt, Client.Error, rows, OCI_FETCH_NEXT, 0, 0));
  }
  uint32_t Get(uint32_t attribute) { return Client.Get(Stmt, attribute); }
  uint32_t Rows() { return Get(OCI_ATTR_ROW_COUNT); }
  OCIHandle Column(uint32_t position) {
    OCIHandle column = nullptr;
    Client.Check(Client.Api.OCIParamGet(Stmt, OCI_HTYPE_STMT, Client.Error, &column, position));
    return column;
  }

  // All rows of a query as text: columns joined by "|", rows by "\n".
  AnsiString All(AnsiView sql) {
    Prepare(sql);
    Query();
    const uint32_t columns = Get(OCI_ATTR_PARAM_COUNT);
    std::vector<TTexts> texts(columns, TTexts(1, 4000));
    std::vector<int16_t> nulls(columns);
    for (uint32_t i = 0; i < columns; ++i) Define(i + 1, texts[i], otVarchar, &nulls[i]);
    AnsiString result;
    for (uint32_t rows = 0;; rows = Rows()) {
      Fetch(1);
      if (Rows() == rows) return result;
      if (rows) result += '\n';
      for (uint32_t i = 0; i < columns; ++i)
        result += (i ? "|" : "") + (nulls[i] == -1 ? AnsiString("null") : texts[i].At(0));
    }
  }

  TOciClient& Client;
  OCIHandle Stmt;
};

}  // namespace tervak
