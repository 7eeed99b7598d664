#include "tervak/universal/statement.h"

#include <algorithm>

#include "tervak/common/keyed_list.h"
#include "tervak/runtime/scoped_value.h"
#include "tervak/universal/connection.h"
#include "tervak/universal/dataset.h"

namespace tervak {

TUniSQL::TUniSQL(TComponent* owner)
    : TCustomDASQL(owner), SpecificOptions(okSQL, [this]() -> const TUniProvider& { return GetProvider(); }) {
  SpecificOptions.OnChange = [this] { FOptionsChanged = true; };
}

void TUniSQL::AfterConstruction() {
  TCustomDASQL::AfterConstruction();
  SetAutoCommit(true);
}

void TUniSQL::AssignTo(TPersistent& target) const {
  TCustomDASQL::AssignTo(target);
  if (auto* statement = dynamic_cast<TUniSQL*>(&target)) statement->SpecificOptions.Assign(SpecificOptions);
}

TUniConnection* TUniSQL::UniConnection() const { return dynamic_cast<TUniConnection*>(UsedConnection()); }

TUniProvider& TUniSQL::GetProvider() const {
  const TUniConnection* connection = UniConnection();
  if (!connection) throw EDatabaseError(u"Connection is not defined");
  return connection->GetProvider();
}

TDATransaction* TUniSQL::GetTransaction() const {
  if (AssignedTransaction()) return AssignedTransaction();
  if (DataSet()) return DataSet()->GetUsedTransaction();
  return UsedConnection() ? &UsedConnection()->DefaultTransaction() : nullptr;
}

const TFieldTypeMap& TUniSQL::GetFieldTypeMap() const {
  TCustomDAConnection* connection = UsedConnection();
  return connection ? connection->GetFieldTypeMap() : TCustomDASQL::GetFieldTypeMap();
}

// --- The text

String TUniSQL::GetFinalSQL() {
  String sql = TCustomDASQL::GetFinalSQL();
  // The call of a procedure is the provider's own text.
  if (TUniConnection* connection = UniConnection(); connection && StoredProcName().empty())
    connection->ExpandMacros(sql);
  return sql;
}

void TUniSQL::CheckMacrosVersion() {
  const TUniConnection* connection = UniConnection();
  if (Command() && connection && connection->MacrosVersion() != FSeenMacrosVersion) ResetSQL();
}

void TUniSQL::SQLChanged() {
  FKeepParams = NoParamScan();
  const TUniConnection* connection = UniConnection();
  if (connection && connection->InternalConnection()) {
    TCustomDASQL::SQLChanged();
  } else if (ParamCheck() && !FKeepParams) {
    const Own<TDAParams> found = CreateParamsObject();
    DescribeParams(DataSet() ? DataSet()->GetFinalSQL() : GetFinalSQL(), *found);
    found->AssignValues(Params());
    Params().Assign(*found);
  }
  if (connection) FSeenMacrosVersion = connection->MacrosVersion();
}

TSQLParserClass TUniSQL::GetParserClass() const {
  const TUniConnection* connection = UniConnection();
  const TUniProvider* provider = connection ? connection->FindProvider() : nullptr;
  return provider ? provider->GetParserClass() : &TSQLParser::Class;
}

String TUniSQL::DescribeParams(const String& text, TDAParams& params) {
  params.Clear();
  const TUniConnection* connection = UniConnection();
  const TUniProvider* provider = connection ? connection->FindProvider() : nullptr;
  if (provider && !provider->NeedParamParsing()) return text;

  const Own<TSQLParser> parser = GetParserClass().Make(text);
  parser->OmitBlank = false;  // ": x" is no parameter
  parser->OmitComment = true;
  parser->Uppered = false;
  parser->QuotedString = true;
  TNameMap<bool> known;
  String name, sent;
  int64_t copied = 0;
  while (parser->ToLexem(lxColon) != lcEnd) {
    const int64_t colon = parser->CurrPos() - 1;
    int code = parser->GetNext(name);
    String prefix;
    if (code == lxAt) {
      prefix = std::move(name);
      code = parser->GetNext(name);
    }
    if (code != lcIdent && code != lcNumber && code < lxALL) continue;
    sent += parser->CopyText(copied, colon) + u'?';
    copied = parser->CurrPos();
    if (name.size() > 1 && name.front() == u'"' && name.back() == u'"')
      name = name.substr(1, name.size() - 2);
    name = prefix + name;
    if (!known.contains(name)) known.emplace(params.CreateParam(ftUnknown, name, ptUnknown).Name, true);
  }
  return sent.append(text, static_cast<size_t>(copied));
}

// --- The provider's command

void TUniSQL::SetCommand(TCRCommand* command) {
  TCustomDASQL::SetCommand(command);
  if (!command) return;
  GetProvider().SetObjectProps(*command, SpecificOptions);
  FOptionsChanged = false;
  FSeenMacrosVersion = UniConnection()->MacrosVersion();
}

void TUniSQL::ConnectionBegun() {
  CheckMacrosVersion();
  if (!FOptionsChanged || !Command()) return;
  if (!DataSet()) PushSettings();  // a line that is gone may have hidden one
  GetProvider().SetObjectProps(*Command(), SpecificOptions);
  FOptionsChanged = false;
}

void TUniSQL::InternalPrepare() {
  WrapErrors([&] { TCustomDASQL::InternalPrepare(); });
}

void TUniSQL::InternalUnPrepare() {
  WrapErrors([&] { TCustomDASQL::InternalUnPrepare(); });
}

void TUniSQL::InternalExecute(int iters, int offset) {
  WrapErrors([&] { TCustomDASQL::InternalExecute(iters, offset); });
}

void TUniSQL::InternalCreateProcCall(const String& name, bool needDescribe, bool isQuery) {
  FKeepParams = !needDescribe;
  const Finally done([this] { FKeepParams = false; });
  WrapErrors([&] { TCustomDASQL::InternalCreateProcCall(name, needDescribe, isQuery); });
}

// --- Parameters

void TUniSQL::CreateParamsFromDescs() {
  Params().BeginUpdate();
  Params().Clear();
  FParamMap.clear();
  FNativeArrays.clear();
  MapParams();
  Params().EndUpdate();
}

// Finds the parameter of every description by its name, and makes those that are missing.
void TUniSQL::MapParams() {
  TParamDescs& descs = Command()->Params;
  if (FParamMap.size() == static_cast<size_t>(descs.Count())) return;
  TNameMap<TDAParam*> known;
  for (size_t i = 0; i < Params().Count(); ++i) {
    TDAParam& param = Params()[static_cast<int>(i)];
    known.emplace(param.Name, &param);
  }
  std::vector<TDAParam*> map;
  for (int i = 0; i < descs.Count(); ++i) {
    TDAParam*& param = known[descs[i].GetName()];
    if (!param) {
      param = &static_cast<TDAParam&>(*Params().Add());
      AssignDescToParam(*param, descs[i]);
    }
    map.push_back(param);
  }
  FParamMap = std::move(map);
}

void TUniSQL::WriteParams(bool withValues) {
  FMapped = ParamCheck() && !FKeepParams && Params().Binding != pbByName;
  if (!FMapped) return TCustomDASQL::WriteParams(withValues);
  Params().Binding = pbByPosition;
  MapParams();
  for (size_t i = 0; i < FParamMap.size(); ++i) {
    TParamDesc& desc = Command()->Params[static_cast<int>(i)];
    AssignParamToDesc(desc, *FParamMap[i]);
    if (withValues) AssignParamValueToDesc(desc, *FParamMap[i]);
  }
}

void TUniSQL::AssignParamValueToDesc(TParamDesc& desc, TDAParam& param) {
  if (param.ArraySize() <= 1 || !param.IsObject()) {
    if (param.ArraySize() <= 1) static_cast<TUniParam&>(param).ReleaseCursor();
    return TCustomDASQL::AssignParamValueToDesc(desc, param);
  }
  Variant::Array& objects = FNativeArrays[&desc];
  objects.clear();
  for (int i = 0; i < param.ArraySize(); ++i)
    objects.push_back(Ref(param.GetNativeParamObject(param.Values(i).GetOrCreateObject())));
  desc.SetObjectArr(&objects);
}

void TUniSQL::AssignDescToParam(TDAParam& param, TParamDesc& desc) {
  TCustomDASQL::AssignDescToParam(param, desc);
  auto& uniParam = static_cast<TUniParam&>(param);
  if (uniParam.IsProviderObject() && desc.GetObject()) param.SetParamObject(desc.GetObject());
  // Types of the database whose values are texts or variants here.
  const TDataTypeCode type = desc.GetDataType();
  const TFieldType shown = param.DataType() == ftUnknown ? ftWideString : param.DataType();
  const TFieldTypeMap& types = GetFieldTypeMap();
  if (type && types.GetDataType(shown) != type && types.GetDataType(shown, type) == type) {
    param.SetDataType(shown);
    param.SubDataType = type;
  }
}

void TUniSQL::ReadOutParams() {
  if (!FMapped) return TCustomDASQL::ReadOutParams();
  for (size_t i = 0; i < FParamMap.size(); ++i) {
    TParamDesc& desc = Command()->Params[static_cast<int>(i)];
    if (MayReturn(*FParamMap[i], desc)) AssignDescValueToParam(*FParamMap[i], desc);
  }
}

TDAParam* TUniSQL::FindResultParam() const {
  TDAParam* result = nullptr;
  for (size_t i = 0; i < Params().Count(); ++i)
    if (TDAParam& param = Params()[static_cast<int>(i)]; param.ParamType == ptResult) result = &param;
  if (!result) result = FindParam(u"Result");
  if (result && result->DataType() == ftUnknown) result->SetDataType(ftInteger);
  return result;
}

}  // namespace tervak
