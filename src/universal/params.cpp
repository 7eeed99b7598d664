#include "tervak/universal/params.h"

#include "tervak/recordstore/object_type.h"
#include "tervak/universal/connection.h"
#include "tervak/universal/statement.h"

namespace tervak {

TUniConnection* TUniParam::GetConnection() const {
  const TCustomDASQL* owner = Collection() ? Params().Owner() : nullptr;
  return owner ? dynamic_cast<TUniConnection*>(owner->UsedConnection()) : nullptr;
}

bool TUniParam::IsBlobDataType(TFieldType type) const {
  return type == ftOraBlob || type == ftOraClob || TDAParam::IsBlobDataType(type);
}

bool TUniParam::IsObjectDataType(TFieldType type) const {
  return type == ftCursor || type == ftADT || type == ftArray || type == ftDataSet || type == ftObject ||
         TDAParam::IsObjectDataType(type);
}

bool TUniParam::NeedBlobUnicode() {
  const TUniConnection* connection = GetConnection();
  return connection ? connection->GetProvider().NeedBlobUnicode(*this) : DataType() == ftWideMemo;
}

Ref<TSharedObject> TUniParam::CreateParamObject() {
  if (DataType() == ftCursor) {
    const Ref<TUniCursor> cursor = NewShared<TUniCursor>();
    if (GetConnection())
      GetNativeParamObject(cursor.Get());  // a dataset may be set on it before it is opened
    return cursor;
  }
  if (IsBlob()) return NewShared<TUniBlob>(NeedBlobUnicode());
  if (!IsProviderObject()) return TDAParam::CreateParamObject();
  TUniConnection& connection = *GetConnection();
  connection.CreateInternalConnection();
  const TDATransaction* const transaction = Params().Owner()->GetUsedTransaction();
  return connection.InternalConnection()->CreateObject(
      connection.GetFieldTypeMap().GetDataType(DataType()),
      transaction ? transaction->InternalTransaction() : nullptr);
}

bool TUniParam::IsProviderObject() const {
  const TFieldType type = DataType();
  const bool isKept =
      type == ftADT || type == ftArray || type == ftDataSet || type == ftReference || type == ftObject;
  if (!isKept) return false;
  TUniConnection* const connection = GetConnection();
  return connection && connection->GetFieldTypeMap().GetDataType(type) != dtUnknown;
}

bool TUniParam::IsNull() const {
  if (DataType() == ftCursor) return false;
  auto* const object = dynamic_cast<TDBObject*>(PresentObject());
  return object ? object->GetIsNull() : TDAParam::IsNull();
}

void TUniParam::ReleaseCursor() {
  if (DataType() != ftCursor || ParamType == ptInput || ParamType == ptInputOutput || !HasOwnObject()) return;
  auto* const cursor = dynamic_cast<TUniCursor*>(PresentObject());
  if (cursor && cursor->RefCount() > 1 && cursor->IsOpen()) SetParamObject(nullptr);
}

TSharedObject* TUniParam::GetNativeParamObject(TSharedObject* object) {
  auto* blob = dynamic_cast<TUniBlob*>(object);
  auto* cursor = dynamic_cast<TUniCursor*>(object);
  if (!blob && !cursor) return TDAParam::GetNativeParamObject(object);
  const TUniConnection* connection = GetConnection();
  if (!connection) throw EDatabaseError(u"Connection is not defined");
  const TUniProvider& provider = connection->GetProvider();
  if (cursor) {
    if (!cursor->Native || !provider.IsParamObject(*this, *cursor->Native)) {
      const Ref<TSharedObject> native = provider.CreateParamObject(*this, false);
      cursor->Native = Ref(dynamic_cast<TCRCursor*>(native.Get()));
    }
    return cursor->Native.Get();
  }
  if (!blob->Native || !provider.IsParamObject(*this, *blob->Native)) {
    if (NeedBlobUnicode()) blob->SetIsUnicode(true);
    const Ref<TSharedObject> native = provider.CreateParamObject(*this, blob->IsUnicode());
    blob->Native = Ref(dynamic_cast<TBlob*>(native.Get()));
    blob->Native->SetData(blob->Data());
  }
  return blob->Native.Get();
}

TBlob* TUniParam::AsBlobObject() {
  TBlob* blob = TDAParam::AsBlobObject();
  return GetConnection() ? static_cast<TBlob*>(GetNativeParamObject(blob)) : blob;
}

TUniParams::TUniParams(TUniSQL* owner)
    : TDAParams(owner, [](TCollection* c) -> Own<TCollectionItem> { return New<TUniParam>(c); }),
      FOwnerSQL(owner) {}

void TUniParams::Update(TCollectionItem* item) {
  if (FOwnerSQL && !item) FOwnerSQL->ResetParamMap();
  TDAParams::Update(item);
}

}  // namespace tervak
