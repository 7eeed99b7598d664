#include "tervak/provider/record_set.h"

#include <algorithm>

#include "tervak/common/memory.h"

namespace tervak {

Own<TFieldDesc> TCRRecordSetClass::CreateFieldDesc() const { return New<TCRFieldDesc>(*this); }

// --- Life

void TCRRecordSet::AfterConstruction() {
  TMemData::AfterConstruction();
  FCommand = CreateCommand();
  FMapRules = FCommand->CreateMapRules();
}

void TCRRecordSet::BeforeDestruction() noexcept {
  Quietly([&] { Close(); });
  Quietly([&] { FreeFetchBuffer(); });
  TMemData::BeforeDestruction();
}

void TCRRecordSet::FreedInUse() noexcept {
  static_cast<TRecordSetHooks&>(*this) = {};
  Quietly([&] { Close(); });
  Quietly([&] { SetConnection(nullptr); });
}

// --- Properties

bool* TCRRecordSet::FindOption(int propId) {
  switch (propId) {
    case prLongStrings:
      return &FLongStrings;
    case prFlatBuffers:
      return &FFlatBuffers;
    case prReadOnly:
      return &FReadOnly;
    case prExtendedFieldsInfo:
      return &FExtendedFieldsInfo;
    case prDefaultValues:
      return &FDefaultValues;
    case prFullRefresh:
      return &FFullRefresh;
    case prSetFieldsReadOnly:
      return &FSetFieldsReadOnly;
    case prInsertAllSetFields:
      return &FInsertAllSetFields;
  }
  return nullptr;
}

bool TCRRecordSet::SetProp(int propId, const Variant& value) {
  switch (propId) {
    case prUniDirectional:
      FUniDirectional = value.ToBoolean();
      if (FUniDirectional) FFetchAll = false;
      return true;
    case prFetchRows:
      if (const int rows = std::clamp(value.ToInt32(), 1, 65535); rows != FFetchRows) {
        FreeFetchBuffer();
        FFetchRows = rows;
      }
      return true;
    case prFetchAll:
      FFetchAll = value.ToBoolean() && !FUniDirectional;
      return true;
    case prIndexFieldNames:
      SetIndexFieldNames(value.ToString());
      return true;
    case prCompressBlobMode:
      return FCommand->SetProp(propId, value);
    case prFieldOrigins:
      FFieldOrigins = static_cast<TFieldOrigins>(value.ToInt32());
      return true;
    case prKeyFields:
      FKeyFields = value.ToString();
      FKeyFieldDescs.reset();
      return true;
    case prUpdatingTable:
      FUpdatingTable = value.ToString();
      ClearUpdatingTable();
      if (FActive) {
        FindUpdatingTable();
        DetectIdentityField();
      }
      return true;
    case prEncryptedFields:
      if (value.ToString() != FEncryptedFieldNames) NeedDescribe = true;
      FEncryptedFieldNames = value.ToString();
      FCommand->GetSQLInfo().NamesToList(FEncryptedFieldNames, FEncryptedFieldList, true);
      return true;
  }
  if (bool* const option = FindOption(propId)) {
    *option = value.ToBoolean();
    return true;
  }
  UnknownProperty(propId);
}

bool TCRRecordSet::GetProp(int propId, Variant& value) {
  switch (propId) {
    case prFetchAll:
      value = FFetchAll;
      return true;
    case prFieldOrigins:
      value = int{FFieldOrigins};
      return true;
    case prKeyFields:
      value = FKeyFields;
      return true;
  }
  if (const bool* const option = FindOption(propId)) {
    value = *option;
    return true;
  }
  UnknownProperty(propId);
}

void TCRRecordSet::SetTrimFixedChar(bool value) {
  TMemData::SetTrimFixedChar(value);
  FCommand->TrimFixedChar = value;
}

bool TCRRecordSet::NeedConvertEOL() {
  const TCRConnection* const connection = FCommand ? FCommand->GetConnection() : nullptr;
  return connection && connection->GetConvertEOL();
}

// --- Prepare, open, close

bool TCRRecordSet::IsSelectSQLType() const {
  return FCommand->CommandType != ctUnknown ? FCommand->CommandType == ctRows : FCommand->SQLType == stSelect;
}

void TCRRecordSet::Prepare() {
  if (FPrepared) return;
  const InUse use(*this);
  TMemData::Prepare();
  if (!IsSelectSQLType()) return;
  try {
    InitFields();
  } catch (...) {
    FPrepared = false;
    Quietly([&] { InternalUnPrepare(); });
    throw;
  }
}

void TCRRecordSet::Disconnect() {
  InternalUnPrepare();
  FPrepared = false;
}

void TCRRecordSet::ExecCommand(int iters, int offset) {
  FCommand->ExecuteRows(iters, offset);
  FFetchBreak = false;
}

void TCRRecordSet::InternalOpen(bool disableInitFields) {
  const InUse use(*this);
  FFetchBreak = FFetchFailed = false;
  FFetchedToEnd = false;
  TMemData::InternalOpen(disableInitFields);
  FEof = false;
  try {
    if (OnFetchKeys) {
      OpenPartially();
      return;
    }
    ExecFetch(disableInitFields);
  } catch (...) {
    Quietly([&] {
      if (!FPrepared) InternalUnPrepare();
      if (FCommand->GetCursorState() > csExecuting)
        FCommand->SetCursorState(FPrepared ? csPrepared : csInactive);
    });
    throw;
  }
}

void TCRRecordSet::ExecFetch(bool disableInitFields) {
  ExecCommand(FCommand->Params.Count() > 0 ? std::max(FCommand->Params[0].GetArraySize(), 1) : 1);
  if (!disableInitFields && (!FPrepared || NeedDescribeFields())) InitFields();
  try {
    if (FFetchAll)
      FetchAll();
    else
      Fetch();
  } catch (...) {
    if (OnAfterExecFetch) OnAfterExecFetch(false);
    throw;
  }
  if (OnAfterExecFetch) OnAfterExecFetch(true);
}

void TCRRecordSet::InternalClose() {
  FFetchedToEnd = false;
  FUpdatingTableInitialized = false;
  FreeFetchBuffer();
  TMemData::InternalClose();
}

void TCRRecordSet::Reopen() {
  if (FCommand->GetCursorState() > csPrepared) FCommand->SetCursorState(csPrepared);
  FreeData();
  if (OnBeforeReopen) OnBeforeReopen();
  InternalOpen(true);
  if (HasFilter()) FilterUpdated();
  if (HasSortColumns()) SortItems();
}

Own<TCRRecordSet> DescribeTable(TCRConnection& connection, const String& tableName,
                                TCRTransaction* transaction) {
  Own<TCRRecordSet> table = connection.GetRecordSetClass().Make();
  table->SetConnection(&connection);
  table->SetTransaction(transaction);
  table->SetProp(prFetchAll, true);
  table->SetCommandSQL(u"SELECT * FROM " + tableName + u" WHERE 1=0");
  table->Open();
  return table;
}

// --- Fields and the record's layout

void TCRRecordSet::ClearFields() {
  NeedDescribe = false;
  ClearUpdatingTable();
  FFirstKeyField = nullptr;
  FComplexFields.clear();
  FEncryptedFields.clear();
  TMemData::ClearFields();
  FTablesInfo.Clear();
}

void TCRRecordSet::InternalInitFields() {
  TMemData::InternalInitFields();
  FNamesNoTable = FTablesInfo.Count() == 0;
  FAskedForOrigins = false;
  FindOrigins(nullptr);
  // Which columns are encrypted must be known before rows come.
  if (FEncryptor && FEncryptedFieldList.Count() > 0) SettleOrigins();
  AttachMapRules();
  AttachEncryption();
}

// Behind the null indicators, with prInsertAllSetFields on: a bit for each field, set when it was assigned.
// Then a bit for each encrypted field, see IsEncrypted, and a TPart while records are fetched in parts.
void TCRRecordSet::InitRecordSize() {
  TMemData::InitRecordSize();
  FFieldBitmapOffset = -1;
  if (FInsertAllSetFields) {
    FFieldBitmapOffset = FRecordSize + GetIndicatorSize();
    FDataSize = (FFieldBitmapOffset + (FFields->Count() + 7) / 8 + 1) & ~1;
  }
  FEncryptedBitmapOffset = FDataSize;
  FDataSize += (static_cast<int>(FEncryptedFields.size()) + 15) / 16 * 2;
  FPartOffset = -1;
  if (OnFetchKeys) {
    FPartOffset = FDataSize;
    FDataSize += static_cast<int>(sizeof(TPart));
  }
  FComplexFields.clear();
  for (TFieldDesc* field : *FFields)
    if (field->IsComplex() && !field->HasParent() && field->FieldDescKind != fdkCalculated)
      FComplexFields.push_back(field);
}

bool TCRRecordSet::GetChanged(const TFieldDesc* field, uint8_t* recBuf) {
  if (FFieldBitmapOffset < 0) return false;
  const int bit = field->FieldNo - 1;
  return recBuf[FFieldBitmapOffset + bit / 8] >> bit % 8 & 1;
}

void TCRRecordSet::SetChanged(const TFieldDesc* field, uint8_t* recBuf, bool value) {
  if (FFieldBitmapOffset < 0) return;
  const int bit = field->FieldNo - 1;
  uint8_t& byte = recBuf[FFieldBitmapOffset + bit / 8];
  byte = static_cast<uint8_t>(value ? byte | 1 << bit % 8 : byte & ~(1 << bit % 8));
}

void TCRRecordSet::ClearFieldBitmap(uint8_t* recBuf) {
  if (FFieldBitmapOffset >= 0)
    FillBuffer(recBuf + FFieldBitmapOffset, FEncryptedBitmapOffset - FFieldBitmapOffset, 0);
}

void TCRRecordSet::InitRecord(uint8_t* recBuf) {
  TMemData::InitRecord(recBuf);
  ClearFieldBitmap(recBuf);
  if (FPartOffset >= 0) Marshal::Write<TPart>(recBuf, FPartOffset, {});
}

// --- Moving and sorting

void TCRRecordSet::GetNextRecord(uint8_t* recBuf) {
  if (GetEOF()) return;
  TItemHeader* item = FCurrentItem ? FCurrentItem->Next : FFirstItem;
  for (;;) {
    while (item && OmitRecord(item)) item = BehindHidden(item);
    if (item) break;
    const TItemHeader* const last = FLastItem;
    if (!Fetch()) {
      FCurrentItem = nullptr;
      FEof = true;
      return;
    }
    item = last && !KeepsOneBlock() ? last->Next : FFirstItem;
  }
  FCurrentItem = item;
  FBof = FEof = false;
  if (recBuf) GetRecord(recBuf);
}

void TCRRecordSet::GetPriorRecord(uint8_t* recBuf) {
  if (FUniDirectional) {
    FBof = true;
    FCurrentItem = nullptr;
    return;
  }
  if (!IsScrollable()) {
    TMemData::GetPriorRecord(recBuf);
    return;
  }
  if (GetBOF()) return;
  TItemHeader* item = FCurrentItem ? FCurrentItem->Prev : FLastItem;
  for (;;) {
    while (item && OmitRecord(item)) item = BeforeHidden(item);
    if (item) break;
    if (!Fetch(true)) {
      FCurrentItem = nullptr;
      FBof = true;
      return;
    }
    item = FLastItem;
  }
  FCurrentItem = item;
  FBof = FEof = false;
  if (recBuf) GetRecord(recBuf);
}

void TCRRecordSet::DeleteRecord() {
  if (!FUniDirectional) return TMemData::DeleteRecord();
  Assert(FCurrentItem != nullptr, "There is no current record");
  if (FCachedUpdates && !LocalUpdate) return CacheDelete();  // which keeps its block from now on
  Perform(OnPerformDelete);
  // Earlier blocks are gone: only the records behind this one can be numbered anew.
  --FRecordCount;
  for (TItemHeader* item = FCurrentItem; item; item = item->Next)
    if (item->Order) --item->Order;
  if (!FCurrentItem->Next && Fetch())  // the record went with its block
    FCurrentItem = FFirstItem;
  else if (FCurrentItem)
    DeleteItem(FCurrentItem);
}

void TCRRecordSet::FilterUpdated() {
  const TCursorState state = FCommand->GetCursorState();
  TMemData::FilterUpdated();
  if (state > csInactive && state < csFetched) FEof = false;  // further rows may pass the filters
}

void TCRRecordSet::SortItems() {
  if (HasSortColumns()) FetchAll();
  TMemData::SortItems();
}

void TCRRecordSet::CheckIndexFields() {
  if (FUniDirectional) throw Exception(u"IndexFieldNames must be empty when UniDirectional is True");
}

void TCRRecordSet::InitSortColumn(TSortColumn& column) {
  TMemData::InitSortColumn(column);
  if (const TCRConnection* connection = FCommand->GetConnection())
    column.SortType = static_cast<TSortType>(connection->GetDefaultSortType());
}

}  // namespace tervak
