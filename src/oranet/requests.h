// The client's calls, field by field. Each begins with 03, its function and a sequence number; a piggy-back
// begins with 11 (hexadecimal) and stands directly before the call that it travels with. The order of the
// fields of logon, version and the first part of execute was seen at work; the others have not met a real
// server yet.
#pragma once

#include "oranet/bind_list.h"
#include "oranet/message_writer.h"

namespace tervak {

enum TFunction : uint8_t {
  fnReexecute = 0x04,
  fnFetch = 0x05,
  fnLogoff = 0x09,
  fnCommit = 0x0E,
  fnRollback = 0x0F,
  fnVersion = 0x3B,
  fnExecute = 0x5E,
  fnLob = 0x60,
  fnCloseCursors = 0x69,
  fnLogonKeys = 0x73,
  fnLogonName = 0x76,
  fnPing = 0x93,
};

enum TLobOperation : uint32_t {
  loLength = 0x0001,
  loRead = 0x0002,
  loWrite = 0x0040,
  loFileOpen = 0x0100,
  loCreateTemporary = 0x0110,
  loFreeTemporary = 0x0111,
  loFileClose = 0x0200,
  loFileIsOpen = 0x0400,
  loFileExists = 0x0800,
  loFreeList = 0x80111,
};

struct TLobRequest {
  TLobOperation Operation;
  std::span<const uint8_t> Locator;
  uint64_t Offset = 0, SecondOffset = 0;
  uint32_t SecondLength = 0;
  bool HasAmount = false, WantsFlag = false;
  int64_t Amount = 0;
  uint16_t NewCharset = 0;          // of a new temporary LOB; 0: none is made
  std::span<const uint8_t> Data{};  // to write
};

class TRequestWriter : public TMessageWriter {
 public:
  int Level = 7;

  void Call(TFunction function) { Head(3, function); }
  uint8_t Sequence() const { return FSequence; }  // of the last call
  void Piggyback(TFunction function) { Head(0x11, function); }

  // Both halves of a logon have the same form.
  void Logon(TFunction function, AnsiView user, uint32_t mode, std::span<const TLogonPair> pairs);
  void Version();
  // `sql` is empty for a cursor that is parsed already.
  void Execute(const TExecuteRequest& request, uint32_t cursor, AnsiView sql, const TBindList& binds);
  void Fetch(uint32_t cursor, uint32_t rows);
  void CloseCursors(std::span<const uint32_t> cursors);
  void Lob(const TLobRequest& request, bool piggyback = false);

 private:
  void Head(uint8_t message, TFunction function);
  void Zeros(int count) {
    while (count-- > 0) Byte(0);
  }

  uint8_t FSequence = 1;
};

}  // namespace tervak
