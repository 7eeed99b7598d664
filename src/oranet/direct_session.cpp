#include "tervak/common/memory.h"
#include "tervak/oranet/direct_api.h"
#include "tervak/oranet/net_statement.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/runtime/text.h"

namespace tervak {

template <int32_t (TNetSession::*Operation)(TNetErrorHandle*)>
static int32_t OnSession(OCIHandle svcCtx, OCIHandle error) {
  return On<TNetSession>(svcCtx, [&](TNetSession& session) { return (session.*Operation)(ErrorOf(error)); });
}

static int32_t Prepare(OCIHandle svcCtx, OCIHandle* stmt, OCIHandle error, const void* text, uint32_t length,
                       const void*, uint32_t, uint32_t, uint32_t) {
  *stmt = nullptr;
  return On<TNetSession>(svcCtx, [&](TNetSession& session) {
    auto statement = std::make_unique<TNetStatement>(session.Environment());
    statement->SetSession(&session);
    const int32_t status =
        statement->Prepare(ErrorOf(error), TrimRight(OCITextToStringLen(text, length, session.Utf16())));
    if (status == OCI_SUCCESS) *stmt = HandleOf(statement.release());
    return status;
  });
}

static int32_t Execute(OCIHandle svcCtx, OCIHandle stmt, OCIHandle error, uint32_t iterations,
                       uint32_t rowOffset, const void*, void*, uint32_t mode) {
  return On<TNetSession, TNetStatement>(svcCtx, stmt, [&](TNetSession& session, TNetStatement& statement) {
    statement.SetSession(&session);
    if (mode & OCI_DESCRIBE_ONLY) return statement.Describe(ErrorOf(error));
    return statement.Execute(ErrorOf(error), iterations, rowOffset, mode);
  });
}

static TBind MakeBind(void* value, int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths,
                      uint32_t maxElements, uint32_t* elements) {
  TBind bind;
  bind.Type = type;
  bind.Value = value;
  bind.Size = static_cast<uint32_t>(valueSize);
  bind.Indicator = static_cast<int16_t*>(indicators);
  bind.Length = lengths;
  bind.MaxElements = maxElements;
  bind.Elements = elements;
  return bind;
}

static int32_t BindByName(OCIHandle stmt, OCIHandle* bind, OCIHandle error, const void* name,
                          int32_t nameLength, void* value, int32_t valueSize, uint16_t type, void* indicators,
                          uint16_t* lengths, uint16_t*, uint32_t maxElements, uint32_t* elements, uint32_t) {
  return On<TNetStatement>(stmt, [&](TNetStatement& statement) {
    TNetHandle* made = nullptr;
    const int32_t status = statement.BindByName(
        made, ErrorOf(error), OCITextToStringLen(name, static_cast<uint32_t>(nameLength), statement.Utf16()),
        MakeBind(value, valueSize, type, indicators, lengths, maxElements, elements));
    *bind = HandleOf(made);
    return status;
  });
}

static int32_t DefineByPos(OCIHandle stmt, OCIHandle* define, OCIHandle error, uint32_t position, void* value,
                           int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths, uint16_t*,
                           uint32_t) {
  return On<TNetStatement>(stmt, [&](TNetStatement& statement) {
    TNetHandle* made = nullptr;
    const int32_t status = statement.DefineByPos(
        made, ErrorOf(error), position, MakeBind(value, valueSize, type, indicators, lengths, 0, nullptr));
    *define = HandleOf(made);
    return status;
  });
}

static int32_t ArrayOfStruct(OCIHandle cells, OCIHandle, uint32_t valueSkip, uint32_t indicatorSkip,
                             uint32_t lengthSkip, uint32_t) {
  return On<TNetCells>(cells, [&](TNetCells& object) -> int32_t {
    object.SetArrayOfStruct(valueSkip, indicatorSkip, lengthSkip);
    return OCI_SUCCESS;
  });
}

void InstallSessionCalls(TOCI8API& api) {
  api.OCIServerAttach = [](OCIHandle server, OCIHandle, const void* text, int32_t length,
                           uint32_t) -> int32_t {
    return On<TNetServer>(server, [&](TNetServer& object) -> int32_t {
      object.Text = OCITextToStringLen(text, static_cast<uint32_t>(length), object.Utf16());
      return OCI_SUCCESS;
    });
  };
  api.OCIServerDetach = [](OCIHandle, OCIHandle, uint32_t) -> int32_t { return OCI_SUCCESS; };
  api.OCISessionBegin = [](OCIHandle svcCtx, OCIHandle error, OCIHandle session, uint32_t credentials,
                           uint32_t mode) -> int32_t {
    return On<TNetSession, TNetAuthInfo>(svcCtx, session, [&](TNetSession& object, TNetAuthInfo& info) {
      object.SetAuthInfo(&info);
      return object.Logon(ErrorOf(error), credentials, mode);
    });
  };
  api.OCISessionEnd = [](OCIHandle svcCtx, OCIHandle error, OCIHandle, uint32_t) -> int32_t {
    return OnSession<&TNetSession::Logoff>(svcCtx, error);
  };
  api.OCIServerVersion = [](OCIHandle handle, OCIHandle error, void* buffer, uint32_t size,
                            uint8_t type) -> int32_t {
    if (type != OCI_HTYPE_SVCCTX) return OCI_SUCCESS;
    return On<TNetSession>(
        handle, [&](TNetSession& session) { return session.GetServerVersion(ErrorOf(error), buffer, size); });
  };
  api.OCIBreak = OnSession<&TNetSession::Break>;
  api.OCITransCommit = [](OCIHandle svcCtx, OCIHandle error, uint32_t) -> int32_t {
    return OnSession<&TNetSession::Commit>(svcCtx, error);
  };
  api.OCITransRollback = [](OCIHandle svcCtx, OCIHandle error, uint32_t) -> int32_t {
    return OnSession<&TNetSession::Rollback>(svcCtx, error);
  };

  api.OCIStmtPrepare2 = Prepare;
  api.OCIStmtRelease = [](OCIHandle stmt, OCIHandle, const void*, uint32_t, uint32_t) -> int32_t {
    delete ObjectOf(stmt);
    return OCI_SUCCESS;
  };
  api.OCIStmtExecute = Execute;
  api.OCIStmtFetch2 = [](OCIHandle stmt, OCIHandle error, uint32_t rows, uint16_t orientation, int32_t,
                         uint32_t) -> int32_t {
    if (orientation != OCI_FETCH_NEXT) RaiseOCINotLinked();  // the server's cursor only goes forward
    return On<TNetStatement>(stmt,
                             [&](TNetStatement& statement) { return statement.Fetch(ErrorOf(error), rows); });
  };
  api.OCIStmtGetNextResult = [](OCIHandle stmt, OCIHandle, OCIHandle* result, uint32_t* type, uint32_t) {
    return On<TNetStatement>(stmt, [&](TNetStatement& statement) -> int32_t {
      TNetStatement* const next = statement.NextResult();
      *result = HandleOf(next);
      *type = OCI_RESULT_TYPE_SELECT;
      return next ? OCI_SUCCESS : OCI_NO_DATA;
    });
  };

  api.OCIBindByName = BindByName;
  api.OCIDefineByPos = DefineByPos;
  api.OCIBindArrayOfStruct = ArrayOfStruct;
  api.OCIDefineArrayOfStruct = ArrayOfStruct;
  api.OCIBindDynamic = [](OCIHandle bind, OCIHandle, void* inContext, TOCIInBindCallback in, void* outContext,
                          TOCIOutBindCallback out) -> int32_t {
    return On<TNetBind>(bind, [&](TNetBind& object) -> int32_t {
      object.SetDynamic(inContext, in, outContext, out);
      return OCI_SUCCESS;
    });
  };
  api.OCIDefineDynamic = [](OCIHandle define, OCIHandle, void* context,
                            TOCIDefineCallback callback) -> int32_t {
    return On<TNetDefine>(define, [&](TNetDefine& object) -> int32_t {
      object.SetDynamic(context, callback);
      return OCI_SUCCESS;
    });
  };
}

}  // namespace tervak
