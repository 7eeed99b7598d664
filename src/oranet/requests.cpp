#include "tervak/oranet/requests.h"

#include <algorithm>

namespace tervak {
namespace {

enum : uint32_t {
  opParse = 0x1,
  opBind = 0x8,
  opDefine = 0x10,
  opExecute = 0x20,
  opFetch = 0x40,
  opCommit = 0x100,
  opBlockBinds = 0x400,
  opNotBlock = 0x8000,
  opDescribe = 0x20000,
  opBlock = 0x40000,
  opBatchErrors = 0x80000,
};
enum : uint8_t { veParse = 0, veIterations = 1, veKind = 7, veFlags = 9 };
constexpr uint32_t kQuery = 1, kBlock = 8;
constexpr uint32_t kImplicitResults = 0x8000, kRowCounts = 0x4000;
constexpr uint32_t kAllMemory = 0xFFFFFFFF, kLongestLong = 0x7FFFFFFF;
constexpr uint8_t kLobData = 0x0E;

// As recorded: text, NUMBER and CLOB. Unproven: the other types, described alike.
void WriteDefine(TMessageWriter& writer, const TColumn& column) {
  constexpr uint8_t kDefine = 3;
  constexpr uint32_t kRoomyText = 16000, kText = 0x10, kLobWithRow = 0x2000000;
  TValueDescription define{.Type = column.Type, .Flags = kDefine, .Size = column.Size, .Form = column.Form};
  constexpr uint8_t kDatabase = 1;
  if (column.Type == otVarchar || column.Type == otChar || column.Type == otClob)
    define.Form = std::max(column.Form, kDatabase);  // a column that is only null has none
  switch (column.Type) {
    case otVarchar:
    case otChar:
      define.Size = std::max(kRoomyText, column.Size * 4);  // it may grow in our character set
      define.MoreFlags = kText;
      break;
    case otClob:
      define.LobChars = kLobCharsWithRow;
      [[fallthrough]];
    case otBlob:
      define.Size = 0;
      define.MoreFlags = kLobWithRow;
      break;
  }
  WriteDescription(writer, define);
}

}  // namespace

void TRequestWriter::Head(uint8_t message, TFunction function) {
  FSequence = static_cast<uint8_t>(FSequence == 255 ? 1 : FSequence + 1);
  Byte(message);
  Byte(function);
  Byte(FSequence);
  if (Level >= 18) Byte(0);
}

void TRequestWriter::Logon(TFunction function, AnsiView user, uint32_t mode,
                           std::span<const TLogonPair> pairs) {
  Call(function);
  Pointer(!user.empty());
  Int(static_cast<int64_t>(user.size()));
  Int(mode);
  Pointer(true);
  Int(static_cast<int64_t>(pairs.size()));
  Pointer(true);
  Pointer(true);
  Raw(user);
  for (const TLogonPair& pair : pairs) {
    Text(pair.Key);
    Text(pair.Value);
    Int(pair.Flag);
  }
}

void TRequestWriter::Execute(const TExecuteRequest& request, uint32_t cursor, AnsiView sql,
                             const TBindList& binds) {
  const bool query = request.Class == TStatementClass::Query, block = request.Class == TStatementClass::Block;
  TExecuteFields fields;
  fields.Cursor = cursor;
  fields.Sql = sql;
  uint32_t& options = fields.Options;
  if (!sql.empty()) options |= opParse;
  options |= block ? opBlock : opNotBlock;
  fields.Vector[veParse] = !sql.empty();
  fields.Vector[veKind] = query ? kQuery : block ? kBlock : 0;
  if (Level >= 7) fields.Vector[veFlags] = kImplicitResults;
  if (request.DescribeOnly) {
    options |= opDescribe;
    return Execute(fields);
  }

  options |= opExecute;
  if (!binds.Empty()) options |= block ? uint32_t{opBind | opBlockBinds} : uint32_t{opBind};
  if (request.CommitOnSuccess) options |= opCommit;
  if (request.BatchErrors) options |= opBatchErrors;
  fields.Binds = binds.Count();
  if (!query) {
    fields.Vector[veIterations] = request.Iterations;
  } else if (!sql.empty() && !RowsWithLocators) {  // rows come ahead, but none when there is a LOB
    fields.RowsAhead = request.Prefetch;
  } else if (request.Prefetch) {
    options |= opFetch;
    fields.Vector[veIterations] = request.Prefetch;
  }
  if (HasRowCounts(request)) {
    fields.CountedIterations = request.Iterations;
    fields.Vector[veFlags] |= kRowCounts;
  }
  Execute(fields);
  binds.WriteDescriptions(*this);
  binds.WriteRows(*this);
}

// Recorded clients want them for statements without binds.
bool TRequestWriter::HasRowCounts(const TExecuteRequest& request) const {
  return Level >= 7 && request.Class == TStatementClass::Dml && request.Binds.empty();
}

void TRequestWriter::Execute(const TExecuteFields& fields) {
  Call(fnExecute);
  Int(fields.Options);
  Int(fields.Cursor);
  Pointer(!fields.Sql.empty());
  Int(static_cast<int64_t>(fields.Sql.size()));
  Pointer(true);
  Int(std::ssize(fields.Vector));
  Zeros(2);
  Int(fields.RowsAhead ? kAllMemory : 0);
  Int(fields.RowsAhead);
  Int(kLongestLong);
  Pointer(fields.Binds);
  Int(static_cast<int64_t>(fields.Binds));
  Zeros(5);
  Pointer(fields.Defines);
  Int(static_cast<int64_t>(fields.Defines));
  Int(0);
  Pointer(false);
  Pointer(true);
  if (Level >= 5) Zeros(5);
  if (Level >= 7) {
    Pointer(fields.CountedIterations);
    Int(fields.CountedIterations);
    Pointer(fields.CountedIterations);
  }
  if (Level >= 8) Zeros(5);
  if (Level >= 9) Zeros(2);
  Raw(fields.Sql);
  for (const uint32_t number : fields.Vector) Int(number);
}

void TRequestWriter::FetchWithDefines(uint32_t cursor, std::span<const TColumn> columns, uint32_t rows) {
  TExecuteFields fields;
  fields.Options = opNotBlock | opFetch | opDefine;
  fields.Cursor = cursor;
  fields.Defines = columns.size();
  fields.Vector[veIterations] = rows;
  fields.Vector[veKind] = kQuery;
  if (Level >= 7) fields.Vector[veFlags] = kImplicitResults;
  Execute(fields);
  for (const TColumn& column : columns) WriteDefine(*this, column);
}

void TRequestWriter::Fetch(uint32_t cursor, uint32_t rows) {
  Call(fnFetch);
  Int(cursor);
  Int(rows);
}

void TRequestWriter::CloseCursors(std::span<const uint32_t> cursors) {
  Piggyback(fnCloseCursors);
  Pointer(true);
  Int(static_cast<int64_t>(cursors.size()));
  for (const uint32_t cursor : cursors) Int(cursor);
}

void TRequestWriter::Lob(const TLobRequest& request, bool piggyback) {
  Head(piggyback ? 0x11 : 3, fnLob);
  Pointer(!request.Locator.empty());
  Int(static_cast<int64_t>(request.Locator.size()));
  Pointer(false);  // second locator
  Int(request.SecondLength);
  Int(0);  // short offsets
  Int(0);
  Pointer(request.NewCharset != 0);
  Pointer(false);  // short amount
  Pointer(request.WantsFlag);
  Int(request.Operation);
  Pointer(false);  // change number
  Byte(0);
  Int(static_cast<int64_t>(request.Offset));
  Int(static_cast<int64_t>(request.SecondOffset));
  Pointer(request.HasAmount);
  for (int i = 0; i < 3; ++i) Big2(0);
  Raw(request.Locator);
  if (request.NewCharset) Int(request.NewCharset);
  if (request.Operation == loWrite) {
    Byte(kLobData);
    Value(request.Data);
  }
  if (request.HasAmount) Int(request.Amount);
}

}  // namespace tervak
