// Large values and server files: blobs of the record store that belong to a locator of the server.
//
// A value is read from the server when somebody first asks for it, and then lies in memory (cached), or every
// read goes to the server (not cached). Changes stay in memory until WriteLob.
#pragma once

#include <functional>

#include "tervak/oracle/oci_descriptor.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_value.h"
#include "tervak/recordstore/compressed_blob.h"

namespace tervak {

enum TLobType : uint8_t { ltBlob, ltClob, ltNClob };

class TOraLob : public TCompressedBlob, public TOraValue {
 public:
  // Without a service context a LOB is a plain blob until it gets one. `isUnicode`: the text is UTF-16, else
  // in the system's 8-bit code page.
  TOraLob(Ref<TOCISvcCtx> svcCtx, TLobType type, bool isUnicode)
      : TOraLob(std::move(svcCtx), type, isUnicode, OCI_DTYPE_LOB) {}

  TOCISvcCtx* OCISvcCtx() const { return FSvcCtx.Get(); }
  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override;
  OCIHandle* OCIHandlePtr() override;
  bool GetIsNull() override { return !FNeedRead && IsNull(); }  // what nobody has read yet is a value
  void SetNull() override { Clear(); }
  void CopyFrom(TSharedObject&) override;  // nothing: LOBs are changed in place
  void BeforeStore() override;             // the value as a temporary LOB
  void TakeHandle(TNetHandle& source) override;

  bool IsInit() const;  // the server has a value
  bool IsTemporary() const;
  uint32_t LengthLob();  // on the server, in characters or bytes

  void CreateTemporary(TLobType type);  // an empty one, which the session keeps until it is freed
  // The whole value into memory. `length`: what LengthLob has said, else it is asked.
  void ReadLob(std::optional<uint32_t> length = {});
  void WriteLob();  // the value in memory to the server
  // The text in pieces that end between characters. What is still to be read is not kept.
  void ReadPieces(const std::function<void(StringView)>& take);
  void ReadBytePieces(const std::function<void(std::span<const uint8_t>)>& take);  // the same for bytes

  bool MayBeCompressed = false;  // on the server: then it is read as a whole, also for its size

  bool Cached() const { return FCached; }
  void SetCached(bool value);  // False forgets what was read
  void ForgetValue();          // it is read again when it is needed
  // After a fetch or an execution: the locator is new, and the value is to be read when it is needed.
  // Without a value the LOB becomes null.
  void AfterFetch() override;
  void AfterFetchOfNull() override;
  bool NeedsRead() const { return FNeedRead; }

  // TBlob
  void SetIsUnicode(bool value) override;
  uint32_t GetSize() override;
  void SetSize(uint32_t newSize) override;
  uint32_t Read(uint32_t position, uint32_t count, void* dest) override;
  void Write(uint32_t position, uint32_t count, const void* source) override;
  void Clear() override;
  void Truncate(uint32_t newSize) override;
  void CheckValue() override;
  void KeepValue() override;
  void SaveToRollback() override;
  void Commit() override;
  void Cancel() override;
  void FreeBlob() override;  // the locator, and the server's value when it is temporary
  Ref<TBlob> CreateClone() override;
  void Disconnect() override;  // what was read stays

 protected:
  TOraLob(Ref<TOCISvcCtx> svcCtx, TLobType type, bool isUnicode, uint32_t descriptorType)
      : TCompressedBlob(isUnicode), FLocator(descriptorType), FSvcCtx(std::move(svcCtx)), FLobType(type) {}
  virtual void ReadValue() { ReadLob(); }  // on demand
  virtual bool ReadsAtPlace() const;       // reads go to the server
  TOCISvcCtx& CheckSvcCtx() const;         // "OCISvcCtx is not defined"
  template <class F>
  void Call(F&& call) const {
    TOCISvcCtx& svcCtx = CheckSvcCtx();
    CallServer(svcCtx, [&] { return call(svcCtx.OCI8(), svcCtx.hOCISvcCtx(), svcCtx.hOCIError()); }).Check();
  }

  Ref<TOCIEnvironment> HomeEnvironment() const;  // of the session; without one, Direct mode's

  TOCIDescriptor FLocator;
  Ref<TOCISvcCtx> FSvcCtx;
  TLobType FLobType;
  bool FCached = true;
  bool FNeedRead = false;
  bool FOldNeedsRead = false;  // likewise, for the value that a rollback brings back

 private:
  bool IsText() const { return FLobType != ltBlob; }
  uint16_t Charset() const;  // of transfers
  uint8_t Form() const;
  void CheckLocator() const;
  template <class T>
  T Ask(const TOCIEntry<int32_t(OCIHandle, OCIHandle, OCIHandle, T*)> TOCI8API::*question) const;
  int32_t ReadPiece(uint64_t& amount, uint32_t offset, void* buffer, uint32_t size, uint8_t piece,
                    uint16_t charset);
  uint32_t ReadAtPlace(uint32_t position, uint32_t count, void* dest);
  void FreeTemporary();  // the server's value, when it is one
};

// A BFILE: a directory alias and a file name, and the bytes of that file, which are read as a whole. A file
// that is not there reads as null.
class TOraFile : public TOraLob {
 public:
  explicit TOraFile(Ref<TOCISvcCtx> svcCtx) : TOraLob(std::move(svcCtx), ltBlob, false, OCI_DTYPE_FILE) {}
  void SetOCISvcCtx(Ref<TOCISvcCtx> value) override;  // the names go along
  bool GetIsNull() override { return !IsInit(); }
  void BeforeStore() override {}

  String GetFileDir() const;
  String GetFileName() const;
  void SetFileDir(const String& value);  // becomes upper case
  void SetFileName(const String& value);
  bool Exists();
  void Open();
  void Close();
  void Refresh();  // reads the file again

  uint32_t GetSize() override {
    CheckValue();
    return TCompressedBlob::GetSize();
  }
  void SaveToRollback() override {}
  void Commit() override;
  void Cancel() override;  // the names from before the first change
  Ref<TBlob> CreateClone() override;

 protected:
  void ReadValue() override;
  bool ReadsAtPlace() const override { return false; }

 private:
  struct TNames {
    String Dir, Name;
  };
  TNames GetNames() const;
  void SetNames(const TNames& names);

  std::optional<TNames> FOldNames;
};

}  // namespace tervak
