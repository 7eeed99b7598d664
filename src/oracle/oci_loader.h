#pragma once

#include "oracle/oci_command.h"
#include "provider/loader.h"

namespace tervak {

// Loads rows with an INSERT that takes 200 of them at once. prDirectPath is on unless it is switched off, and
// refused: direct-path loads need an Oracle client.
class TOCILoader : public TCRLoader {
 public:
  static const TCRLoaderClass::Record Class;

  bool SetProp(int propId, const Variant& value) override;
  bool GetProp(int propId, Variant& value) override;
  void DoLoad() override;
  void Finish() override;

 protected:
  void AfterConstruction() override;
  void DoPrepare() override;
  void DoPutColumnData(int column, int row, const Variant& value) override;

 private:
  Own<TOCICommand> FInsert;  // between Prepare and Finish; a parameter for each column
  bool FDirectPath = true;
};

}  // namespace tervak
