// Pools of Oracle connections.
#pragma once

#include "tervak/oracle/oci_connection.h"
#include "tervak/provider/connection_pool.h"

namespace tervak {

// The first is this library's own, the second an Oracle client library's, the third one of Windows.
enum TOraPoolingType : uint8_t { optLocal, optOCI, optMTS };

class TOraConnectionParameters : public TCRConnectionParameters {
 public:
  TOraPoolingType PoolingType = optLocal;
  bool Direct = false;
  String HomeName;
  // With either, the pooled session only opens one for this user, who needs no password when the database lets
  // the pool's user connect through. Not compared. Needs a client library.
  String ProxyUserName, ProxyPassword;

  bool SetProp(int propId, const Variant& value) override;
  bool Equals(const TCRConnectionParameters& other) const override;
  void ApplyTo(TCRConnection& connection) const override;

 protected:
  // The sessions of a client library's pool are of any user.
  bool SameLogin(const TCRConnectionParameters& other) const override {
    return PoolingType == optOCI || TCRConnectionParameters::SameLogin(other);
  }
  bool HasProp(int propId) const override;
  bool SameProp(int propId, const Variant& a, const Variant& b) const override;
};

class TOraConnectionPoolManager : public TCRConnectionPoolManager {
 public:
  using TCRConnectionPoolManager::TCRConnectionPoolManager;
  // Idle sessions outlive their users. A program that calls Clear() before it ends logs them off; otherwise the
  // server ends them when it finds their sockets closed.
  static TOraConnectionPoolManager& Get();

  Own<TCRConnection> GetConnection(TPoolKey parameters,
                                   const TCRConnection::TErrorProc& onError = {}) override;

 protected:
  std::shared_ptr<TCRConnectionPool> CreateConnectionPool(TPoolKey parameters) override;
};

// Options name the addresses and certificates of other channels; none of them says to use the channel. This
// switches on those that something is named for.
void UseNamedChannels(TOCIConnection& connection);

}  // namespace tervak
