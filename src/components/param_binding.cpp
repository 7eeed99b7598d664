// TCustomDASQL: between the parameters and the provider's descriptions of them.
#include <cmath>

#include "tervak/components/dataset.h"
#include "tervak/runtime/format_settings.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

namespace {

bool IsMemo(TFieldType type) {
  return type == ftMemo || type == ftFmtMemo || type == ftOraClob || type == ftWideMemo;
}
bool IsLob(TFieldType type) {
  return IsMemo(type) || type == ftBlob || type == ftGraphic || type == ftOraBlob;
}
bool HasSize(TFieldType type) {
  return type == ftString || type == ftBytes || type == ftVarBytes || type == ftFixedChar ||
         type == ftWideString || type == ftFixedWideChar;
}
// Bytes that a value takes in a buffer for texts or bytes; 0 = null.
int SizeOfValue(const Variant& value) {
  if (value.IsClear()) return 0;
  const size_t size = value.Type() == varByteArray ? value.ByteArray().size() : value.AnsiSize();
  return std::max(static_cast<int>(size), 1);
}

bool IsInput(TParamType type) { return type == ptUnknown || type == ptInput || type == ptInputOutput; }

// The line ends of a value change on its way, which is no change by the application.
void ConvertLineEnds(TSharedObject* object, void (TBlob::*convert)()) {
  auto* blob = dynamic_cast<TBlob*>(object);
  if (!blob) return;
  const RollbackPause pause(*blob);
  (blob->*convert)();
}

}  // namespace

void TCustomDASQL::WriteParams(bool withValues) {
  ReadAddedLines();
  TParamDescs& descs = FCommand->Params;
  const bool byName = FParams->Binding == pbByName;
  const int count = static_cast<int>(FParams->Count());
  FBoundDescs.resize(static_cast<size_t>(count));
  for (int i = 0; i < count; ++i) {
    TDAParam& param = (*FParams)[i];
    int index = byName && !param.Name.empty() ? descs.IndexOf(param.Name, i) : i < descs.Count() ? i : -1;
    if (index < 0) {
      FCommand->AddParam();
      index = descs.Count() - 1;
    }
    FBoundDescs[static_cast<size_t>(i)] = index;
    AssignParamToDesc(descs[index], param);
    if (withValues) AssignParamValueToDesc(descs[index], param);
  }
  while (!byName && descs.Count() > count) {
    for (TDAParamInfo& info : FCommand->ParamsInfo)
      if (info.ParamRef == &descs[descs.Count() - 1]) info.ParamRef = nullptr;
    descs.Delete(descs.Count() - 1);
  }
  FParams->Binding = pbByPosition;
  for (TDAParamInfo& info : FCommand->ParamsInfo)
    if (!info.ParamRef && !info.ParamName.empty()) info.ParamRef = descs.FindParam(info.ParamName);
}

// A value that is to come back needs room. Text holds what a parameter without a type may get.
TFieldType TCustomDASQL::BoundType(const TParamDesc& desc, const TDAParam& param) const {
  if (param.DataType() != ftUnknown || param.ParamType == ptInput) return param.DataType();
  if (param.ParamType == ptUnknown) {
    if (FCommand->SQLType == stUndetected) FCommand->ParseSQLType();
    const uint8_t sqlType = FCommand->SQLType;
    const bool returns = sqlType != stSelect && sqlType != stSelectWithoutFrom;
    if (!returns || !MayReturn(param, desc)) return ftUnknown;
  }
  return ftString;
}

void TCustomDASQL::AssignParamToDesc(TParamDesc& desc, TDAParam& param) {
  if (desc.GetName() != param.Name) desc.SetName(param.Name);
  desc.SetDataType(GetFieldTypeMap().GetDataType(BoundType(desc, param), param.SubDataType));
  desc.SetSubDataType(param.SubDataType);
  desc.SetNational(param.National);
  if (param.Encryptor || desc.GetEncryptor()) desc.SetEncryptor(param.Encryptor);
  desc.TakesAnyNumber = param.IsWholeByValue();
  desc.SetParamType(param.ParamType);
  desc.SetIsBound(param.Bound);
  desc.SetArraySize(param.ArraySize());
  desc.SetPrecision(param.Precision);
  desc.SetScale(param.NumericScale);
  desc.SetSize(GetParamSize(desc, param));
}

int TCustomDASQL::GetParamSize(TParamDesc& desc, TDAParam& param) {
  if (param.Size != 0 || !HasSize(BoundType(desc, param))) return param.Size;
  int size = 0;
  const bool inputOnly =
      param.ParamType == ptInput || (param.ParamType == ptUnknown && !UnknownParamsAreOutput());
  if (inputOnly && param.ArraySize() <= 1) {
    size = std::max(SizeOfValue(param.ScalarValue()), desc.GetMinDefaultSize());
    // The storage of the last row serves again. A longer one would count as a LONG on the server.
    if (desc.GetSize() <= 4000) size = std::max(size, desc.GetSize());
  } else if (param.ArraySize() > 1 && !param.Encryptor && !MayReturn(param, desc)) {
    size = 1;
    for (const Variant& value : param.ValueArray()) size = std::max(size, SizeOfValue(value));
  }
  if (size == 0) size = desc.GetMaxStringSize(UsedConnection()->InternalConnection());
  return size;
}

