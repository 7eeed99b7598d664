#include "tervak/universal/ora_pool.h"

#include <algorithm>

#include "tervak/runtime/text.h"
#include "tervak/universal/oci_pool.h"
#include "tervak/universal/ora_options.h"

namespace tervak {

// --- Parameters

bool TOraConnectionParameters::HasProp(int propId) const {
  return std::ranges::any_of(OraOptions(okConnection), [&](const TOraOption& option) {
    return option.PropId == propId && option.Receivers & orPool;
  });
}

bool TOraConnectionParameters::SetProp(int propId, const Variant& value) {
  if (propId == prPoolingType) {
    PoolingType = static_cast<TOraPoolingType>(value.ToInt32());
    return true;
  }
  if (propId == prDirect) Direct = value.ToBoolean();
  if (propId == prHomeName) HomeName = value.ToString();
  return TCRConnectionParameters::SetProp(propId, value);
}

bool TOraConnectionParameters::SameProp(int propId, const Variant& a, const Variant& b) const {
  const bool ignoresCase = propId == prHomeName || propId == prCharset || propId == prSchema;
  return ignoresCase ? SameText(a.ToString(), b.ToString()) : TCRConnectionParameters::SameProp(propId, a, b);
}

bool TOraConnectionParameters::Equals(const TCRConnectionParameters& other) const {
  const auto* oracle = dynamic_cast<const TOraConnectionParameters*>(&other);
  return oracle && PoolingType == oracle->PoolingType && TCRConnectionParameters::Equals(other);
}

void TOraConnectionParameters::ApplyTo(TCRConnection& connection) const {
  TCRConnectionParameters::ApplyTo(connection);
  UseNamedChannels(static_cast<TOCIConnection&>(connection));
}

void UseNamedChannels(TOCIConnection& connection) {
  const auto isAnySet = [&](std::initializer_list<int> propIds) {
    return std::any_of(propIds.begin(), propIds.end(), [&](int propId) {
      Variant value;
      return connection.GetProp(propId, value) && !value.ToString().empty();
    });
  };
  connection.SetProp(prUseHttp, isAnySet({prHttpUrl}));
  connection.SetProp(prUseSSL, isAnySet({prSSLCA, prSSLCert, prSSLKey, prSSLCipher, prSSLServerCertDN}));
}

// --- The manager

TOraConnectionPoolManager& TOraConnectionPoolManager::Get() {
  static auto* manager = new Made<TOraConnectionPoolManager>(&TOCIConnection::Class);  // outlives everything
  return *manager;
}

Own<TCRConnection> TOraConnectionPoolManager::GetConnection(TPoolKey parameters,
                                                            const TCRConnection::TErrorProc& onError) {
  Own<TCRConnection> pooled = TCRConnectionPoolManager::GetConnection(parameters, onError);
  const auto& oracle = dynamic_cast<const TOraConnectionParameters&>(*parameters);
  if (oracle.ProxyUserName.empty() && oracle.ProxyPassword.empty()) return pooled;

  auto connection = New<TOCIConnection>();
  oracle.ApplyTo(*connection);
  connection->SetUsername(oracle.ProxyUserName);
  connection->SetPassword(oracle.ProxyPassword);
  connection->OnError = onError;
  connection->ProxyConnection = static_cast<TOCIConnection*>(pooled.get());
  connection->PoolPlace = pooled->PoolPlace;
  connection->Carrier = std::move(pooled);
  try {
    connection->Connect();
  } catch (...) {
    ReturnToPool(std::move(connection));
    throw;
  }
  return connection;
}

std::shared_ptr<TCRConnectionPool> TOraConnectionPoolManager::CreateConnectionPool(TPoolKey parameters) {
  const auto& oracle = dynamic_cast<const TOraConnectionParameters&>(*parameters);
  if (oracle.PoolingType == optLocal)
    return TCRConnectionPoolManager::CreateConnectionPool(std::move(parameters));
  if (oracle.Direct)
    throw Exception(oracle.PoolingType == optOCI ? u"OCI pooling is not supported in Direct mode"
                                                 : u"MTS pooling is not supported in Direct mode");
  if (oracle.PoolingType == optMTS) throw Exception(u"MTS pooling is only available on Windows");
  return New<TOraOCIConnectionPool>(*this, std::move(parameters));
}

}  // namespace tervak
