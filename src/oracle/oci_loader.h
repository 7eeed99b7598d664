#pragma once

#include "tervak/oracle/direct_path.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/session_zone.h"
#include "tervak/provider/loader.h"

namespace tervak {

// Loads rows with an INSERT that takes 200 of them at once; or past the SQL engine, with prDirectPath, which is on
// unless it is switched off and needs a client library.
class TOCILoader : public TCRLoader {
 public:
  static const TCRLoaderClass::Record Class;

  bool SetProp(int propId, const Variant& value) override;
  bool GetProp(int propId, Variant& value) override;
  void ChangeDataType(TCRLoaderColumn& column, TDataTypeCode type) const override;
  void DoLoad() override;
  void Finish() override;
  TDirectPathLoad::TErrorProc OnError;  // of rows that a direct-path load refuses

 protected:
  void AfterConstruction() override;
  bool CanLoad(const TCRFieldDesc& field) const override;
  void DoPrepare() override;
  void DoPutColumnData(int column, int row, const Variant& value) override;

 private:
  void PrepareInsert();
  int BatchRows() const;

  // Between Prepare and Finish there is one of them.
  Own<TOCICommand> FInsert;  // a parameter for each column
  std::unique_ptr<TDirectPathLoad> FDirectLoad;
  bool FDirectPath = true;
  TSessionZone FZone;  // for columns that take zones
};

}  // namespace tervak
