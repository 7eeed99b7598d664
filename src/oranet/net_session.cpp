#include "tervak/oranet/net_session.h"

#include "tervak/common/memory.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/oci_text.h"
#include "tervak/transport/io_handler.h"

namespace tervak {

TNetSession::~TNetSession() {
  // Statements may still hold the connection; the server must not wait for them.
  Logoff(nullptr);
}

int32_t TNetSession::AttrGet(void* value, uint32_t*, uint32_t attribute, TNetErrorHandle*) {
  if (attribute != OCI_ATTR_CHARSET_ID) return OCI_INVALID_HANDLE;
  Marshal::Write<uint16_t>(value, 0, FCharset);
  return OCI_SUCCESS;
}

int32_t TNetSession::AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) {
  // Handles and option objects are passed themselves, not the address of a variable.
  auto handle = [&] { return static_cast<TNetHandle*>(const_cast<void*>(value)); };
  switch (attribute) {
    case OCI_ATTR_SERVER:
      FServer = dynamic_cast<TNetServer*>(handle());
      break;
    case OCI_ATTR_SESSION:
      FAuthInfo = dynamic_cast<TNetAuthInfo*>(handle());
      break;
    case OCI_ATTR_CHARSET_NAME:
      FCharset = CharsetIdByName(OCITextToStringLen(value, size, Utf16()));
      break;
    case OCI_ATTR_CHARSET_ID:
      FCharset = Marshal::Read<uint16_t>(value);
      break;
    case OCI_ATTR_CONNECT_TIMEOUT:
      FSettings.ConnectTimeout = Marshal::ReadInt32(value);
      break;
    case OCI_ATTR_ANSWER_TIMEOUT:
      return Guarded(error, [&] {
        Connection()->SetAnswerTimeout(Marshal::ReadInt32(value));
        return OCI_SUCCESS;
      });
    case OCI_ATTR_GIVEN_UP:
      return Guarded(error, [&] {
        Connection()->GiveUp();
        return OCI_SUCCESS;
      });
    case OCI_ATTR_IP_VERSION:
      FSettings.IPVersion = static_cast<TIPVersion>(Marshal::ReadInt32(value));
      break;
    case OCI_ATTR_IO_HANDLER:
      FSettings.IOHandler = static_cast<TCRIOHandler*>(const_cast<void*>(value));
      break;
    case OCI_ATTR_SSL_OPTIONS:
      FSettings.SSL.Assign(*static_cast<const TSSLOptions*>(value));
      break;
    case OCI_ATTR_HTTP_OPTIONS:
      FSettings.Http.Assign(*static_cast<const THttpOptions*>(value));
      break;
    case OCI_ATTR_PROXY_OPTIONS:
      FSettings.Proxy.Assign(*static_cast<const TProxyOptions*>(value));
      break;
    default:
      return OCI_INVALID_HANDLE;
  }
  return OCI_SUCCESS;
}

std::shared_ptr<TTCSession> TNetSession::Connection() const {
  std::lock_guard lock(FMutex);
  if (!FConnection) throw TNetError(3114, u"ORA-03114: not connected to ORACLE");
  return FConnection;
}

int32_t TNetSession::Open(TNetErrorHandle* error, uint32_t credentials, uint32_t mode) {
  if (credentials != OCI_CRED_RDBMS)
    throw TNetError(1017, u"ORA-01017: only logons with a user name and a password are available");
  if (!FAuthInfo) throw TNetError(1017, u"ORA-01017: invalid username/password; logon denied");
  Logoff(nullptr);

  FSettings.Server = FServer ? FServer->Text : String();
  auto connection = std::make_shared<TTCSession>();
  connection->Connect(FSettings);
  const auto warning = connection->Logon({.Username = FAuthInfo->Username,
                                          .Password = FAuthInfo->Password,
                                          .ClientIdentifier = FAuthInfo->ClientIdentifier,
                                          .Mode = mode});
  {
    std::lock_guard lock(FMutex);
    FConnection = std::move(connection);
  }
  if (!warning) return OCI_SUCCESS;
  if (error) error->Set(warning->Code(), warning->Message());
  return OCI_SUCCESS_WITH_INFO;
}

int32_t TNetSession::Logon(TNetErrorHandle* error, uint32_t credentials, uint32_t mode) {
  return Guarded(error, [&] { return Open(error, credentials, mode); });
}

int32_t TNetSession::Logoff(TNetErrorHandle*) {
  std::shared_ptr<TTCSession> connection;
  {
    std::lock_guard lock(FMutex);
    connection.swap(FConnection);
  }
  if (connection) connection->Logoff();
  TypesChanged();
  return OCI_SUCCESS;
}

int32_t TNetSession::Commit(TNetErrorHandle* error) {
  return Guarded(error, [&] {
    Connection()->Commit();
    return OCI_SUCCESS;
  });
}

int32_t TNetSession::Rollback(TNetErrorHandle* error) {
  return Guarded(error, [&] {
    Connection()->Rollback();
    return OCI_SUCCESS;
  });
}

int32_t TNetSession::Break(TNetErrorHandle* error) {
  return Guarded(error, [&] { return Connection()->Break() ? OCI_SUCCESS : OCI_NO_DATA; });
}

int32_t TNetSession::GetServerVersion(TNetErrorHandle* error, void* buffer, uint32_t size) {
  return Guarded(error, [&] {
    const auto connection = Connection();
    const bool old = connection->ServerVersion() < 0x08000100;
    NetStringToText(old ? StringView(u"Oracle7") : StringView(connection->ServerBanner()), buffer, size,
                    Utf16());
    return OCI_SUCCESS;
  });
}

std::shared_ptr<TNetTypeDescriptor> TNetSession::GetTypeDescriptor(const String& schema, const String& name) {
  const auto found = FTypes.find({schema, name});
  if (found != FTypes.end()) return found->second;
  auto type = LoadType(*this, schema, name);
  if (type) {
    FTypes[{schema, name}] = type;
    FAllTypes.push_back(type);
  }
  return type;
}

std::shared_ptr<TNetTypeDescriptor> TNetSession::KeepType(std::shared_ptr<TNetTypeDescriptor> type) {
  auto& known = FTypes[{type->Schema, type->Name}];
  if (!known) FAllTypes.push_back(known = std::move(type));
  return known;
}

}  // namespace tervak
