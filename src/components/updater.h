#pragma once

#include <array>
#include <optional>

#include "tervak/components/da_types.h"
#include "tervak/recordstore/data.h"
#include "tervak/recordstore/data_set_service.h"

namespace tervak {

struct TSentRecord;

// Writes changes of a dataset's records to the database, locks records there, and reads them again.
//
// The statement is the first that there is: an object or a text of the dataset's UpdateObject, the dataset's
// own update SQL, what the generator writes. A parameter of the user's texts takes the value of the field
// with its name; OLD_ in front asks for the value from before the change, MAS_ for the master's, and a number
// names the field by its place.
class TDADataSetUpdater : public TDataSetUpdater {
 public:
  explicit TDADataSetUpdater(TDataSetService& service);

  // --- Called by the store
  bool PerformAppend() override;
  bool PerformDelete() override;
  bool PerformUpdate() override;
  bool PerformLock() override;    // a cached change was taken back
  bool PerformUnLock() override;  // cached changes were applied
  bool IsBatchUpdate() override;
  bool NeedFlushBatch() override;
  void FlushBatch() override;

  // --- Called by the dataset around its edits
  virtual void PrepareAppend() {}  // may give the new record values
  void PrepareEdit();
  void PrepareDelete();
  void UnlockOnCancel();
  void EditEnded();  // it was posted, perhaps without a word to the database
  virtual bool KeepConnectionOnInsert() const { return false; }  // until the record is posted or cancelled
  virtual bool KeepConnectionOnEdit() const { return false; }

  void LockRecord();    // a failure leaves no lock
  void UnlockRecord();  // what was done since stays
  void RefreshRecord();
  // Brings what the database has of the records into the dataset. `checkDeleted`: those that it no longer has
  // go.
  void RefreshQuick(bool checkDeleted);

  // Runs the statement for the current record; an empty text leaves its choice to the rules above. False:
  // there is none.
  virtual bool PerformSQL(const String& sql, TStatementTypes types);
  // Runs the user's statement with the values of another dataset's record. False: there is none.
  bool ExecuteUserSQL(TStatementType type, TDataSet& delta);
  // The dataset that runs statements of a type, closed and with the settings of this moment.
  TCustomDADataSet& GetStatement(TStatementType type);
  void UnPrepareStatements();
  // The keys of several records, for the parameters that the generator wrote for them.
  void AssignRecordKeys(TDAParams& params, const TDAParamsInfo& info, const std::vector<uint8_t*>& records);
  size_t CountStored(const std::vector<TSentRecord>& records);  // how many the database has
  // The default value of a column, when it needs no question to the database.
  virtual std::optional<Variant> GetDefaultExpressionValue(const String&) { return std::nullopt; }
  // Whether the record that was posted is in the dataset's result no more, as its refresh has told.
  bool TakeHasLeft() { return std::exchange(FHasLeft, false); }

 protected:
  void BeforeDestruction() noexcept override;

  struct TRequest {
    TStatementTypes Types;
    TComponent* Statement = nullptr;   // a dataset or a TCustomDASQL
    TCustomDADataSet* Rows = nullptr;  // the statement, when it is a dataset
    TDAParamsInfo Params = {};         // of a generated text
    bool IsOwn = false;                // no component of the user's
    bool IsGenerated = false;
    bool IsCollected = false;  // goes into the batch instead of to the server
  };
  virtual void SetStatementOptions(TCustomDADataSet& /*statement*/, bool /*isGenerated*/) {}
  virtual void Execute(TRequest& request);
  virtual void SetDefaultParamType(TDAParam& param) const;  // of a parameter of the user's text
  virtual String GetBatchSQL(const String& text) const { return text; }
  // Goes behind a statement in a batch, which fails as a whole unless that has met one row.
  virtual String GetBatchCheck() const { return {}; }
  // When the statement gave it.
  virtual std::optional<Variant> GetIdentityValue(TRequest&) { return std::nullopt; }
  bool BatchOnlyChangesRows() const { return FBatchOnlyChangesRows; }  // its statements may be the user's
  bool NeedReturnParams() const;
  void SetIdentityField(const Variant& value);
  uint8_t* ChangedRecord() const;  // that is being posted or applied; null when there is none
  TCRRecordSet& RecordSet() const;
  TDASQLGenerator& Generator() const;

