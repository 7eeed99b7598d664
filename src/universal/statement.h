#pragma once

#include <map>

#include "tervak/components/sql_statement.h"
#include "tervak/universal/params.h"
#include "tervak/universal/specific_options.h"

namespace tervak {

// A statement without rows, on a universal connection. A name that stands several times in the text is one
// parameter.
class TUniSQL : public TCustomDASQL {
 public:
  explicit TUniSQL(TComponent* owner = nullptr);

  TSpecificOptionsList SpecificOptions;

  TUniConnection* UniConnection() const;  // the one in use; null when there is none
  TUniProvider& GetProvider() const;      // raises when there is none
  TDATransaction* GetTransaction() const override;
  String GetFinalSQL() override;
  void SetCommand(TCRCommand* command) override;
  void InternalCreateProcCall(const String& name, bool needDescribe, bool isQuery = false) override;
  TDAParam* FindResultParam() const override;
  void WriteParams(bool withValues) override;
  void ReadOutParams() override;
  const TFieldTypeMap& GetFieldTypeMap() const override;
  TSQLParserClass GetParserClass() const override;
  String DescribeParams(const String& text, TDAParams& params) override;
  void CheckMacrosVersion();  // sends the text again when the connection's macros changed
  void ResetParamMap() { FParamMap.clear(); }

 protected:
  void AfterConstruction() override;
  void AssignTo(TPersistent& target) const override;
  Own<TDAParams> CreateParamsObject() override { return New<TUniParams>(this); }
  void ConnectionBegun() override;
  void InternalPrepare() override;
  void InternalUnPrepare() override;
  void InternalExecute(int iters, int offset) override;
  void SQLChanged() override;
  void AssignParamValueToDesc(TParamDesc& desc, TDAParam& param) override;
  void AssignDescToParam(TDAParam& param, TParamDesc& desc) override;
  bool NeedRecreateProcCall() const override { return GetProvider().NeedRecreateProcCall(); }
  bool UnknownParamsAreOutput() const override { return GetProvider().NeedUnknownParamOutput(); }
  void CreateParamsFromDescs() override;

 private:
  void MapParams();

  // The parameter of each of the command's descriptions; empty: to be made anew.
  std::vector<TDAParam*> FParamMap;
  std::map<TParamDesc*, Variant::Array> FNativeArrays;  // objects of array parameters, while they are bound
  bool FMapped = false;                                 // the last WriteParams went by the map
  bool FKeepParams = false;                             // the text came without a look at its parameters
  int FSeenMacrosVersion = 0;                           // of the text that the command has
  bool FOptionsChanged = false;                         // since the command got them
};

}  // namespace tervak
