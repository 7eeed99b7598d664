#include "tervak/oranet/object_calls.h"

#include "tervak/oranet/net_statement.h"

namespace tervak {

TObjectBind::TObjectBind(TNetObject& object) : FHandle(HandleOf(&object)) {
  Type = otNamedObject;
  Value = &FHandle;
  Size = sizeof FHandle;
  Indicator = &object.Indicator;
}

void RunBlock(TNetSession& session, const String& block, std::initializer_list<const TBind*> binds) {
  TNetErrorHandle error(session.Environment());
  TNetStatement statement(session.Environment());
  statement.SetSession(&session);
  const auto check = [&](int32_t status) {
    if (status != OCI_SUCCESS) throw TNetError(error.Code(), error.Text());
  };
  check(statement.Prepare(&error, block));
  uint32_t position = 0;
  for (const TBind* bind : binds) {
    TNetHandle* handle = nullptr;
    check(statement.BindByPos(handle, &error, ++position, *bind));
  }
  check(statement.Execute(&error, 1, 0, OCI_DEFAULT));
}

static std::unique_ptr<TNetObject> MakeXml(TNetSession& session, const TBind& source) {
  const auto type = session.GetTypeDescriptor(u"SYS", u"XMLTYPE");
  if (!type) throw TNetError(4043, u"ORA-04043: object SYS.XMLTYPE does not exist");
  auto made = type->CreateInstance();
  const TObjectBind result(*made);
  RunBlock(session, u"begin :result := xmltype(:source); end;", {&result, &source});
  return made;
}

std::unique_ptr<TNetObject> MakeXml(TNetSession& session, StringView text) {
  TBind source;
  source.Type = otVarchar;
  source.Value = const_cast<char16_t*>(text.data());
  source.Size = static_cast<uint32_t>(text.size() * sizeof(char16_t));
  source.Charset = csUtf16;
  return MakeXml(session, source);
}

std::unique_ptr<TNetObject> MakeXml(TNetSession& session, TNetLobLocator& text) {
  OCIHandle handle = HandleOf(&text);
  TBind source;
  source.Type = otClob;
  source.Value = &handle;
  source.Size = sizeof handle;
  return MakeXml(session, source);
}

}  // namespace tervak
