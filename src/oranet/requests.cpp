#include "oranet/requests.h"

namespace tervak {
namespace {

enum : uint32_t {
  opParse = 0x1,
  opBind = 0x8,
  opExecute = 0x20,
  opFetch = 0x40,
  opCommit = 0x100,
  opBlockBinds = 0x400,
  opNotBlock = 0x8000,
  opDescribe = 0x20000,
  opBatchErrors = 0x80000,
};

constexpr uint32_t kLongestLong = 0x7FFFFFFF;
constexpr uint8_t kLobData = 0x0E;
constexpr size_t kVector = 13;
constexpr uint32_t kImplicitResults = 0x8000;

}  // namespace

void TRequestWriter::Head(uint8_t message, TFunction function) {
  FSequence = static_cast<uint8_t>(FSequence == 255 ? 1 : FSequence + 1);
  Byte(message);
  Byte(function);
  Byte(FSequence);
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
  if (!user.empty()) Value(user);
  for (const TLogonPair& pair : pairs) {
    Text(pair.Key);
    Text(pair.Value);
    Int(pair.Flag);
  }
}

void TRequestWriter::Version() {
  constexpr int kBannerSize = 500;
  Call(fnVersion);
  Pointer(true);
  Int(kBannerSize);
  Pointer(true);
  Pointer(true);
}

void TRequestWriter::Execute(const TExecuteRequest& request, uint32_t cursor, AnsiView sql,
                             const TBindList& binds) {
  const bool query = request.Class == TStatementClass::Query, block = request.Class == TStatementClass::Block;
  uint32_t options = 0;
  if (!sql.empty()) options |= opParse;
  if (request.DescribeOnly) {
    options |= opDescribe;
  } else {
    options |= opExecute;
    if (!block) options |= opNotBlock;
    if (!binds.Empty()) options |= block ? uint32_t{opBind | opBlockBinds} : uint32_t{opBind};
    if (query && request.Prefetch) options |= opFetch;
    if (request.CommitOnSuccess) options |= opCommit;
    if (request.BatchErrors) options |= opBatchErrors;
  }
  const bool sendsBinds = options & opBind;

  Call(fnExecute);
  Int(options);
  Int(cursor);
  Pointer(!sql.empty());
  Int(static_cast<int64_t>(sql.size()));
  Pointer(true);
  Int(kVector);
  Zeros(2);
  Int(0);  // memory for rows that come ahead
  Int(query ? request.Prefetch : 0);
  Int(kLongestLong);
  Pointer(sendsBinds);
  Int(sendsBinds ? static_cast<int64_t>(binds.Count()) : 0);
  Zeros(5);
  Zeros(2);  // defines
  Int(0);
  Pointer(false);
  Pointer(true);
  if (Level >= 5) Zeros(5);
  if (Level >= 7) Zeros(3);
  if (!sql.empty()) Value(sql);

  uint32_t vector[kVector] = {};
  vector[0] = !sql.empty();
  vector[1] = request.DescribeOnly ? 0 : !query ? request.Iterations : cursor ? request.Prefetch : 0;
  vector[7] = query;
  if (block && Level >= 7) vector[9] = kImplicitResults;
  for (const uint32_t number : vector) Int(number);
  if (sendsBinds) {
    binds.WriteDescriptions(*this);
    binds.WriteRows(*this);
  }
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
