// Parameters of universal statements. A large value or cursor lies in an object that knows no provider, until
// it is bound: then the provider's own object stands behind it, and both share the value.
#pragma once

#include "tervak/components/params.h"
#include "tervak/provider/command.h"

namespace tervak {

class TUniConnection;
class TUniSQL;

class TUniBlob : public TCompressedBlob {
 public:
  using TCompressedBlob::TCompressedBlob;
  void Disconnect() override {
    if (Native) Native->Disconnect();
  }
  Ref<TBlob> Native;
};

class TUniCursor : public TCRCursor {
 public:
  bool CanFetch() override { return Native && Native->CanFetch(); }
  bool IsOpen() override { return Native && Native->IsOpen(); }
  void Disconnect() override {
    if (Native) Native->Disconnect();
  }
  Ref<TCRCursor> Native;
};

class TUniParam : public TDAParam {
 public:
  using TDAParam::TDAParam;

  TUniConnection* GetConnection() const;  // null when there is none
  TDAParams& Params() const { return static_cast<TDAParams&>(*Collection()); }

  bool IsBlobDataType(TFieldType type) const override;
  bool IsObjectDataType(TFieldType type) const override;
  Ref<TSharedObject> CreateParamObject() override;
  TSharedObject* GetNativeParamObject(TSharedObject* object) override;
  TBlob* AsBlobObject() override;
  bool IsNull() const override;
  // The next execution opens another cursor when somebody still has the last one, unless the application gave it.
  void ReleaseCursor();
  // Its value is an object of the database: AllocObject of the parameter's object (a TOraObject with Oracle)
  // names the type, SetAttributeValue fills it.
  bool IsProviderObject() const;

 private:
  bool NeedBlobUnicode();
};

class TUniParams : public TDAParams {
 public:
  explicit TUniParams(TUniSQL* owner = nullptr);

 protected:
  void Update(TCollectionItem* item) override;

 private:
  TUniSQL* FOwnerSQL;
};

}  // namespace tervak