  TCustomDADataSet& FDADataSet;

 private:
  class TEndStatement;
  class TTrial;
  struct TRecordLock {
    std::shared_ptr<TDATransaction*> Transaction;  // null: there is no lock; it points to null: it has ended
    bool HasSavepoint = false;                     // else the transaction was started for it
    bool IsFirst = true;                           // of its dataset's in the transaction
    std::optional<uint64_t> Calls;                 // of the session, when it was taken
    int LostSessions = 0;                          // of the connection
    TDATransaction* Holder() const { return Transaction ? *Transaction : nullptr; }
  };

  // --- Statements
  String GetUserText(TStatementType type) const;
  String GetUserSQL(TStatementType type);
  bool ChooseStatement(TRequest& request, const String& sql, bool mayGenerate = true);
  void SetParams(TRequest& request, TDAParams& params);
  void SetParam(const TRequest& request, TDAParam& param);
  void AssignValue(TDAParam& param, TFieldDesc& field, uint8_t* record, bool oldValue);
  void AssignField(const TRequest& request, TDAParam& param, TFieldDesc& field, bool oldValue);
  struct TFieldOfParam {
    TFieldDesc* Field = nullptr;
    TField* Master = nullptr;
    bool Old = false;
  };
  TFieldOfParam FindField(const String& paramName) const;
  void CheckRowCount(const TRequest& request, int count) const;
  bool FindsOneRow();
  bool MayBeRefused(TStatementType type);
  bool RefreshesAfter(TStatementType type) const;
  void PerformUpdateOrDelete(TStatementType type);
  void Write(TStatementType type);
  void WriteBehindLock(TStatementType type);
  void RefreshAfterPost();
  void Collect(const TRequest& request, TDAParams& params, const String& text, bool isChange);

  // --- Values from the database
  bool TakesParams(const TRequest& request) const;
  TFieldDesc* FieldToTake(const TRequest& request, const TDAParam& param) const;  // null when it gives none
  void TakeParams(const TRequest& request, TDAParams& params);
  void TakeParam(TDAParam& param, TFieldDesc& field, uint8_t* record);
  void TakeBatchParams(TDAParams& params);
  void TakeResult(const TRequest& request);
  void CopyRow(const TRequest& request, uint8_t* record);
  void ForgetLockedValues();
  void CompareRow(TCustomDADataSet& row);
  void PutObject(TFieldDesc& field, uint8_t* record, TSharedObject* object, bool isNull);
  void RemoveDeleted(TCustomDADataSet& rows);
  void TakeRows(const TRequest& request);

  // --- Locks
  String LockSavepoint() const;
  bool IsNewest(const TRecordLock& lock) const;  // nobody has asked the server for anything since
  TRecordLock TakeLock(TStatementTypes statements);
  void UndoLock(TRecordLock& lock);
  void LockForEdit(TStatementTypes statements);
  void FreeNewest(TRecordLock& lock);
  void EndLock(TRecordLock lock);
  bool IsLockLost() const;
  bool IsLockNeeded(bool isEditing);
  bool HasWaitingChange();
  bool RefreshesByLock();
  void LockAgain();
  void UnlockOnPost();
  void EndCachedLock();

  struct TStatement {
    Own<TCustomDADataSet> DataSet;
    String Text;  // that it has
  };
  std::array<TStatement, StatementTypeCount> FStatements;
  TRecordLock FLock;         // the newest; its transaction holds those of other cached changes, too
  bool FHasWritten = false;  // since the first of them
  // Fields of the edited record that took their values from the newest lock.
  std::vector<TFieldDesc*> FReadByLock;
  String FBatchText;
  Own<TDAParams> FBatchParams;
  struct TBatchReturn {  // a value that the batch gives back
    int Param;
    TFieldDesc* Field;
    TRecBookmark Record;
  };
  std::vector<TBatchReturn> FBatchReturns;
  int FBatchCount = 0;
  bool FBatchOnlyChangesRows = true;
  bool FMayLeave = false, FHasLeft = false;
};

}  // namespace tervak
