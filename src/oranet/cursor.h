// A statement as the protocol sees it: the server's cursor, its columns, and the rows that have come but have
// not been handed out.
#pragma once

#include <map>
#include <memory>

#include "tervak/oranet/value_buffer.h"

namespace tervak {

// A column of a select list as the server describes it.
struct TColumn {
  uint16_t Type = 0;
  uint8_t Precision = 0;
  int8_t Scale = 0;
  uint32_t Size = 0;      // bytes in the server's character set
  uint32_t CharSize = 0;  // characters
  uint16_t Charset = 0;   // of the server
  uint8_t Form = 0;       // 1 database, 2 national character set
  bool Nullable = true;
  String Name, TypeSchema, TypeName;
  Bytes ObjectId;

  // National text travels as it is stored: in UTF-16, or in UTF-8 where an old database has chosen that.
  uint8_t WireForm() const { return Form == 2 && Charset != csOldUtf8 ? 2 : 1; }
};

struct TBatchError {
  int Code;
  uint32_t Row;
  String Text;
};

class TRowSet;

struct TCursor {
  TCursor();
  TCursor(TCursor&&) noexcept;
  TCursor& operator=(TCursor&&) noexcept;
  ~TCursor();  // does not close the server's cursor: TTCSession::CloseCursor does

  uint32_t Id = 0;      // the server's; 0: none yet
  bool Parsed = false;  // the server has its text; else the next execution sends it, on the same cursor
  std::vector<TColumn> Columns;
  bool Executed = false;         // by the server, though an output value may not have fitted
  bool AtEnd = false;            // the server has no more rows
  bool WantsDefines = false;     // before its first rows come, the server must hear how its LOBs are wanted
  Bytes LocatorRequest;          // then runs it again, should the server refuse that
  std::map<Bytes, bool> Lobs;    // temporary ones that rows to come may share; true: several have
  bool LocalTimesMoved = false;  // to the session's zone; the rows that are still to come, too
  uint64_t RowsProcessed = 0;    // of the last DML; of a query, the rows the server has sent
  int ErrorPosition = 0;         // 0-based, in characters of the SQL text; only after an error
  AnsiString Rowid;              // of the last row changed, 18 characters; empty when there is none
  std::vector<TBatchError> BatchErrors;
  std::vector<TCursor> ImplicitResults;  // opened, with their columns
  std::unique_ptr<TRowSet> Rows;
  // Bytes that an answer may bring beyond the rows asked for. Answers grow up to it, by the size of the rows
  // that have come.
  uint32_t ReadAhead = 0;
};

}  // namespace tervak
