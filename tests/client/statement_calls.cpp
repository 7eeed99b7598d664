#include "client_calls.h"
#include "tervak/oranet/net_statement.h"

namespace tervak {

namespace {

// --- The cache: a statement that is given back waits for the next one with the same text.

std::multimap<std::pair<OCIHandle, AnsiString>, OCIHandle> Cache;

int32_t Prepare(OCIHandle svcCtx, OCIHandle* stmt, OCIHandle error, const void* text, uint32_t length,
                const void* key, uint32_t keyLength, uint32_t language, uint32_t mode) {
  std::lock_guard lock(Facts().Lock);
  const AnsiString sql(static_cast<const char*>(text), length);
  if (const auto found = Cache.find({svcCtx, sql}); found != Cache.end()) {
    *stmt = found->second;
    Cache.erase(found);
    return OCI_SUCCESS;
  }
  const int32_t status =
      DirectAPI().OCIStmtPrepare2(svcCtx, stmt, error, text, length, key, keyLength, language, mode);
  Facts().Statements[*stmt] = {.SvcCtx = svcCtx, .Subscription = nullptr, .Text = sql, .HasNoColumns = true};
  return status;
}

int32_t Release(OCIHandle stmt, OCIHandle error, const void* key, uint32_t keyLength, uint32_t mode) {
  std::lock_guard lock(Facts().Lock);
  const TStatementFacts facts = Facts().Statements[stmt];
  if (Facts().Sessions[facts.SvcCtx].CachesStatements && mode != OCI_STRLS_CACHE_DELETE) {
    Cache.insert({{facts.SvcCtx, facts.Text}, stmt});
    return OCI_SUCCESS;
  }
  Facts().Statements.erase(stmt);
  return DirectAPI().OCIStmtRelease(stmt, error, key, keyLength, mode);
}

int32_t EndSession(OCIHandle svcCtx, OCIHandle error, OCIHandle session, uint32_t mode) {
  std::lock_guard lock(Facts().Lock);
  std::erase_if(Cache, [&](const auto& item) {
    if (item.first.first != svcCtx) return false;
    delete ObjectOf(item.second);
    return true;
  });
  return DirectAPI().OCISessionEnd(svcCtx, error, session, mode);
}

// --- Cursors that go back: the query runs once more, and what lies before the wanted row is skipped.

int32_t Execute(OCIHandle svcCtx, OCIHandle stmt, OCIHandle error, uint32_t iterations, uint32_t rowOffset,
                const void* snapIn, void* snapOut, uint32_t mode) {
  {
    std::lock_guard lock(Facts().Lock);
    TStatementFacts& facts = Facts().Statements[stmt];
    facts.HasNoColumns = false;
    facts.IsScrollable = mode == OCI_STMT_SCROLLABLE_READONLY;
    facts.LastRow = 0;
  }
  return DirectAPI().OCIStmtExecute(svcCtx, stmt, error, iterations, rowOffset, snapIn, snapOut, mode);
}

uint32_t RowCount(OCIHandle stmt) {
  uint32_t count = 0;
  DirectAPI().OCIAttrGet(stmt, OCI_HTYPE_STMT, &count, nullptr, OCI_ATTR_ROW_COUNT, nullptr);
  return count;
}

// Pieces of rows that are skipped do not reach the callbacks.
struct TPieces {
  void* Context;
  TOCIDefineCallback Callback;
};
std::map<OCIHandle, TPieces> Pieces;  // by define
thread_local bool Skips = false;

int32_t GivePiece(void*, OCIHandle define, uint32_t iteration, void** buffer, uint32_t** length,
                  uint8_t* piece, void** indicator, uint16_t** returnCode) {
  if (!Skips) {
    std::unique_lock lock(Facts().Lock);
    const TPieces to = Pieces[define];
    lock.unlock();
    return to.Callback(to.Context, define, iteration, buffer, length, piece, indicator, returnCode);
  }
  static thread_local char unused[1 << 16];
  static thread_local uint32_t size;
  static thread_local int16_t null;
  size = sizeof unused;
  *buffer = unused, *length = &size, *indicator = &null, *returnCode = nullptr, *piece = OCI_NEXT_PIECE;
  return OCI_CONTINUE;
}

int32_t DefineDynamic(OCIHandle define, OCIHandle error, void* context, TOCIDefineCallback callback) {
  std::lock_guard lock(Facts().Lock);
  Pieces[define] = {context, callback};
  return DirectAPI().OCIDefineDynamic(define, error, nullptr, GivePiece);
}

int32_t Fetch(OCIHandle stmt, OCIHandle error, uint32_t rows, uint16_t orientation, int32_t offset,
              uint32_t mode) {
  const TOCI8API& api = DirectAPI();
  const auto next = [&](uint32_t count) {
    return api.OCIStmtFetch2(stmt, error, count, OCI_FETCH_NEXT, 0, mode);
  };
  std::unique_lock lock(Facts().Lock);
  TStatementFacts& facts = Facts().Statements[stmt];
  if (!facts.IsScrollable) {
    lock.unlock();
    return orientation == OCI_FETCH_NEXT ? next(rows) : OCI_ERROR;
  }
  if (orientation != OCI_FETCH_NEXT) {
    if (orientation == OCI_FETCH_ABSOLUTE && offset < 1) return OCI_ERROR;
    api.OCIStmtExecute(facts.SvcCtx, stmt, error, 0, 0, nullptr, nullptr, 0);
    const uint32_t skipped = orientation == OCI_FETCH_LAST ? UINT32_MAX : static_cast<uint32_t>(offset) - 1;
    Skips = true;
    for (uint32_t i = 0; i < skipped; ++i)
      if (next(1) != OCI_SUCCESS) break;
    Skips = false;
  }
  const int32_t status = orientation == OCI_FETCH_LAST ? OCI_SUCCESS : next(rows);
  facts.LastRow = std::max(facts.LastRow, RowCount(stmt));
  return status;
}

int32_t GetAttribute(OCIHandle handle, uint32_t type, void* value, uint32_t* size, uint32_t attribute,
                     OCIHandle error) {
  if (type == OCI_HTYPE_SVCCTX && (attribute == OCI_ATTR_SERVER || attribute == OCI_ATTR_SESSION)) {
    std::lock_guard lock(Facts().Lock);
    const TSessionFacts& session = Facts().Sessions[handle];
    *static_cast<OCIHandle*>(value) = attribute == OCI_ATTR_SERVER ? session.Server : session.User;
    return OCI_SUCCESS;
  }
  const int32_t status = DirectAPI().OCIAttrGet(handle, type, value, size, attribute, error);
  if (type == OCI_HTYPE_STMT && attribute == OCI_ATTR_PARAM_COUNT) {
    std::lock_guard lock(Facts().Lock);
    if (Facts().Statements[handle].HasNoColumns) std::memset(value, 0, sizeof(uint32_t));
  }
  if (type != OCI_HTYPE_STMT || attribute != OCI_ATTR_ROW_COUNT) return status;
  std::lock_guard lock(Facts().Lock);
  const TStatementFacts& facts = Facts().Statements[handle];
  if (facts.IsScrollable) std::memcpy(value, &facts.LastRow, sizeof facts.LastRow);
  return status;
}

}  // namespace

void InstallStatements(TOCI8API& api) {
  api.OCIStmtPrepare2 = Prepare;
  api.OCIStmtRelease = Release;
  api.OCISessionEnd = EndSession;
  api.OCIStmtExecute = Execute;
  api.OCIStmtFetch2 = Fetch;
  api.OCIDefineDynamic = DefineDynamic;
  api.OCIAttrGet = GetAttribute;
}

}  // namespace tervak
