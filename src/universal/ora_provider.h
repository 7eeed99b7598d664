#pragma once

#include "tervak/universal/provider.h"

namespace tervak {

// What universal components ask of Oracle: its classes, its options, its ways with types and SQL.
class TOracleUniProvider : public TUniProvider {
 public:
  String GetProviderName() const override { return u"Oracle"; }
  TCRConnectionClass GetConnectionClass() const override;
  TCRConnectionPoolManager* GetConnectionPoolManager() const override;
  std::shared_ptr<TCRConnectionParameters> CreateConnectionParameters() const override;
  bool NeedFullFieldDefNames() const override { return true; }
  Own<TCRServerEnumerator> CreateServerEnumerator() const override;
  Own<TConnectDialogService> CreateConnectDialogService() const override {
    return New<TOraConnectDialogService>();
  }
  TConnectionStringBuilderClass GetConnectionStringClass() const override;
  TSQLParserClass GetParserClass() const override;
  TDataSetServiceClass GetDataSetServiceClass() const override;
  TDAScriptProcessorClass GetScriptProcessorClass() const override;
  const TFieldTypeMap& GetFieldTypeMap() const override;
  std::unique_ptr<TUniSqlFormatter> CreateSqlFormatter() const override;
  TFieldClass GetFieldClass(TFieldType type, TDataTypeCode dataType) const override;

  bool NeedRecreateProcCall() const override { return true; }
  Ref<TSharedObject> CreateParamObject(const TDAParam& param, bool isUnicode) const override;
  bool IsParamObject(const TDAParam& param, const TSharedObject& object) const override;
  bool NeedBlobUnicode(TDAParam& param) const override;
  void SetObjectProps(TObject& object, const TStrings& options) const override;

 protected:
  void CreateOptions(TOptionsKind kind, TOptionsList& options) override;
};

}  // namespace tervak
