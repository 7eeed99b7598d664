// Direct-path loads, by inserts of what the column array holds.
#include "client_calls.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

constexpr uint32_t kArrayRows = 1000, kStreamRows = 400;
constexpr size_t kStreamBytes = 40'000;  // of a row: a longer one goes out in parts

struct TContext : TNetHandle {
  using TNetHandle::TNetHandle;
  int32_t AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle*) override {
    if (attribute == OCI_ATTR_NUM_COLS)
      for (uint16_t i = 0; i < *static_cast<const uint16_t*>(value); ++i)
        Columns.push_back(std::make_unique<TPlainHandle>(this, OCI_DTYPE_PARAM));
    else if (attribute != OCI_ATTR_BUF_SIZE)
      Texts[attribute].assign(static_cast<const char*>(value), size);
    return OCI_SUCCESS;
  }
  int32_t AttrGet(void* value, uint32_t*, uint32_t attribute, TNetErrorHandle*) override {
    if (attribute != OCI_ATTR_LIST_COLUMNS) return OCI_INVALID_HANDLE;
    *static_cast<OCIHandle*>(value) = HandleOf(this);
    return OCI_SUCCESS;
  }
  int32_t ParamGet(TNetErrorHandle*, TNetHandle*& param, uint32_t position) override {
    if (position < 1 || position > Columns.size()) return OCI_ERROR;
    param = Columns[position - 1].get();
    return OCI_SUCCESS;
  }
  std::map<uint32_t, AnsiString> Texts;
  std::vector<std::unique_ptr<TPlainHandle>> Columns;
  OCIHandle SvcCtx = nullptr;
};

struct TValue {
  AnsiString Text;
  bool IsNull = true;
};
using TRow = std::vector<TValue>;

struct TArray : TNetHandle {
  using TNetHandle::TNetHandle;
  int32_t AttrGet(void* value, uint32_t*, uint32_t attribute, TNetErrorHandle*) override {
    const uint32_t number = attribute == OCI_ATTR_NUM_ROWS    ? kArrayRows
                            : attribute == OCI_ATTR_ROW_COUNT ? RowCount
                                                              : BadColumn;
    std::memcpy(value, &number, sizeof number);
    return OCI_SUCCESS;
  }
  std::vector<TRow> Rows{kArrayRows};
  uint32_t RowCount = 0, BadColumn = 0;
  size_t Sent = 0;  // bytes of a row whose beginning was in an earlier stream
};

struct TStream : TNetHandle {
  using TNetHandle::TNetHandle;
  std::vector<TRow> Rows;
};

int32_t ToStream(OCIHandle array, OCIHandle context, OCIHandle stream, OCIHandle error, uint32_t rows,
                 uint32_t offset) {
  auto& from = dynamic_cast<TArray&>(*ObjectOf(array));
  auto& into = dynamic_cast<TStream&>(*ObjectOf(stream));
  const auto& columns = dynamic_cast<TContext&>(*ObjectOf(context)).Columns;
  from.RowCount = 0;
  for (uint32_t row = offset; row < rows; ++row, ++from.RowCount) {
    if (from.RowCount == kStreamRows) return OCI_CONTINUE;
    for (size_t i = 0; i < columns.size(); ++i)
      if (from.Rows[row][i].Text.size() > columns[i]->Numbers[OCI_ATTR_DATA_SIZE]) {
        from.BadColumn = static_cast<uint32_t>(i);
        ErrorOf(error)->Set(26028, u"ORA-26028: index initially in unusable state");
        return OCI_ERROR;
      }
    size_t rest = 0;
    for (const TValue& value : from.Rows[row]) rest += value.Text.size();
    if (rest - from.Sent > kStreamBytes) {
      from.Sent += kStreamBytes;
      return OCI_CONTINUE;
    }
    from.Sent = 0;
    into.Rows.push_back(from.Rows[row]);
  }
  return OCI_SUCCESS;
}

