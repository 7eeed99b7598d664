#include "tervak/oranet/net_statement.h"

#include <algorithm>

#include "tervak/common/memory.h"
#include "tervak/oranet/net_descriptors.h"
#include "tervak/oranet/text_query.h"
#include "tervak/oranet/value_types.h"
#include "tervak/runtime/text.h"

namespace tervak {

// --- Columns

int32_t TNetValueDescriptor::AttrGet(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle*) {
  auto give = [&]<class T>(T number) {
    Marshal::Write<T>(value, 0, number);
    if (size) Marshal::Write<uint32_t>(size, 0, sizeof number);
    return OCI_SUCCESS;
  };
  switch (attribute) {
    case OCI_ATTR_DATA_SIZE:
      return give(FColumn.Size);
    case OCI_ATTR_DATA_TYPE: {
      const TValueType* const type = FindValueType(FColumn.Type);
      return give(type ? type->Buffer : FColumn.Type);
    }
    case OCI_ATTR_NAME:
      return GiveText(FColumn.Name, FName, value, size);
    case OCI_ATTR_PRECISION:
      return give(uint16_t{FColumn.Precision});
    case OCI_ATTR_SCALE:
      return give(FColumn.Scale);
    case OCI_ATTR_IS_NULL:
      return give(uint8_t{FColumn.Nullable});
    case OCI_ATTR_TYPE_NAME:
      return GiveText(FColumn.TypeName, FTypeName, value, size);
    case OCI_ATTR_SCHEMA_NAME:
      return GiveText(FColumn.TypeSchema, FTypeSchema, value, size);
    case OCI_ATTR_FSPRECISION:
      return give(static_cast<uint16_t>(static_cast<uint8_t>(FColumn.Scale)));
    case OCI_ATTR_CHARSET_ID:
      return give(FColumn.Charset);
    case OCI_ATTR_CHARSET_FORM:
      return give(FColumn.Form);
    case OCI_ATTR_CHAR_SIZE:
      return give(static_cast<uint16_t>(FColumn.CharSize));
    default:
      return OCI_INVALID_HANDLE;
  }
}

// --- Life

TNetStatement::TNetStatement(TNetHandle* parent) : TNetHandle(parent) {}
TNetStatement::~TNetStatement() { CloseCursor(); }

void TNetStatement::SetSession(TNetSession* session) { FSession = session; }

// The session's connection. A cursor of an earlier one is gone with it.
TTCSession& TNetStatement::Connection() {
  if (!FSession) throw TNetError(24338, u"ORA-24338: statement handle not executed");
  auto connection = FSession->Connection();
  if (connection != FConnection) {
    CloseCursor();
    FConnection = std::move(connection);
  }
  return *FConnection;
}

void TNetStatement::CloseCursor() noexcept {
  FImplicitResults.clear();
  FColumns.clear();
  FDefined.clear();
  FExecuted = false;
  FRowsFetched = 0;
  if (FConnection && FCursor.Id) FConnection->CloseCursor(FCursor);
  FCursor = TCursor();
}

int32_t TNetStatement::Prepare(TNetErrorHandle* error, String sql) {
  return Guarded(error, [&] {
    CloseCursor();
    FAdopted = false;
    FSql = std::move(sql);
    FPlacesOfNames.clear();
    FScan = ScanSql(FSql);
    FBinds.clear();
    FDefines.clear();
    FPlaces.assign(FScan.Placeholders.size(), nullptr);
    return OCI_SUCCESS;
  });
}

void TNetStatement::Adopt(std::shared_ptr<TTCSession> connection, TCursor&& cursor) {
  CloseCursor();
  FSql.clear();
  FPlacesOfNames.clear();
  FScan = TSqlScan{.Type = OCI_STMT_SELECT, .Call = false, .Placeholders = {}};
  FBinds.clear();
  FDefines.clear();
  FPlaces.clear();
  FConnection = std::move(connection);
  FCursor = std::move(cursor);
  FAdopted = FExecuted = true;
}

// --- Binds and defines

int32_t TNetStatement::BindPlaces(TNetHandle*& bind, TNetErrorHandle* error, const TBind& buffer,
                                  const std::vector<size_t>& places) {
  return Guarded(error, [&] {
    if (places.empty()) throw TNetError(1036, u"ORA-01036: illegal variable name/number");
    CheckBufferType(buffer.Type);
    TNetBind*& first = FPlaces[places.front()];
    if (!first) first = FBinds.emplace_back(std::make_unique<TNetBind>(Environment())).get();
    first->SetDynamic(nullptr, nullptr, nullptr, nullptr);
    first->Bind = buffer;
    first->Bind.Returning = FScan.Placeholders[places.front()].Returning;
    for (size_t place : places) FPlaces[place] = first;
    bind = first;
    return OCI_SUCCESS;
  });
}

int32_t TNetStatement::BindByName(TNetHandle*& bind, TNetErrorHandle* error, const String& name,
                                  const TBind& buffer) {
  StringView wanted = name;
  if (wanted.starts_with(u':')) wanted.remove_prefix(1);
  const String plain = DequotedStr(wanted, u'"');
  if (FPlacesOfNames.empty())
    for (size_t i = 0; i < FPlaces.size(); ++i) FPlacesOfNames[FScan.Placeholders[i].Name].push_back(i);
  const auto places = FPlacesOfNames.find(plain);
  return BindPlaces(bind, error, buffer,
                    places == FPlacesOfNames.end() ? std::vector<size_t>() : places->second);
}

int32_t TNetStatement::BindByPos(TNetHandle*& bind, TNetErrorHandle* error, uint32_t position,
                                 const TBind& buffer) {
  std::vector<size_t> places;
  if (position >= 1 && position <= FPlaces.size()) places.push_back(position - 1);
  return BindPlaces(bind, error, buffer, places);
}

int32_t TNetStatement::DefineByPos(TNetHandle*& define, TNetErrorHandle* error, uint32_t position,
                                   const TValueBuffer& buffer) {
  return Guarded(error, [&] {
    if (position < 1 || position > 1000)  // the most columns that a select list has
      throw TNetError(1007, u"ORA-01007: variable not in select list");
    CheckBufferType(buffer.Type);
    if (FDefines.size() < position) FDefines.resize(position);
    auto& owned = FDefines[position - 1];
    if (!owned) owned = std::make_unique<TNetDefine>(Environment());
    owned->SetDynamic(nullptr, nullptr);
    owned->Define = buffer;
    define = owned.get();
    return OCI_SUCCESS;
  });
}

// --- Execute and fetch

constexpr uint32_t kFirstRows = 50;  // of a query that reads ahead: they are to appear at once

void TNetStatement::DescribeIfNeeded() {
  if (!FScan.IsQuery() || FCursor.Parsed || !FCursor.Columns.empty()) return;
  TExecuteRequest request;
  request.Sql = FSql;
  request.Class = TStatementClass::Query;
  request.DescribeOnly = true;
  Connection().Execute(FCursor, request);
}

int32_t TNetStatement::Describe(TNetErrorHandle* error) {
  return Guarded(error, [&] {
    Connection();
    DescribeIfNeeded();
    return OCI_SUCCESS;
  });
}

int32_t TNetStatement::Execute(TNetErrorHandle* error, uint32_t iterations, uint32_t rowOffset,
                               uint32_t mode) {
  if (error) error->ClearRows();
  return Guarded(error, [&]() -> int32_t {
    TTCSession& connection = Connection();
    if (FAdopted) throw TNetError(24333, u"ORA-24333: a cursor that came from the server cannot be executed");
    const bool query = FScan.IsQuery();
    if (!query && iterations <= rowOffset) throw TNetError(24333, u"ORA-24333: zero iteration count");

    TExecuteRequest request;
    request.Sql = FSql;
    request.Class = query             ? TStatementClass::Query
                    : FScan.IsDml()   ? TStatementClass::Dml
                    : FScan.IsBlock() ? TStatementClass::Block
                                      : TStatementClass::Other;
    request.FirstRow = query ? 0 : rowOffset;
    request.Iterations = query ? 1 : iterations - rowOffset;
    request.Prefetch =
        query ? std::max({FPrefetch, iterations, FPrefetch == 0 && FReadAhead ? kFirstRows : 0}) : 0;
    request.CommitOnSuccess = mode & OCI_COMMIT_ON_SUCCESS;
    request.BatchErrors = mode & OCI_BATCH_ERRORS;

    for (auto& bind : FBinds) {
      bind->Complete(FSession->Charset());
      bind->Begin(FConnection);
    }
    std::vector<TBind*> binds;
    for (TNetBind* bind : FPlaces) {
      if (bind)
        binds.push_back(&bind->Bind);
      else if (FScan.Type != OCI_STMT_EXPLAIN)  // which only plans, and needs no values
        throw TNetError(1008, u"ORA-01008: not all variables bound");
    }
    request.Binds = binds;

    FImplicitResults.clear();
    FNextResult = 0;
    FColumns.clear();
    FDefined.clear();
    FExecuted = false;
    FRowsFetched = 0;
    connection.Execute(FCursor, request);
    FExecuted = true;
    if (FScan.Type >= OCI_STMT_CREATE && FScan.Type <= OCI_STMT_ALTER) FSession->TypesChanged();
    for (TCursor& result : FCursor.ImplicitResults)
      FImplicitResults.emplace_back(std::make_unique<TNetStatement>(Environment()))
          ->Adopt(FConnection, std::move(result));
    FCursor.ImplicitResults.clear();
    for (auto& bind : FBinds) bind->End();

    if (query) return iterations ? FetchRows(iterations) : OCI_SUCCESS;
    if (FCursor.BatchErrors.empty()) return OCI_SUCCESS;
    if (error) {
      for (const TBatchError& row : FCursor.BatchErrors) error->AddRow(row.Row, row.Code, row.Text);
      error->Set(24381, u"ORA-24381: error(s) in array DML");
    }
    return OCI_SUCCESS_WITH_INFO;
  });
}

static bool SameBuffer(const TValueBuffer& a, const TValueBuffer& b) {
  auto fields = [](const TValueBuffer& v) {
    return std::tie(v.Type, v.Value, v.Size, v.Indicator, v.Length, v.ValueSkip, v.IndicatorSkip,
                    v.LengthSkip, v.Charset, v.Form, v.Objects);
  };
  return fields(a) == fields(b);
}

static TTimeFormats ReadTimeFormats(TTCSession& connection) {
  const auto rows = QueryTexts(
      connection,
      u"select value from sys.nls_session_parameters where parameter in "
      u"('NLS_DATE_FORMAT', 'NLS_TIMESTAMP_FORMAT', 'NLS_TIMESTAMP_TZ_FORMAT') order by parameter");
  if (rows.size() != 3) throw TNetError(-1, u"The session's date formats cannot be read");
  return {rows[0][0], rows[1][0], rows[2][0]};
}

// Once an execution, because a statement in between may have changed the formats.
void TNetStatement::DefineTexts() {
  std::optional<TTimeFormats> formats;
  for (size_t i = 0; i < FDefines.size() && i < FCursor.Columns.size(); ++i) {
    const TColumn& column = FCursor.Columns[i];
    if (!FDefines[i]) continue;
    FDefines[i]->ClearText();
    if (!FDefines[i]->WantsText(column.Type)) continue;
    if (!formats && TTemporalText::NeedsFormat(column.Type)) formats = ReadTimeFormats(*FConnection);
    FDefines[i]->SetText(column, formats.value_or(TTimeFormats()));
  }
}

int32_t TNetStatement::FetchRows(uint32_t rows) {
  std::vector<TValueBuffer> buffers;
  const uint16_t charset = FSession ? FSession->Charset() : csSession;
  for (auto& define : FDefines)
    if (define) define->Complete(charset);
  if (FDefined.empty()) DefineTexts();
  for (auto& define : FDefines) buffers.push_back(define ? define->ForSession() : TValueBuffer());
  if (FDefined.empty() || !std::ranges::equal(buffers, FDefined, SameBuffer)) {
    FDefined.clear();
    FConnection->Define(FCursor, buffers);
    FDefined = std::move(buffers);
  }
  for (auto& define : FDefines)
    if (define) define->Begin(FConnection);
  FCursor.ReadAhead = FPrefetch == 0 ? FReadAhead : 0;
  const uint32_t fetched = FConnection->Fetch(FCursor, rows);
  FRowsFetched += fetched;
  for (auto& define : FDefines)
    if (define) define->End();
  return fetched < rows ? OCI_NO_DATA : OCI_SUCCESS;
}

int32_t TNetStatement::Fetch(TNetErrorHandle* error, uint32_t rows) {
  return Guarded(error, [&] {
    if (!FExecuted || !FScan.IsQuery()) throw TNetError(24338, u"ORA-24338: statement handle not executed");
    return FetchRows(rows);
  });
}

TNetStatement* TNetStatement::NextResult() {
  return FNextResult < FImplicitResults.size() ? FImplicitResults[FNextResult++].get() : nullptr;
}

// --- Attributes

int32_t TNetStatement::AttrGet(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
  auto give = [&]<class T>(T number) -> int32_t {
    Marshal::Write<T>(value, 0, number);
    if (size) Marshal::Write<uint32_t>(size, 0, sizeof number);
    return OCI_SUCCESS;
  };
  switch (attribute) {
    case OCI_ATTR_ROW_COUNT: {
      uint64_t rows = FScan.IsQuery() ? FRowsFetched : FCursor.RowsProcessed;
      if (FScan.IsBlock() && FCursor.Executed) rows = std::max<uint64_t>(rows, 1);
      return give(static_cast<uint32_t>(std::min<uint64_t>(rows, UINT32_MAX)));
    }
    case OCI_ATTR_SQLFNCODE: {
      static constexpr uint16_t kCodes[] = {0, 4, 5, 9, 3, 0, 0, 0, 34, 34, 0, 0, 0, 0, 27};
      return give(FScan.Call ? uint16_t{34} : kCodes[FScan.Type]);
    }
    case OCI_ATTR_PARAM_COUNT:
      return Guarded(error, [&] {
        DescribeIfNeeded();
        return give(static_cast<uint32_t>(FCursor.Columns.size()));
      });
    case OCI_ATTR_ROWID: {
      auto* rowid = dynamic_cast<TNetRowid*>(static_cast<TNetHandle*>(value));
      if (!rowid) return OCI_INVALID_HANDLE;
      if (FCursor.Rowid.empty()) return OCI_NO_DATA;
      rowid->Text = FCursor.Rowid;
      return OCI_SUCCESS;
    }
    case OCI_ATTR_STMT_TYPE:
      return give(static_cast<uint16_t>(FScan.Type));
    case OCI_ATTR_NUM_DML_ERRORS:
      return give(static_cast<uint32_t>(FCursor.BatchErrors.size()));
    case OCI_ATTR_PARSE_ERROR_OFFSET:
      return give(static_cast<uint32_t>(FCursor.ErrorPosition));
    case OCI_ATTR_STMT_STATE:
      return give(uint32_t{FExecuted ? OCI_STMT_STATE_EXECUTED : OCI_STMT_STATE_INITIALIZED});
    case OCI_ATTR_IMPLICIT_RESULT_COUNT:
      return give(static_cast<uint32_t>(FImplicitResults.size()));
    default:
      return OCI_INVALID_HANDLE;
  }
}

int32_t TNetStatement::AttrSet(const void* value, uint32_t, uint32_t attribute, TNetErrorHandle*) {
  switch (attribute) {
    case OCI_ATTR_PREFETCH_ROWS:
      FPrefetch = Marshal::Read<uint32_t>(value);
      break;
    case OCI_ATTR_PREFETCH_MEMORY:
      FReadAhead = Marshal::Read<uint32_t>(value);
      break;
    default:
      return OCI_INVALID_HANDLE;
  }
  return OCI_SUCCESS;
}

int32_t TNetStatement::ParamGet(TNetErrorHandle* error, TNetHandle*& param, uint32_t position) {
  return Guarded(error, [&] {
    DescribeIfNeeded();
    if (position < 1 || position > FCursor.Columns.size()) return OCI_NO_DATA;
    if (FColumns.empty()) FColumns.resize(FCursor.Columns.size());
    auto& column = FColumns[position - 1];
    if (!column) column = std::make_unique<TNetValueDescriptor>(Environment(), FCursor.Columns[position - 1]);
    param = column.get();
    return OCI_SUCCESS;
  });
}

}  // namespace tervak
