#include "common/memory.h"
#include "oranet/direct_api.h"
#include "oranet/net_statement.h"
#include "runtime/text.h"

namespace tervak {

template <int32_t (TNetSession::*Operation)(TNetErrorHandle*)>
static int32_t OnSession(OCIHandle svcCtx, OCIHandle error) {
  return On<TNetSession>(svcCtx, [&](TNetSession& session) { return (session.*Operation)(ErrorOf(error)); });
}

static int32_t Prepare(OCIHandle stmt, OCIHandle error, const void* text, uint32_t length) {
  return On<TNetStatement>(stmt, [&](TNetStatement& statement) {
    return statement.Prepare(ErrorOf(error), TrimRight(NetTextToString(stmt->Utf16(), text, length)));
  });
}

static int32_t PrepareOn(OCIHandle svcCtx, OCIHandle stmt, OCIHandle error, const void* text,
                         uint32_t length) {
  return On<TNetSession, TNetStatement>(svcCtx, stmt, [&](TNetSession& session, TNetStatement& statement) {
    statement.SetSession(&session);
    return Prepare(stmt, error, text, length);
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
    return statement.BindByName(*bind, ErrorOf(error),
                                NetTextToString(stmt->Utf16(), name, static_cast<size_t>(nameLength)),
                                MakeBind(value, valueSize, type, indicators, lengths, maxElements, elements));
  });
}

static int32_t BindByPos(OCIHandle stmt, OCIHandle* bind, OCIHandle error, uint32_t position, void* value,
                         int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths, uint16_t*,
                         uint32_t maxElements, uint32_t* elements, uint32_t) {
  return On<TNetStatement>(stmt, [&](TNetStatement& statement) {
    return statement.BindByPos(*bind, ErrorOf(error), position,
                               MakeBind(value, valueSize, type, indicators, lengths, maxElements, elements));
  });
}

static int32_t DefineByPos(OCIHandle stmt, OCIHandle* define, OCIHandle error, uint32_t position, void* value,
                           int32_t valueSize, uint16_t type, void* indicators, uint16_t* lengths, uint16_t*,
                           uint32_t) {
  return On<TNetStatement>(stmt, [&](TNetStatement& statement) {
    return statement.DefineByPos(*define, ErrorOf(error), position,
                                 MakeBind(value, valueSize, type, indicators, lengths, 0, nullptr));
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
      object.Text = NetTextToString(server->Utf16(), text, static_cast<size_t>(length));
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
  api.OCIPasswordChange = [](OCIHandle svcCtx, OCIHandle error, const void* user, uint32_t userLength,
                             const void* oldPassword, uint32_t oldLength, const void* newPassword,
                             uint32_t newLength, uint32_t mode) -> int32_t {
    return On<TNetSession>(svcCtx, [&](TNetSession& session) {
      const bool utf16 = session.Utf16();
      return session.ChangePassword(ErrorOf(error), NetTextToString(utf16, user, userLength),
                                    NetTextToString(utf16, oldPassword, oldLength),
                                    NetTextToString(utf16, newPassword, newLength), mode);
    });
  };
  api.OCITransCommit = [](OCIHandle svcCtx, OCIHandle error, uint32_t) -> int32_t {
    return OnSession<&TNetSession::Commit>(svcCtx, error);
  };
  api.OCITransRollback = [](OCIHandle svcCtx, OCIHandle error, uint32_t) -> int32_t {
    return OnSession<&TNetSession::Rollback>(svcCtx, error);
  };

  api.OCIStmtPrepare = [](OCIHandle stmt, OCIHandle error, const void* text, uint32_t length, uint32_t,
                          uint32_t) -> int32_t { return Prepare(stmt, error, text, length); };
  api.OCIStmtPrepare2 = [](OCIHandle svcCtx, OCIHandle* stmt, OCIHandle error, const void* text,
                           uint32_t length, const void*, uint32_t, uint32_t,
                           uint32_t) -> int32_t { return PrepareOn(svcCtx, *stmt, error, text, length); };
  api.OCIStmtPrepare3 = [](OCIHandle svcCtx, OCIHandle stmt, OCIHandle error, const void* text,
                           uint32_t length, uint32_t,
                           uint32_t) -> int32_t { return PrepareOn(svcCtx, stmt, error, text, length); };
  api.OCIStmtExecute = Execute;
  api.OCIStmtFetch = [](OCIHandle stmt, OCIHandle error, uint32_t rows, uint16_t, uint32_t) -> int32_t {
    return On<TNetStatement>(stmt,
                             [&](TNetStatement& statement) { return statement.Fetch(ErrorOf(error), rows); });
  };
  api.OCIStmtGetNextResult = [](OCIHandle stmt, OCIHandle, OCIHandle* result, uint32_t* type,
                                uint32_t index) -> int32_t {
    return On<TNetStatement>(stmt, [&](TNetStatement& statement) -> int32_t {
      *result = statement.ImplicitResult(index);
      *type = OCI_RESULT_TYPE_SELECT;
      return OCI_SUCCESS;
    });
  };

  api.OCIBindByName = BindByName;
  api.OCIBindByPos = BindByPos;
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
