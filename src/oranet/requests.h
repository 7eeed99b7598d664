// The client's calls, field by field (message_reader.h explains the kinds of fields). A call begins with 03,
// its function, its sequence number and, from level 18 on, a byte 00; a piggy-back begins with 11
// (hexadecimal) and stands directly before the call that it travels with.
//
//   logon 76, 73    user name present pointer, its length int, mode int, pairs present pointer, count int,
//                   2 pointers, user name bare, pairs: key text, value text, flag int
//   execute 5E      options int, cursor int (0: a new one), SQL text: pointer, length int; vector: pointer,
//                   count int; 2 pointers, memory for rows that come ahead int, rows ahead int, longest LONG
//                   int, binds: pointer, count int; 5 pointers, defines: pointer, count int; registration
//                   int, 2 pointers, (5) 5 zeros, (7) rows of each iteration: pointer, iterations int,
//                   pointer; (8) 5 zeros, (9) 2 zeros; SQL text bare, vector 13 ints, descriptions of the
//                   defines, then of the binds, the binds' values
//   vector          0 parse, 1 iterations or rows to fetch, 7 kind (1 query, 8 block), 9 flags: 8000 implicit
//                   results, 4000 rows of each iteration
//   fetch 05        cursor int, rows int
//   close cursors 69 (piggy-back)   pointer, count int, cursors
//   LOB 60          locator: pointer, length int; second one: pointer, length int; 2 short offsets int;
//                   character set, short amount, flag wanted: pointers; operation int, a pointer and a byte
//                   0, 2 offsets int, amount pointer, 3 zeros (2 bytes each), the locator bare, character set
//                   int if present, data to write: 0E and bytes; amount int if present
//   log-off 09, commit 0E, rollback 0F, ping 93   nothing
//
// "Bare" is without a length byte, because the data-type message has said so (negotiation.h).
//
// Unproven: SQL texts of more than 252 bytes; a parsed statement executed again; LOB calls but for reading
// and freeing; vector 9 of blocks; defines above level 6.
#pragma once

#include "tervak/oranet/bind_list.h"
#include "tervak/oranet/message_writer.h"

namespace tervak {

enum TFunction : uint8_t {
  fnFetch = 0x05,
  fnLogoff = 0x09,
  fnCommit = 0x0E,
  fnRollback = 0x0F,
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
  loFileClose = 0x0200,
  loFileExists = 0x0800,
  loFreeList = 0x80111,
};

struct TLobRequest {
  TLobOperation Operation;
  std::span<const uint8_t> Locator{};
  uint64_t Offset = 0, SecondOffset = 0;
  uint32_t SecondLength = 0;
  bool HasAmount = false, WantsFlag = false;
  int64_t Amount = 0;
  uint16_t NewCharset = 0;          // of a new temporary LOB; 0: none is made
  std::span<const uint8_t> Data{};  // to write
};

class TRequestWriter : public TMessageWriter {
 public:
  // Queries ask for their rows in the form that brings those with LOBs, too: as locators.
  bool RowsWithLocators = false;

  void Call(TFunction function) { Head(3, function); }
  uint8_t Sequence() const { return FSequence; }              // of the last call
  ptrdiff_t HeadSize() const { return Level >= 18 ? 4 : 3; }  // of a call, before its fields
  void Piggyback(TFunction function) { Head(0x11, function); }

  // Both halves of a logon have the same form.
  void Logon(TFunction function, AnsiView user, uint32_t mode, std::span<const TLogonPair> pairs);
  // `sql` is empty for a cursor that is parsed already.
  void Execute(const TExecuteRequest& request, uint32_t cursor, AnsiView sql, const TBindList& binds);
  // The first rows of a query that has been executed, and what is wanted of each column from then on: of
  // CLOBs their beginnings.
  void FetchWithDefines(uint32_t cursor, std::span<const TColumn> columns, uint32_t rows);
  // Whether the answer to Execute tells the rows of each iteration.
  bool HasRowCounts(const TExecuteRequest& request) const;
  void Fetch(uint32_t cursor, uint32_t rows);
  void CloseCursors(std::span<const uint32_t> cursors);
  void Lob(const TLobRequest& request, bool piggyback = false);

 private:
  struct TExecuteFields {
    uint32_t Options = 0, Cursor = 0;
    AnsiView Sql{};
    uint32_t RowsAhead = 0;
    size_t Binds = 0, Defines = 0;
    uint32_t CountedIterations = 0;  // 0: their rows are not wanted
    uint32_t Vector[13] = {};
  };
  void Execute(const TExecuteFields& fields);
  void Head(uint8_t message, TFunction function);
  void Zeros(int count) {
    while (count-- > 0) Byte(0);
  }

  uint8_t FSequence = 0;
};

}  // namespace tervak
