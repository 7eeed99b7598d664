#include "tervak/components/connection_options.h"

#include "tervak/components/connection.h"

namespace tervak {

static void Push(TCustomDAConnection& owner, int propId, const Variant& value) {
  if (TCRConnection* connection = owner.InternalConnection()) connection->SetProp(propId, value);
}

TDAConnectionOptions& TDAConnectionOptions::operator=(const TDAConnectionOptions& other) {
  SetDisconnectedMode(other.FDisconnectedMode);
  SetDefaultSortType(other.FDefaultSortType);
  SetEnableBCD(other.FEnableBCD);
  SetEnableFMTBCD(other.FEnableFMTBCD);
  SetConvertEOL(other.FConvertEOL);
  LocalFailover = other.LocalFailover;
  AllowImplicitConnect = other.AllowImplicitConnect;
  return *this;
}

void TDAConnectionOptions::SetDisconnectedMode(bool value) {
  if (value == FDisconnectedMode) return;
  FOwner.Disconnect();
  FDisconnectedMode = value;
  Push(FOwner, prDisconnectedMode, value);
}

void TDAConnectionOptions::SetDefaultSortType(TSortType value) {
  FDefaultSortType = value;
  Push(FOwner, prDefaultSortType, int{value});
}

void TDAConnectionOptions::SetEnableBCD(bool value) {
  FEnableBCD = value;
  Push(FOwner, prEnableBCD, value);
}

void TDAConnectionOptions::SetEnableFMTBCD(bool value) {
  FEnableFMTBCD = value;
  Push(FOwner, prEnableFMTBCD, value);
}

void TDAConnectionOptions::SetConvertEOL(bool value) {
  FConvertEOL = value;
  Push(FOwner, prConvertEOL, value);
}

}  // namespace tervak
