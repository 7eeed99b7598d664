// The objects behind the handles of the call interface: base, environment, errors, and the handles that only
// keep what the logon needs.
#pragma once

#include <exception>

#include "tervak/oranet/oci_api.h"
#include "tervak/runtime/types.h"

namespace tervak {

class TNetEnvironment;
class TNetErrorHandle;

class TNetHandle {
 public:
  explicit TNetHandle(TNetHandle* parent);
  TNetHandle(const TNetHandle&) = delete;
  TNetHandle& operator=(const TNetHandle&) = delete;
  virtual ~TNetHandle() = default;

  TNetEnvironment* Environment() const { return FEnvironment; }  // outlives everything made under it
  bool Utf16() const;                                            // how text arguments are written

  // What a class does not answer gives OCI_INVALID_HANDLE.
  virtual int32_t AttrGet(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error);
  virtual int32_t AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error);
  virtual int32_t ParamGet(TNetErrorHandle* error, TNetHandle*& param, uint32_t position);

 protected:
  // The text in the environment's encoding, kept until the next call for the same attribute.
  int32_t GiveText(StringView text, AnsiString& keep, void* value, uint32_t* size) const;

 private:
  friend class TNetEnvironment;
  TNetEnvironment* FEnvironment;
};

// The objects as the call interface hands them out, and back.
inline OCIHandle HandleOf(TNetHandle* object) { return reinterpret_cast<OCIHandle>(object); }
inline TNetHandle* ObjectOf(OCIHandle handle) { return reinterpret_cast<TNetHandle*>(handle); }

class TNetEnvironment : public TNetHandle {
 public:
  explicit TNetEnvironment(bool utf16) : TNetHandle(nullptr), FUtf16(utf16) { FEnvironment = this; }

 private:
  friend class TNetHandle;
  const bool FUtf16;
};

// Holds the last error, and the errors of the rows that an array statement went over.
class TNetErrorHandle : public TNetHandle {
 public:
  using TNetHandle::TNetHandle;
  int32_t Code() const { return FCode; }  // 0: none; -1: not an Oracle error
  const String& Text() const { return FText; }
  void Set(int32_t code, String text) { FCode = code, FText = std::move(text); }
  void Clear() { Set(0, {}); }

  void AddRow(uint32_t row, int32_t code, String text);
  void ClearRows() { FRows.clear(); }
  // The failed rows, from 0: error handles of their own, which live until the next execute.
  int32_t ParamGet(TNetErrorHandle* error, TNetHandle*& param, uint32_t position) override;
  int32_t AttrGet(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;

 private:
  int32_t FCode = 0;
  String FText;
  uint32_t FRow = 0;
  std::vector<std::unique_ptr<TNetErrorHandle>> FRows;
};

class TNetServer : public TNetHandle {
 public:
  using TNetHandle::TNetHandle;
  String Text;  // host:port:sid and its kin, or a descriptor
};

// The user session: name and password until the logon.
class TNetAuthInfo : public TNetHandle {
 public:
  using TNetHandle::TNetHandle;
  ~TNetAuthInfo() override;  // erases the password
  int32_t AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;
  String Username, Password, ClientIdentifier;
};

// A text result of the call interface (oci_api.h); returns the bytes written. OCITextToStringLen reads arguments.
size_t NetStringToText(StringView text, void* buffer, size_t size, bool utf16);

// Runs `call` and turns what it throws into a status with code and text in the error handle.
int32_t HandleException(TNetErrorHandle* error);  // inside a catch clause
template <class F>
int32_t Guarded(TNetErrorHandle* error, F&& call) {
  try {
    return call();
  } catch (...) {
    return HandleException(error);
  }
}

}  // namespace tervak
