// The parameters of a command, and where their placeholders stand in its text.
#pragma once

#include <functional>

#include "tervak/provider/provider_types.h"
#include "tervak/recordstore/blob.h"
#include "tervak/recordstore/data_types.h"

namespace tervak {

class TCRCommand;
class TCRConnection;
class TFieldDesc;

// "Data type can't be encrypted: %s". Without a name it is that of the code.
[[noreturn]] void RaiseCannotEncrypt(TDataTypeCode dataType, String typeName = {});

enum TParamDirection : uint8_t { pdUnknown, pdInput, pdOutput, pdInputOutput, pdResult };

// One parameter. Its value is a scalar, a counted object (a LOB, a cursor), or one of these for every row of
// a batch. The component layer fills it before the execution and reads it afterwards; a provider's class
// keeps native buffers beside or instead of the Variants.
//
// Items are addressed from 0; ArraySize 1 is a scalar, and item 0 is then the value itself.
class TParamDesc : public TObject {
 public:
  // Gives the encrypted form of a value: text of text, bytes of bytes.
  using TEncryptor = std::function<Variant(const Variant& plain)>;

  virtual void Assign(const TParamDesc& source);  // the description; not precision, scale or value

  const String& GetName() const { return FName; }
  void SetName(String value) { FName = std::move(value); }
  TDataTypeCode GetDataType() const { return FDataType; }
  virtual void SetDataType(TDataTypeCode value);
  TDataTypeCode GetSubDataType() const { return FSubDataType; }
  virtual void SetSubDataType(TDataTypeCode value) { FSubDataType = value; }
  TParamDirection GetParamType() const { return FParamType; }
  virtual void SetParamType(TParamDirection value) { FParamType = value; }
  int GetSize() const { return FSize; }  // characters or bytes
  virtual void SetSize(int value);
  int GetPrecision() const { return FPrecision; }
  void SetPrecision(int value) { FPrecision = value; }
  int GetScale() const { return FScale; }
  void SetScale(int value) { FScale = value; }
  bool CanBeOutput = true;      // its place in the statement allows that
  bool TakesAnyNumber = false;  // in spite of its type, which nobody has asked for
  bool GetIsBound() const { return FIsBound; }
  virtual void SetIsBound(bool value) { FIsBound = value; }
  bool GetNational() const { return FNational; }
  virtual void SetNational(bool value) { FNational = value; }
  bool GetConvertEOL() const { return FConvertEOL; }
  void SetConvertEOL(bool value) { FConvertEOL = value; }
  const TEncryptor& GetEncryptor() const { return FEncryptor; }
  void SetEncryptor(TEncryptor value) { FEncryptor = std::move(value); }

  int GetArraySize() const { return FArraySize; }
  virtual void SetArraySize(int value);
  void ResetArraySize() {
    if (FArraySize > 1) SetArraySize(1);
  }

  virtual Variant GetValue() const { return FValue; }
  virtual void SetValue(const Variant& value);       // an array reference goes to SetValueArr
  virtual void SetValueArr(Variant::Array* values);  // the array stays the caller's and must outlive its use
  virtual void SetObjectArr(Variant::Array* values) { SetValueArr(values); }
  virtual TSharedObject* GetObject() const;  // null when the value is none
  virtual void SetObject(TSharedObject* object);
  virtual bool GetNull() const { return FIsNull; }
  virtual void SetNull(bool value);

  virtual Variant GetItemValue(int index) const;
  virtual void SetItemValue(int index, const Variant& value);
  virtual TSharedObject* GetItemObject(int index) const;
  virtual void SetItemObject(int index, TSharedObject* object);
  virtual bool GetItemNull(int index) const;
  virtual void SetItemNull(int index, bool value);

  virtual bool IsObjectValue() const;  // values of this data type travel as objects
  virtual int GetMinDefaultSize() const { return 0; }
  virtual int GetMaxStringSize(TCRConnection* connection) const;
  // The provider wants values copied into its own buffers although they could be attached.
  virtual bool NeedAssignScalarValues() const { return false; }
  virtual bool NeedAssignObjectValues() const { return false; }

  TCRCommand* Command = nullptr;  // the owner

 protected:
  void BeforeDestruction() noexcept override;
  virtual void AllocBuffer() {}
  virtual void FreeBuffer();  // called whenever the described layout changes

  void CheckArrayIndex(int index) const;  // "Array index out of range"
  const Variant& Item(int index) const;   // the slot of an item
  Variant& Item(int index) { return const_cast<Variant&>(std::as_const(*this).Item(index)); }
  Variant EncryptValue(TDataTypeCode dataType, const Variant& value) const;
  Ref<TBlob> EncryptObject(TDataTypeCode dataType,
                           TSharedObject* object) const;  // an encrypted clone of a blob

  String FName;
  TDataTypeCode FDataType = dtUnknown, FSubDataType = dtUnknown;
  TParamDirection FParamType = pdUnknown;
  int FSize = 0, FPrecision = 0, FScale = 0;
  Variant FValue;
  bool FIsNull = true, FIsBound = true, FConvertEOL = false, FNational = false;
  int FArraySize = 1;
  TEncryptor FEncryptor;

 private:
  Variant::Array FEncryptedItems;  // stands in for the caller's array while there is an encryptor
};

class TParamDescs {
 public:
  int Count() const { return static_cast<int>(FItems.size()); }
  TParamDesc& operator[](int index) const { return *FItems.at(index); }
  int IndexOf(StringView name, int hint = 0) const;  // in any case, first at `hint`; -1 = absent
  TParamDesc* FindParam(StringView name) const;      // the first of that name; null when absent
  TParamDesc& ParamByName(StringView name) const;    // an absent name fails an assertion
  TParamDesc& Add(Own<TParamDesc> param);
  void Delete(int index) { FItems.erase(FItems.begin() + index); }
  void Clear() { FItems.clear(); }

 private:
  std::vector<Own<TParamDesc>> FItems;
};

// A placeholder in a parsed or generated text. Positions are 1-based, the end one past the last character.
struct TDAParamInfo {
  TFieldDesc* Field = nullptr;  // whose value it carries, in generated texts
  bool Old = false;             // the field's old value
  String ParamName;
  TParamDirection ParamType = pdUnknown;
  TParamDesc* ParamRef = nullptr;
  const String* SB = nullptr;  // the text under construction that it stands in; null for a parsed text
  int StartPosition = 0, EndPosition = 0;
};
using TDAParamsInfo = std::vector<TDAParamInfo>;

}  // namespace tervak
