// Descriptors of values: ROWID, LOB locator, string. Times and intervals: net_time.h.
#pragma once

#include "tervak/oranet/net_session.h"

namespace tervak {

class TNetRowid : public TNetHandle {
 public:
  using TNetHandle::TNetHandle;
  AnsiString Text;  // 18 characters, or the longer universal form
};

// A text buffer with a terminator.
class TNetString : public TNetHandle {
 public:
  using TNetHandle::TNetHandle;
  void* GetPtr() { return FText.empty() ? nullptr : FText.data(); }
  uint32_t GetSize() const { return FSize; }  // bytes
  String GetText() const;
  void SetText(StringView text);
  void Assign(const TNetString& source) { FText = source.FText, FSize = source.FSize; }
  void AssignText(const void* text, uint32_t bytes);

 private:
  Bytes FText;  // two zero bytes follow the text
  uint32_t FSize = 0;
};

class TNetLobLocator : public TNetHandle {
 public:
  explicit TNetLobLocator(TNetHandle* parent, uint16_t type = 0) : TNetHandle(parent), FType(type) {}

  void SetValue(const TLobValue& lob);        // as it came in a row
  void Assign(const TNetLobLocator& source);  // the same value on the server
  void Clear();
  const Bytes& Locator() const { return FLocator; }
  uint8_t Form() const { return FForm; }
  bool IsInit() const { return !FLocator.empty(); }
  bool IsTemporary() const;

  int32_t GetLength(TNetSession* session, TNetErrorHandle* error, uint32_t& length);
  void BeginRead() { FReadOffset = 0; }  // the last one may have been broken off
  int32_t Read(TNetSession* session, TNetErrorHandle* error, uint32_t& amount, uint32_t offset, void* buffer,
               uint32_t bufferSize, uint16_t charset);
  int32_t Write(TNetSession* session, TNetErrorHandle* error, uint32_t& amount, uint32_t offset,
                const void* buffer, uint32_t bufferSize, uint16_t charset);
  int32_t Trim(TNetSession* session, TNetErrorHandle* error, uint32_t length);
  int32_t CreateTemporary(TNetSession* session, TNetErrorHandle* error, uint8_t form, uint8_t lobType,
                          uint16_t duration);
  int32_t FreeTemporary(TNetSession* session, TNetErrorHandle* error);

  // Server files
  int32_t FileExists(TNetSession* session, TNetErrorHandle* error, int32_t& flag);
  int32_t FileOpen(TNetSession* session, TNetErrorHandle* error);
  int32_t FileClose(TNetSession* session, TNetErrorHandle* error);
  // Either name may be asked for alone. Lengths in bytes; in: of the buffer.
  int32_t FileGetName(TNetErrorHandle* error, void* directory, uint16_t* directoryLength, void* name,
                      uint16_t* nameLength) const;
  int32_t FileSetName(TNetErrorHandle* error, const String& directory, const String& name);

 private:
  void Changed();  // forgets what is known of the value
  uint64_t Length(TTCSession& connection);
  void CheckFile() const;

  uint16_t FType;  // otClob, otBlob, otBFile, otCFile; 0: not known yet
  uint8_t FForm = 1;
  Bytes FLocator;
  int64_t FLength = -1;  // characters or bytes; -1: not asked yet
  Bytes FData;           // what came with the row, from the beginning; characters are UTF-16, native order

  // A read to the end, of which pieces are still to be handed out.
  uint32_t FReadOffset = 0;  // as the caller gave it; 0: none
  uint64_t FReadNext = 0;    // what the server is asked for next
  Bytes FAhead;              // read, but not handed out
  size_t FAheadBegin = 0;
};

}  // namespace tervak
