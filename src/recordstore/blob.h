// Large values. A TBlob is what a record's slot points to; its bytes lie in a TCRBlobData, which blobs may
// share. Positions and sizes count bytes.
#pragma once

#include "tervak/runtime/streams.h"
#include "tervak/runtime/variant.h"

namespace tervak {

constexpr uint32_t DefaultPieceSize = 65506;

class TVariantObject : public TSharedObject {  // the value of a dtVariant field
 public:
  Variant Value;
};

// The object in a Variant: null for an empty or null one; another kind fails an assertion.
TSharedObject* VariantToSharedObject(const Variant& value);
Variant SharedObjectToVariant(TSharedObject* object);  // the Variant holds a count

// A piece of a value; its data follows the header.
#pragma pack(push, 1)
struct TPieceHeader {
  int32_t Blob;   // stamp of the object that it is linked into, 0 = none
  uint32_t Size;  // room for data
  uint32_t Used;  // bytes of the value
  TPieceHeader* Prev;
  TPieceHeader* Next;
  uint16_t Reserved;

  uint8_t* Data() { return reinterpret_cast<uint8_t*>(this + 1); }
};
#pragma pack(pop)
static_assert(sizeof(TPieceHeader) == 30);

// The value is what the pieces use, in their order. Pieces may have room left, and be empty.
class TCRBlobData : public TSharedObject {
 public:
  uint32_t PieceSize = DefaultPieceSize;
  uint32_t LargePieceSize = 1114082;
  bool IsNull = true;

  virtual uint32_t GetSize() const { return StoredSize(); }
  virtual void SetSize(uint32_t newSize);  // grows with zero bytes
  virtual void Clear();
  virtual void Truncate(uint32_t newSize);
  virtual uint32_t Read(uint32_t position, uint32_t count, void* dest);       // count 0 = to the end
  virtual void Write(uint32_t position, uint32_t count, const void* source);  // beyond the end = at the end

  TPieceHeader* FirstPiece() const { return FFirstPiece; }
  bool IsEmpty() const { return !FFirstPiece || !FFirstPiece->Used; }

  static TPieceHeader* AllocPiece(uint32_t size);             // not linked
  void ReallocPiece(TPieceHeader*& piece, uint32_t newSize);  // 0 frees it
  void AppendPiece(TPieceHeader* piece);
  void DeletePiece(TPieceHeader* piece);  // takes it out
  void FreePiece(TPieceHeader* piece);
  void ShrinkPiece(TPieceHeader*& piece) { ReallocPiece(piece, piece->Used); }
  void ShrinkPieces();
  void Defrag(uint32_t minSize = 0);  // pieces of at least minSize bytes; 0 = a single one
  void MoveTo(TCRBlobData& dest);     // dest takes the pieces; a copy in one piece stays here

  void AddCR(bool isUnicode);     // lone LF becomes CR LF
  void RemoveCR(bool isUnicode);  // CR LF becomes LF

 protected:
  void BeforeDestruction() noexcept override;
  virtual void MakePlain() {}   // ends another form of storage
  uint32_t StoredSize() const;  // of what the pieces hold
  void FreePieces();

  TPieceHeader* FFirstPiece = nullptr;

 private:
  int32_t Stamp() const;
  template <class Char>
  void ConvertLineEnds(bool expand);
};

class TBlob : public TSharedObject {
 public:
  explicit TBlob(bool isUnicode = false) : FIsUnicode(isUnicode) {}

  bool IsUnicode() const { return FIsUnicode; }  // UTF-16 text, not bytes or 8-bit text
  virtual void SetIsUnicode(bool value);         // converts a present value

  virtual uint32_t GetSize() { return FData->GetSize(); }
  virtual void SetSize(uint32_t newSize);                                // grows with zero bytes
  virtual uint32_t GetSizeAnsi();                                        // of the UTF-16 value as 8-bit text
  virtual uint32_t GetSizeUni();                                         // of the 8-bit value as UTF-16
  virtual uint32_t Read(uint32_t position, uint32_t count, void* dest);  // count 0 = to the end
  virtual void Write(uint32_t position, uint32_t count, const void* source);
  virtual void Clear();
  virtual void Truncate(uint32_t newSize);
  virtual void Defrag(uint32_t minSize = 0) { FData->Defrag(minSize); }
  virtual void LoadFromStream(TStream& stream);
  virtual void SaveToStream(TStream& stream);
  virtual void CheckValue() {}                // brings a value that is read on demand
  virtual void KeepValue() { CheckValue(); }  // the same, also when reads would go to its place each time
  virtual void FreeBlob() {}                  // gives up what the blob holds on the server
  bool IsNull();
  bool IsEmpty();
  void AddCR();
  void RemoveCR();