void TCustomDASQL::AssignParamValueToDesc(TParamDesc& desc, TDAParam& param) {
  const bool convertEOL = UsedConnection()->Options.ConvertEOL();
  if (param.ArraySize() > 1) {
    if (param.IsObject())
      desc.SetObjectArr(&param.ValueArray());
    else
      desc.SetValueArr(&param.ValueArray());
    return;
  }
  if (param.IsObject()) {
    TSharedObject* const object = param.GetNativeParamObject(param.GetParamObject());
    if (auto* blob = dynamic_cast<TBlob*>(object);
        blob && IsLob(param.DataType()) && (param.ParamType == ptOutput || param.ParamType == ptResult)) {
      blob->FreeBlob();
      blob->Clear();
    }
    if (convertEOL && IsInput(param.ParamType) &&
        (IsMemo(param.DataType()) || (param.DataType() == ftBlob && ConvertBlobParamEOL())))
      ConvertLineEnds(object, &TBlob::RemoveCR);
    desc.SetObject(object);
    desc.SetNull(param.IsNull());
    return;
  }
  desc.SetConvertEOL(convertEOL);
  if (!IsInput(param.ParamType)) return;
  const Variant& value = param.ScalarValue();
  if (value.IsStr() && param.DataType() == ftDate)
    desc.SetValue(Variant::Date(std::trunc(StrToDateTime(value.ToString()))));
  else if (value.IsStr() && (desc.GetDataType() == dtBytes || desc.GetDataType() == dtVarBytes))
    desc.SetValue(value.ToBytes());
  else
    desc.SetValue(value);
}

bool TCustomDASQL::MayReturn(const TDAParam& param, const TParamDesc& desc) const {
  return param.ParamType == ptUnknown ? desc.CanBeOutput && UnknownParamsAreOutput()
                                      : param.ParamType != ptInput;
}

void TCustomDASQL::ReadOutParams() {
  Assert(FCommand != nullptr);
  for (int i = 0; i < static_cast<int>(FParams->Count()); ++i) {
    TDAParam& param = (*FParams)[i];
    const int index = static_cast<size_t>(i) < FBoundDescs.size() ? FBoundDescs[static_cast<size_t>(i)] : i;
    if (index < FCommand->Params.Count() && MayReturn(param, FCommand->Params[index]))
      AssignDescValueToParam(param, FCommand->Params[index]);
  }
}

void TCustomDASQL::AssignDescValueToParam(TDAParam& param, TParamDesc& desc) {
  const bool convertEOL = UsedConnection()->Options.ConvertEOL();
  if (const int size = desc.GetArraySize(); size > 1) {
    param.SetArraySize(size);
    if (param.IsObject()) {
      if (!desc.NeedAssignObjectValues()) return;
      for (int i = 0; i < size; ++i)
        if (TSharedObject* object = desc.GetItemObject(i); object && !param.Values(i).GetObject())
          param.Values(i).SetObject(object);
    } else if (desc.NeedAssignScalarValues()) {
      desc.SetConvertEOL(convertEOL);
      const bool all = FIters == 1 && FOffset == 0;
      const int end = all ? size : std::min(FOffset + FIters, size);
      for (int i = all ? 0 : FOffset; i < end; ++i) param.Values(i).SetValue(desc.GetItemValue(i));
    }
    return;
  }
  if (param.IsObject()) {
    if (!param.IsBlob())
      param.SetObjectNull(desc.GetNull());
    else if (convertEOL && IsMemo(param.DataType()))
      ConvertLineEnds(param.GetNativeParamObject(param.GetParamObject()), &TBlob::AddCR);
    return;
  }
  desc.SetConvertEOL(convertEOL);
  param.SetValue(desc.GetValue());
}

void TCustomDASQL::AssignDescToParam(TDAParam& param, TParamDesc& desc) {
  param.Name = desc.GetName();
  param.SetDataType(GetFieldTypeMap().GetFieldType(desc.GetDataType()));
  param.SubDataType = desc.GetSubDataType();
  param.National = desc.GetNational();
  param.ParamType = desc.GetParamType();
  param.Size = desc.GetSize();
}

String TCustomDASQL::DescribeParams(const String& text, TDAParams& params) {
  CheckCommand();
  if (!FCommand) DatabaseError(u"Connection is not defined");
  const Own<TCRCommand> command = UsedConnection()->CreateICommand();  // its own keeps its parameters
  command->SetConnection(FCommand->GetConnection());
  const String sent = command->ParseSQL(text, &command->Params);
  FillParamsFromDescs(params, command->Params);
  return sent;
}

void TCustomDASQL::FillParamsFromDescs(TDAParams& params, TParamDescs& descs) {
  params.BeginUpdate();
  const Finally endUpdate([&] { params.EndUpdate(); });
  params.Clear();
  for (int i = 0; i < descs.Count(); ++i) AssignDescToParam(static_cast<TDAParam&>(*params.Add()), descs[i]);
}

TDAParam* TCustomDASQL::FindResultParam() const {
  for (size_t i = FParams->Count(); i-- > 0;)
    if (TDAParam& param = FParams->GetItem(static_cast<int>(i)); param.ParamType == ptResult) return &param;
  return nullptr;
}

}  // namespace tervak