// All rows of the stream, in one call; a refused one, and what lies before it, leave the stream.
int32_t LoadStream(OCIHandle handle, OCIHandle stream, OCIHandle error) {
  auto& context = dynamic_cast<TContext&>(*ObjectOf(handle));
  auto& rows = dynamic_cast<TStream&>(*ObjectOf(stream)).Rows;
  if (rows.empty()) return OCI_SUCCESS;
  const size_t width = context.Columns.size();
  AnsiString names, values;
  for (size_t i = 0; i < width; ++i) {
    TPlainHandle& column = *context.Columns[i];
    const AnsiString place = ":c" + std::to_string(i), format = column.Texts[OCI_ATTR_DATEFORMAT];
    names += (i ? ", \"" : "\"") + column.Texts[OCI_ATTR_NAME] + "\"";
    values += (i ? ", " : "") + (format.empty() ? place
                                 : format.find("TZH") != AnsiString::npos
                                     ? "to_timestamp_tz(" + place + ", '" + format + "')"
                                     : "to_timestamp(" + place + ", '" + format + "')");
  }
  const AnsiString sql = "insert into \"" + context.Texts[OCI_ATTR_SCHEMA_NAME] + "\".\"" +
                         context.Texts[OCI_ATTR_NAME] + "\" (" + names + ") values (" + values + ")";
  const TOCI8API& api = DirectAPI();
  OCIHandle stmt = nullptr;
  api.OCIStmtPrepare2(context.SvcCtx, &stmt, error, sql.data(), static_cast<uint32_t>(sql.size()), nullptr, 0,
                      OCI_NTV_SYNTAX, 0);
  std::vector<std::vector<char>> buffers(width);
  std::vector<std::vector<uint16_t>> lengths(width, std::vector<uint16_t>(rows.size()));
  std::vector<std::vector<int16_t>> nulls(width, std::vector<int16_t>(rows.size()));
  for (size_t i = 0; i < width; ++i) {
    size_t longest = 1;
    for (const TRow& row : rows) longest = std::max(longest, row[i].Text.size());
    buffers[i].resize(longest * rows.size());
    for (size_t r = 0; r < rows.size(); ++r) {
      rows[r][i].Text.copy(&buffers[i][r * longest], longest);
      lengths[i][r] = static_cast<uint16_t>(rows[r][i].Text.size());
      nulls[i][r] = rows[r][i].IsNull ? -1 : 0;
    }
    const AnsiString place = "c" + std::to_string(i);
    const auto type = static_cast<uint16_t>(context.Columns[i]->Numbers[OCI_ATTR_DATA_TYPE]);
    OCIHandle bind = nullptr;
    api.OCIBindByName(stmt, &bind, error, place.data(), static_cast<int32_t>(place.size()), buffers[i].data(),
                      static_cast<int32_t>(longest), type, nulls[i].data(),
                      type == otVarchar ? lengths[i].data() : nullptr, nullptr, 0, nullptr, 0);
    api.OCIBindArrayOfStruct(bind, error, static_cast<uint32_t>(longest), 2, 2, 0);
  }
  int32_t status = api.OCIStmtExecute(context.SvcCtx, stmt, error, static_cast<uint32_t>(rows.size()), 0,
                                      nullptr, nullptr, OCI_DEFAULT);
  uint32_t done = 0;
  api.OCIAttrGet(stmt, OCI_HTYPE_STMT, &done, nullptr, OCI_ATTR_ROW_COUNT, error);
  api.OCIStmtRelease(stmt, error, nullptr, 0, 0);
  rows.erase(rows.begin(),
             status == OCI_ERROR ? rows.begin() + std::min<size_t>(done + 1, rows.size()) : rows.end());
  return status;
}

}  // namespace

void InstallDirectPath(TOCI8API& api) {
  static TOCI8API inner;
  inner = api;
  api.OCIHandleAlloc = [](OCIHandle parent, OCIHandle* handle, uint32_t type, size_t extraSize,
                          void** extra) {
    TNetHandle* const under = ObjectOf(parent);
    switch (type) {
      case OCI_HTYPE_DIRPATH_CTX:
        *handle = HandleOf(new TContext(under));
        return int32_t{OCI_SUCCESS};
      case OCI_HTYPE_DIRPATH_COLUMN_ARRAY:
        *handle = HandleOf(new TArray(under));
        return int32_t{OCI_SUCCESS};
      case OCI_HTYPE_DIRPATH_STREAM:
        *handle = HandleOf(new TStream(under));
        return int32_t{OCI_SUCCESS};
      default:
        return inner.OCIHandleAlloc(parent, handle, type, extraSize, extra);
    }
  };
  api.OCIDirPathPrepare = [](OCIHandle context, OCIHandle svcCtx, OCIHandle) {
    return On<TContext>(context, [&](TContext& load) {
      load.SvcCtx = svcCtx;
      return OCI_SUCCESS;
    });
  };
  api.OCIDirPathColArrayEntrySet = [](OCIHandle array, OCIHandle, uint32_t row, uint16_t column, void* data,
                                      uint32_t length, uint8_t flag) {
    return On<TArray>(array, [&](TArray& into) {
      TRow& cells = into.Rows.at(row);
      if (cells.size() <= column) cells.resize(column + size_t{1});
      cells[column] = {AnsiString(static_cast<const char*>(data), length), flag == OCI_DIRPATH_COL_NULL};
      return OCI_SUCCESS;
    });
  };
  api.OCIDirPathColArrayReset = [](OCIHandle array, OCIHandle) {
    return On<TArray>(array, [](TArray& object) {
      object.Rows.assign(kArrayRows, {});
      return OCI_SUCCESS;
    });
  };
  api.OCIDirPathStreamReset = [](OCIHandle stream, OCIHandle) {
    return On<TStream>(stream, [](TStream& object) {
      object.Rows.clear();
      return OCI_SUCCESS;
    });
  };
  api.OCIDirPathColArrayToStream = ToStream;
  api.OCIDirPathLoadStream = LoadStream;
  api.OCIDirPathFinish = [](OCIHandle context, OCIHandle error) {
    return DirectAPI().OCITransCommit(dynamic_cast<TContext&>(*ObjectOf(context)).SvcCtx, error, 0);
  };
  api.OCIDirPathAbort = [](OCIHandle context, OCIHandle error) {
    return DirectAPI().OCITransRollback(dynamic_cast<TContext&>(*ObjectOf(context)).SvcCtx, error, 0);
  };
}

}  // namespace tervak
