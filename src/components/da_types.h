// The small types of the data-access components.
#pragma once

#include "provider/param_desc.h"
#include "recordstore/compressed_blob.h"
#include "runtime/component.h"

namespace tervak {

class TCustomDAConnection;
class TCustomDADataSet;
class TCustomDASQL;
class TDADataSetService;
class TDAParams;
class TDATransaction;
class TMacros;

// What becomes of an operation whose connection was lost.
enum TRetryMode : uint8_t {
  rmRaise,            // the error is raised
  rmReconnect,        // the connection comes back, then the error is raised
  rmReconnectExecute  // the connection comes back and the operation runs again
};

// The statements that a dataset has besides its own.
enum class TStatementType : uint8_t {
  stQuery,
  stInsert,
  stUpdate,
  stDelete,
  stLock,
  stRefresh,
  stCustom,
  stRefreshQuick,
  stRefreshCheckDeleted,
  stBatchUpdate,
  stRecCount
};
constexpr int StatementTypeCount = 11;

// Components and providers tell directions apart by the same enumeration, with a spelling each.
using TParamType = TParamDirection;
constexpr TParamType ptUnknown = pdUnknown, ptInput = pdInput, ptOutput = pdOutput,
                     ptInputOutput = pdInputOutput, ptResult = pdResult;

enum TTransactionType : uint8_t {
  ttNative,
  ttMTS  // under the platform's transaction coordinator, which there is none of: it does not start
};

}  // namespace tervak
