// The small types of the data-access components.
#pragma once

#include "tervak/provider/param_desc.h"
#include "tervak/recordstore/compressed_blob.h"
#include "tervak/runtime/component.h"

namespace tervak {

class TCustomDAConnection;
class TCustomDADataSet;
class TCustomDASQL;
class TCustomDAUpdateSQL;
class TCREncryptor;
class TCRRecordSet;
class TDADataSetService;
class TDADataSetUpdater;
class TDAParam;
class TDAParams;
class TDASQLGenerator;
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

class TStatementTypes {  // a set
 public:
  constexpr TStatementTypes(TStatementType type) : FBits(1u << static_cast<int>(type)) {}
  constexpr bool Has(TStatementType type) const { return FBits >> static_cast<int>(type) & 1; }
  friend constexpr TStatementTypes operator|(TStatementTypes a, TStatementTypes b) {
    a.FBits |= b.FBits;
    return a;
  }

 private:
  unsigned FBits;
};
constexpr TStatementTypes operator|(TStatementType a, TStatementType b) {
  return TStatementTypes(a) | TStatementTypes(b);
}

// When a dataset locks the record that is about to change.
enum TLockMode : uint8_t {
  lmNone,
  // When its edit begins. Until the last such edit of the connection ends, its other changes wait for their commit,
  // too, and StartTransaction is refused.
  lmPessimistic,
  lmOptimistic  // when it is posted. Cached updates are not checked: the columns to compare go into KeyFields
};
// What a lock does with the values that the record has by then in the database.
enum TCheckMode : uint8_t {
  cmNone,
  cmException,  // other values than those that were read raise "Record was changed by another user"
  cmRefresh     // they replace those that the user did not change
};
enum TRefreshOption : uint8_t { roAfterInsert = 1, roAfterUpdate = 2, roBeforeEdit = 4 };  // flags

// Components and providers tell directions apart by the same enumeration, with a spelling each.
using TParamType = TParamDirection;
constexpr TParamType ptUnknown = pdUnknown, ptInput = pdInput, ptOutput = pdOutput,
                     ptInputOutput = pdInputOutput, ptResult = pdResult;

enum TTransactionType : uint8_t {
  ttNative,
  ttMTS  // under the platform's transaction coordinator, which there is none of: it does not start
};

}  // namespace tervak
