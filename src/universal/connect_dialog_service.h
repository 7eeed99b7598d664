#pragma once

#include "tervak/oracle/ora_properties.h"
#include "tervak/runtime/object.h"

namespace tervak {

// What a login dialog asks a provider. Options reach it as properties.
class TConnectDialogService : public TObject {
 public:
  virtual bool SetProp(int propId, const Variant&) { UnknownProperty(propId); }
  virtual bool GetProp(int propId, Variant&) { UnknownProperty(propId); }
  virtual int GetConnectMode() const { return 1; }
};

class TOraConnectDialogService : public TConnectDialogService {
 public:
  bool SetProp(int propId, const Variant& value) override {
    if (propId != prDirect) return TConnectDialogService::SetProp(propId, value);
    FDirect = value.ToBoolean();
    return true;
  }
  int GetConnectMode() const override { return FDirect ? 2 : 1; }  // 2: a server is host, port and SID

 private:
  bool FDirect = false;
};

}  // namespace tervak