  AnsiString GetAsAnsiString();
  void SetAsAnsiString(AnsiView value);
  String GetAsWideString();
  void SetAsWideString(StringView value);
  String GetAsString() { return GetAsWideString(); }
  void SetAsString(StringView value) { SetAsWideString(value); }
  Bytes GetAsBytes();
  void SetAsBytes(const Bytes& value);

  // The place in this value of a character that lies at a byte position of its other form. A position
  // inside a character or behind the end raises "Invalid BLOB position".
  uint32_t TranslatePositionToUni(uint32_t ansiPos);  // this is UTF-16
  uint32_t TranslatePositionToAnsi(uint32_t uniPos);  // this is 8-bit

  uint32_t ReadConverted(uint32_t position, uint32_t count, void* dest);  // in the other form; count 0 = all

  // Once enabled, the first change keeps the value as it was: Commit drops it, Cancel brings it back.
  void EnableRollback() { FNeedRollback = true; }
  void DisableRollback() { FNeedRollback = false; }
  bool RollbackEnabled() const { return FNeedRollback; }
  bool HasRollback() const { return static_cast<bool>(FRollback); }
  virtual void SaveToRollback();
  virtual void Commit() { FRollback = nullptr; }
  virtual void Cancel();
  // Reads give the kept value while it is on; see RollbackUse.
  void UseRollback(bool value);
  bool IsRollbackUsed() const { return static_cast<bool>(FSavedData); }

  virtual Ref<TBlob> CreateClone();  // empty, of the same kind
  Ref<TBlob> Clone(bool fromRollback = false,
                   bool shareValue = true);  // shares the bytes: writes show in both
  TCRBlobData* Data() const { return FData.Get(); }
  TCRBlobData* Rollback() const { return FRollback.Get(); }
  void SetData(TCRBlobData* data);

  // For those who fill the value piece by piece.
  uint32_t GetPieceSize() const { return FData->PieceSize; }
  uint32_t GetMaxPieceSize() const { return std::max(FData->PieceSize, FData->LargePieceSize); }
  TPieceHeader* GetFirstPiece() const { return FData->FirstPiece(); }
  TPieceHeader* AllocPiece(uint32_t size) { return TCRBlobData::AllocPiece(size); }
  void ReallocPiece(TPieceHeader*& piece, uint32_t newSize) { FData->ReallocPiece(piece, newSize); }
  void FreePiece(TPieceHeader* piece) { FData->FreePiece(piece); }
  void AppendPiece(TPieceHeader* piece) { FData->AppendPiece(piece); }
  void ShrinkPiece(TPieceHeader*& piece) { FData->ShrinkPiece(piece); }
  void ShrinkPieces() { FData->ShrinkPieces(); }

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  virtual Ref<TCRBlobData> CreateBlobData();
  void BeforeChange();  // takes the rollback copy when one is due

  Ref<TCRBlobData> FData;  // never null once made
  Ref<TCRBlobData> FRollback;
  Ref<TCRBlobData> FSavedData;  // the value, while the rollback copy stands in for it
  bool FIsUnicode;
  bool FNeedRollback = false;

 private:
  template <class Visit>
  bool WalkText(Visit visit);
  uint32_t SizeOfOtherForm();
  uint32_t TranslatePosition(uint32_t other);
};

// Changes of the value are for good for a while.
class RollbackPause {
 public:
  explicit RollbackPause(TBlob& blob) : FBlob(blob), FEnabled(blob.RollbackEnabled()) {
    blob.DisableRollback();
  }
  ~RollbackPause() {
    if (FEnabled) FBlob.EnableRollback();
  }
  RollbackPause(const RollbackPause&) = delete;
  RollbackPause& operator=(const RollbackPause&) = delete;

 private:
  TBlob& FBlob;
  const bool FEnabled;
};

// Shows a blob's rollback copy, when it has one, as its value for a while.
class RollbackUse {
 public:
  RollbackUse(TBlob& blob, bool use) : FBlob(blob), FUsed(use && !blob.IsRollbackUsed()) {
    if (FUsed) FBlob.UseRollback(true);
  }
  ~RollbackUse() {
    if (FUsed) FBlob.UseRollback(false);
  }
  RollbackUse(const RollbackUse&) = delete;
  RollbackUse& operator=(const RollbackUse&) = delete;

 private:
  TBlob& FBlob;
  bool FUsed;
};

}  // namespace tervak
