#pragma once

#include "tervak/recordstore/data_types.h"
#include "tervak/runtime/types.h"

namespace tervak {

class TCustomDAConnection;

// Options of a connection. What the provider needs to know reaches it at once.
class TDAConnectionOptions {
 public:
  explicit TDAConnectionOptions(TCustomDAConnection& owner) : FOwner(owner) {}
  TDAConnectionOptions(const TDAConnectionOptions&) = delete;
  TDAConnectionOptions& operator=(const TDAConnectionOptions& other);  // the options, not the owner

  // The connection closes when nobody uses it outside a transaction, and opens again on demand.
  bool DisconnectedMode() const { return FDisconnectedMode; }
  void SetDisconnectedMode(bool value);                           // disconnects
  TSortType DefaultSortType() const { return FDefaultSortType; }  // of local sorting
  void SetDefaultSortType(TSortType value);
  bool EnableBCD() const { return FEnableBCD; }
  void SetEnableBCD(bool value);
  bool EnableFMTBCD() const { return FEnableFMTBCD; }
  void SetEnableFMTBCD(bool value);
  bool ConvertEOL() const { return FConvertEOL; }  // between CR LF here and LF on the server
  void SetConvertEOL(bool value);

  bool LocalFailover = false;        // interrupted operations are repeated after a reconnect
  bool AllowImplicitConnect = true;  // datasets and statements may connect

 private:
  TCustomDAConnection& FOwner;
  bool FDisconnectedMode = false, FEnableBCD = false, FEnableFMTBCD = false, FConvertEOL = false;
  TSortType FDefaultSortType = stCaseSensitive;
};

// Connections with equal settings would share a pool.
struct TPoolingOptions {
  int MaxPoolSize = 100;
  int MinPoolSize = 0;
  int ConnectionLifetime = 0;  // ms, 0 = no limit
  bool Validate = false;
};

}  // namespace tervak
