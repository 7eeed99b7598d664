// What the library's calls share. A call of the network client is replaced or wrapped by the Install functions, one
// for each thing that the client lacks.
#pragma once

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

#include "tervak/oranet/direct_api.h"
#include "tervak/oranet/net_session.h"

namespace tervak {

const TOCI8API& ClientCalls();

void InstallTimes(TOCI8API& api);
void InstallSessions(TOCI8API& api);       // pools, proxies, failover
void InstallTransactions(TOCI8API& api);   // branches
void InstallStatements(TOCI8API& api);     // the cache, cursors that go back
void InstallNotifications(TOCI8API& api);  // after the statements, whose texts they read
void InstallDirectPath(TOCI8API& api);

// A handle that only has attributes.
struct TPlainHandle : TNetHandle {
  TPlainHandle(TNetHandle* parent, uint32_t type) : TNetHandle(parent), Type(type) {}
  int32_t AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle*) override {
    const auto* text = static_cast<const char*>(value);
    Values[attribute] = value;
    if (size)
      Texts[attribute].assign(text, size);
    else if (attribute != OCI_ATTR_SUBSCR_CALLBACK && attribute != OCI_ATTR_SUBSCR_CTX)
      std::memcpy(&Numbers[attribute], value, sizeof(uint16_t));
    return OCI_SUCCESS;
  }
  const uint32_t Type;
  std::map<uint32_t, const void*> Values;  // the pointer that was given
  std::map<uint32_t, uint32_t> Numbers;
  std::map<uint32_t, AnsiString> Texts;
};

// Facts about handles of the network client, until they are freed.
struct TSessionFacts {
  OCIHandle Server = nullptr, User = nullptr, Transaction = nullptr;
  uint32_t Mode = 0;
  bool CachesStatements = false, IsPrepared = false;
};
struct TStatementFacts {
  OCIHandle SvcCtx = nullptr, Subscription = nullptr;
  AnsiString Text;
  bool HasNoColumns = false;  // it is only prepared
  bool IsScrollable = false;
  uint32_t LastRow = 0;  // that was ever seen
};
struct TFacts {
  std::recursive_mutex Lock;
  std::map<OCIHandle, TSessionFacts> Sessions;
  std::map<OCIHandle, TStatementFacts> Statements;
};
TFacts& Facts();

}  // namespace tervak
