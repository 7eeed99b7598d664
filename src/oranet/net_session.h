#pragma once

#include <map>
#include <mutex>

#include "tervak/oranet/net_type.h"
#include "tervak/oranet/ttc_session.h"

namespace tervak {

// The service context: one connection to a server, opened by Logon and closed by Logoff or the destructor.
// Statements keep the connection they were executed on, so that they may end later than this object.
class TNetSession : public TNetHandle {
 public:
  using TNetHandle::TNetHandle;
  ~TNetSession() override;

  int32_t AttrGet(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
  int32_t AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

  void SetAuthInfo(TNetAuthInfo* info) { FAuthInfo = info; }  // both not owned; needed during Logon only
  void SetServer(TNetServer* server) { FServer = server; }

  // OCI_SUCCESS_WITH_INFO: the password is about to expire.
  int32_t Logon(TNetErrorHandle* error, uint32_t credentials, uint32_t mode);
  int32_t Logoff(TNetErrorHandle* error);
  int32_t Commit(TNetErrorHandle* error);
  int32_t Rollback(TNetErrorHandle* error);
  // From any thread. OCI_NO_DATA: no call runs, or it is broken already.
  int32_t Break(TNetErrorHandle* error);
  int32_t GetServerVersion(TNetErrorHandle* error, void* buffer, uint32_t size);

  std::shared_ptr<TTCSession> Connection() const;  // raises ORA-03114 when not logged on
  // Described once, until a statement changes types. Null when there is none. The last one described under a
  // name, and all before it, live as long as the session.
  std::shared_ptr<TNetTypeDescriptor> GetTypeDescriptor(const String& schema, const String& name);
  // The one that is known under its name, or else this one.
  std::shared_ptr<TNetTypeDescriptor> KeepType(std::shared_ptr<TNetTypeDescriptor> type);
  void TypesChanged() { FTypes.clear(); }
  uint16_t Charset() const { return FCharset; }  // of text whose bind or define names none

 private:
  int32_t Open(TNetErrorHandle* error, uint32_t credentials, uint32_t mode);

  TNetAuthInfo* FAuthInfo = nullptr;
  TNetServer* FServer = nullptr;
  TConnectSettings FSettings;
  uint16_t FCharset = csSession;
  std::map<std::pair<String, String>, std::shared_ptr<TNetTypeDescriptor>> FTypes;
  std::vector<std::shared_ptr<TNetTypeDescriptor>> FAllTypes;  // callers hold their handles
  mutable std::mutex FMutex;  // FConnection only: Break reads it from another thread
  std::shared_ptr<TTCSession> FConnection;
};

}  // namespace tervak
