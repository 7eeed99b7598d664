#pragma once

#include "tervak/components/server_enumerator.h"

namespace tervak {

// The net service names of the tnsnames.ora that the environment names: in TNS_ADMIN, or below ORACLE_HOME.
// There are no names in Direct mode, which does not read the file, and none for a home with a name of its
// own, as none can be installed.
class TOraServerEnumerator : public TCRServerEnumerator {
 public:
  bool SetProp(int propId, const Variant& value) override;
  bool GetProp(int propId, Variant& value) override;
  void GetServerList(TStrings& list) override;

 private:
  bool FDirect = false;
  String FHomeName;
};

}  // namespace tervak
