#pragma once

#include "tervak/oracle/ora_data_types.h"
#include "tervak/oracle/oracle_home.h"
#include "tervak/oracle/session_zone.h"
#include "tervak/provider/param_desc.h"
#include "tervak/recordstore/object_type.h"

namespace tervak {

// A parameter of a TOCICommand. Its values lie in one buffer of equal items, in the form in which they are
// bound:
//   text         Size characters (UTF-16) or bytes and a NUL; the length without the NUL
//   bytes        Size bytes
//   numbers      a TOCINumberValue, which keeps every digit
//   dtSingle     float; dtFloat with a binary sub type a double; dtBoolean 4 bytes
//   dates        7 bytes, see ora_date.h
//   time stamps, intervals, LOBs, files, cursors, objects    the handle of the item's object
//   dtBlob, dtMemo, dtWideMemo    nothing: callbacks carry the item's TBlob in pieces
//
// The command calls PrepareBind, binds GetBinding() unless BindHandle is still there, executes, and calls
// FinishExecute.
class TOraParamDesc : public TParamDesc {
 public:
  static constexpr size_t kMaxValueBytes = 65534;  // of a text or bytes; longer ones travel as LOBs

  // --- For the command
  struct TBinding {
    void* Value = nullptr;          // of the first item; null: through callbacks
    int32_t Size = 0;               // bytes of one value; a text's without the NUL
    uint32_t Skip = 0;              // bytes from item to item
    int16_t* Indicators = nullptr;  // 0 or -1, one an item
    uint16_t* Lengths = nullptr;    // one an item; null for types that have none
  };
  // Makes the storage and the objects that are missing, and puts the values of objects into it. An output
  // value starts as null. Raises "Data type is not supported" for types that cannot be bound.
  void PrepareBind();
  TBinding GetBinding();
  // Takes what the server has written. Text of fixed length loses its blanks when asked to.
  void FinishExecute(bool trimFixedChar);
  // Null: bind again. The descriptor clears it whenever the storage moves, the command when it prepares.
  OCIHandle BindHandle = nullptr;
  uint32_t ActualTableLen = 0;  // elements of a PL/SQL table, in and out
  int BlobPiece = 0;            // pieces handed out by the callback of a dtBlob, dtMemo or dtWideMemo

  bool IsTable = false;           // a PL/SQL index-by table
  bool HasDefault = false;        // of the procedure's parameter
  bool IsReturned = false;        // it stands behind RETURNING ... INTO, and nowhere else
  Ref<TObjectType> ObjectType;    // of the objects that are made here; null: values bring their own
  uint16_t GetBoundType() const;  // a TOraValueType
  bool IsOutput() const { return FParamType >= pdOutput || (FParamType == pdUnknown && IsReturned); }
  bool IsInput() const { return FParamType <= pdInput || FParamType == pdInputOutput; }

  // The item's object, made when it is missing: TOraLob, TOraTimeStamp and so on.
  template <class T>
  T& ItemAs(int index) {
    T* const object = dynamic_cast<T*>(ItemObject(index));
    Assert(object != nullptr, "The parameter holds another object");
    return *object;
  }

  // --- TParamDesc
  void SetDataType(TDataTypeCode value) override;
  void SetSubDataType(TDataTypeCode value) override;
  void SetSize(int value) override;
  void SetParamType(TParamDirection value) override;  // a command has one pdResult
  Variant GetValue() const override;
  void SetValue(const Variant& value) override;        // an array makes the parameter one
  void SetValueArr(Variant::Array* values) override;   // copies them
  void SetObjectArr(Variant::Array* values) override;  // shares them
  TSharedObject* GetObject() const override { return GetItemObject(0); }
  void SetObject(TSharedObject* object) override { SetItemObject(0, object); }
  bool GetNull() const override { return GetItemNull(0); }
  void SetNull(bool value) override { SetItemNull(0, value); }
  Variant GetItemValue(int index) const override;
  void SetItemValue(int index, const Variant& value) override;
  TSharedObject* GetItemObject(int index) const override;
  void SetItemObject(int index, TSharedObject* object) override;
  bool GetItemNull(int index) const override;
  void SetItemNull(int index, bool value) override;
  bool IsObjectValue() const override;
  int GetMinDefaultSize() const override { return 1333; }  // so that the storage seldom grows
  bool NeedAssignScalarValues() const override { return true; }
  bool NeedAssignObjectValues() const override { return true; }

  // Without a Variant, for many rows. A text longer than Size makes all items longer and keeps their values;
  // "Parameter '%s': value  is too long" above kMaxValueBytes. Empty is null.
  void SetItemText(int index, AnsiView text);
  void SetItemText(int index, StringView text);
  void SetItemBytes(int index, const void* bytes, size_t count);

 protected:
  void AllocBuffer() override;
  void FreeBuffer() override;

 private:
  uint8_t* ItemData(int index) { return FData.data() + static_cast<size_t>(index) * FItemSize; }
  const uint8_t* ItemData(int index) const { return FData.data() + static_cast<size_t>(index) * FItemSize; }
  bool IsHeldByObject() const;
  bool IsBoundAsDouble() const;
  bool IsBoundAsNumber() const;
  bool IsText() const;
  bool IsWideText() const;
  bool IsFixedText() const;
  TDataTypeCode EncryptedType() const;
  void Reserve(size_t length, size_t unit);
  void Grow(size_t length);
  template <class Char, class Collapse>
  void PutText(int index, const Char* text, size_t length, Collapse collapse);
  Variant GetItemText(int index) const;
  TSharedObject* ItemObject(int index);  // made when there is none
  Ref<TSharedObject> MakeObject() const;
  void PutObject(int index, Ref<TSharedObject> object, TDataTypeCode timeType = dtUnknown);
  void PutTime(const Variant& value);
  bool IsTime() const;
  Ref<TOCISvcCtx> SvcCtx() const;

  Bytes FData;
  size_t FItemSize = 0;
  std::optional<TSessionZone> FSessionZone;  // once an array needs it
  TDataTypeCode FTimeType = dtUnknown;       // of a single time that goes to the server
  std::vector<uint16_t> FLengths;
  std::vector<int16_t> FIndicators;  // empty: the storage is not made yet
  std::vector<Ref<TSharedObject>> FObjects;
};

}  // namespace tervak
