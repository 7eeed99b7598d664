#pragma once

#include "tervak/provider/provider_types.h"
#include "tervak/runtime/strings.h"

namespace tervak {

// Lists the servers that a client may connect to. A provider that knows any overrides it.
class TCRServerEnumerator : public TObject {
 public:
  virtual bool SetProp(int propId, const Variant&) { UnknownProperty(propId); }
  virtual bool GetProp(int propId, Variant&) { UnknownProperty(propId); }
  virtual void GetServerList(TStrings& list) { list.Clear(); }
};

}  // namespace tervak
