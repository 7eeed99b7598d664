#pragma once

#include <array>

#include "tervak/components/conditions.h"
#include "tervak/components/dataset_options.h"
#include "tervak/components/dataset_service.h"
#include "tervak/components/encryption.h"
#include "tervak/components/smart_fetch.h"
#include "tervak/components/sql_statement.h"
#include "tervak/recordstore/mem_data_set.h"

namespace tervak {

class TDACursorField : public TField {  // a column of cursors
 public:
  TDACursorField() : TField(ftCursor) {}
  Variant Value() override;

 protected:
  void SetVarValue(const Variant& value) override;
};

// The rows of a SQL statement, fetched block by block into the record store.
//
//   query.SetConnection(&connection);
//   query.SetSQL(u"SELECT ENAME FROM EMP WHERE DEPTNO = :DEPT");
//   query.ParamByName(u"DEPT").SetAsInteger(10);
//   for (query.Open(); !query.Eof(); query.Next()) Print(query.FieldByName(u"ENAME").AsString());
//
// An open dataset uses its connection until all rows are fetched, a prepared one until it is unprepared.
class TCustomDADataSet : public TMemDataSet {
 public:
  explicit TCustomDADataSet(TComponent* owner = nullptr)
      : TMemDataSet(owner),
        Options(*this),
        Encryption(*this),
        SmartFetch(*this),
        FDataTypeMap(MakeDataTypeMap()) {}

  TCustomDAConnection* Connection() const { return FConnection; }
  void SetConnection(TCustomDAConnection* connection);
  virtual TDATransaction* GetTransaction() const { return FTransaction; }
  virtual void SetTransaction(TDATransaction* transaction);
  TDATransaction* UpdateTransaction() const { return FUpdateTransaction; }
  void SetUpdateTransaction(TDATransaction* transaction);

  // --- The statement
  TStrings& SQL() { return FCommand->SQL(); }
  void SetSQL(const String& text) { FCommand->SetSQL(text); }
  TDAParams& Params() const { return FCommand->Params(); }
  TDAParam& ParamByName(StringView name) const { return FCommand->ParamByName(name); }
  TDAParam* FindParam(StringView name) const { return FCommand->FindParam(name); }
  TMacros& Macros() { return FCommand->Macros(); }
  bool ParamCheck() const { return FCommand->ParamCheck(); }
  void SetParamCheck(bool value) { FCommand->SetParamCheck(value); }
  // Statements that go with it: stInsert, stUpdate, stDelete, stLock, stRefresh, stRecCount; null for others.
  TStrings* UpdateSQL(TStatementType type) { return FUpdateSQL[static_cast<size_t>(type)].get(); }

  void Prepare() override;
  void UnPrepare() override;
  // Opens it when the statement returns rows. Of array parameters only the first row is sent; ExecuteIters(n, 0)
  // sends n of them.
  void Execute() { ExecuteIters(1, 0); }
  virtual void ExecuteIters(int iters, int offset);
  bool IsQuery() const;  // the statement returns rows; known once it is prepared
  bool IsExecuting() const;
  bool IsAllFetched() const;
  virtual void BreakExec();                           // from any thread
  int RowsAffected() const { return FRowsAffected; }  // by the last execution; -1 = not known
  int GetRecordCount()
      override;  // what was fetched so far; with FetchAll or Options.QueryRecCount all of them

  // --- Settings
  // Rows a block, 1 to 65535. With the default a unidirectional dataset lets the server send ever more of them
  // at once, up to half a megabyte.
  int FetchRows() const { return FFetchRows; }
  void SetFetchRows(int value);
  bool FetchAll() const { return FIRecordSet ? FIRecordSet->FetchesAll() : FFetchAll; }  // at open
  virtual void SetFetchAll(bool value);
  bool UniDirectional() const { return FUniDirectional; }  // only forwards; one block is kept
  void SetUniDirectional(bool value);
  bool ReadOnly() const { return FReadOnly; }
  void SetReadOnly(bool value);
  bool AutoCommit() const { return FAutoCommit; }  // with the connection's
  void SetAutoCommit(bool value);
  // Execute returns before the end, and rows are fetched meanwhile. Who asks for one that has not come waits, as
  // Open does for the first ones.
  // ProcessMainQueue tells the end, so on other threads than the main one it is off.
  bool NonBlocking() const { return FICommand ? FICommand->NonBlocking() : FNonBlocking; }
  virtual void SetNonBlocking(bool value);
  const String& KeyFields() const { return FKeyFields; }
  virtual void SetKeyFields(const String& value);
  const String& UpdatingTable() const { return FUpdatingTable; }
  virtual void SetUpdatingTable(const String& value);
  TDAMapRules& DataTypeMap() { return *FDataTypeMap; }  // a change closes
  TDADataSetOptions Options;
  TDAEncryption Encryption;  // of fields, in the database
  TSmartFetch SmartFetch;    // records come in parts
  TDAConditions& Conditions() { return FConditions; }
  bool Debug = false;  // reports to the monitor

  // --- Changes. They go to the table of the query, by statements that the updater chooses (updater.h).
  TCustomDAUpdateSQL* UpdateObject() const { return FUpdateObject; }  // has the user's own statements
  void SetUpdateObject(TCustomDAUpdateSQL* object);
  TLockMode LockMode = lmNone;
  TCheckMode CheckMode = cmException;
  int RefreshOptions = 0;  // TRefreshOption: when a record is read again
  // The statement that writes a record returns what the database made of it: keys from a trigger or an identity
  // column, for one. They are empty until then, so Options.SetRequiredFields(false) goes with it. Keys from a
  // sequence need only the specific option KeySequence, and KeyFields.
  bool DMLRefresh = false;
  // When one fails, those before it stay stored. When a procedure commits by itself and the application rolls back
  // later, what was applied before waits again and may be sent twice; only inserted rows that are still there as they
  // were sent are known to be stored.
  void ApplyUpdates(int kinds) override;
  using TMemDataSet::ApplyUpdates;
  void SettleStoredInserts();  // behind a rollback: those that had been committed before
  void RefreshRecord();        // reads the current record again
  void Lock();  // locks it until the transaction ends; without one, until an edit or the dataset ends
  void RefreshQuick(bool checkDeleted);
  // Around the statements that write and read records; `params` have their values.
  THandler<void(TCustomDADataSet&, TStatementTypes, TDAParams&params)> BeforeUpdateExecute,
      AfterUpdateExecute;

  // --- The text's clauses. Conditions and lists are SQL.
  const String& FilterSQL() const { return FFilterSQL; }  // an additional condition
  virtual void SetFilterSQL(const String& value);
  virtual String GetFinalSQL();
  String BaseSQL();  // without the conditions that were added
  virtual String GetFrom(const String& sql) const;
  virtual String GetWhere(const String& sql) const;
  virtual String AddWhereCondition(const String& sql, const String& condition) const;
  virtual String DeleteWhereCondition(const String& sql) const;
  virtual String GetOrderBy(const String& sql) const;
  virtual String SetOrderBy(const String& sql, const String& fields) const;
  void AppendWhere(const String& condition);

  // --- Events
  THandler<void(TCustomDADataSet&)> BeforeExecute, AfterFetch;
  THandler<void(TCustomDADataSet&, bool result)> AfterExecute;
  THandler<void(TCustomDADataSet&, bool& cancel)> BeforeFetch;  // cancel ends the fetch

  void SetFiltered(bool value) override;
  void SetIndexFieldNames(const String& value) override;
  bool GetFieldData(TField& field, void* buffer, uint16_t& length) override;
  void GetDetailLinkFields(std::vector<TField*>& master, std::vector<TField*>& detail) override;
  std::unique_ptr<TStream> CreateBlobStream(TField& field, TBlobStreamMode mode) override;
  void Assign(const TPersistent& source) override;

  // --- For components that drive datasets of any kind and know only their fields
  // Runs a text whose parameters are "?", in the order of `params`. Its rows go to `rows` when somebody wants
  // them. Returns the number of records it touched.
  int ExecuteStatement(const String& sql, const TDAParams& params, Own<TCustomDADataSet>* rows = nullptr);
  void TakeParams(const TDAParams& params);  // by their names, else by their places
  struct TOrder {
    String Fields, DescFields;  // ";" between them
  };
  TOrder DefaultOrder();  // the ORDER BY of the text
  // Writes a record of another dataset by the user's own statements. False: there are none, and the fields of
  // `delta` that identify a record are marked.
  bool UpdateRecord(TUpdateKind kind, TDataSet& delta);
  void StartUpdates();  // a transaction for several of them, with AutoCommit
  void EndUpdates(bool commit);

  // --- For statements, services and the layers above
  virtual TCustomDAConnection* UsedConnection() const { return FConnection; }
  virtual TDATransaction* GetUsedTransaction() const;
  virtual TDATransaction* GetUsedUpdateTransaction() const;
  TCRRecordSet* RecordSet() const { return FIRecordSet; }  // null until it has a connection
  TCRCommand* Command() const { return FCommand->ReadAddedLines(), FICommand; }
  TCustomDASQL& Statement() const { return *FCommand; }
  TDADataSetService* Service() const { return static_cast<TDADataSetService*>(DataSetService()); }
  const TSQLInfo& GetSQLInfo() const;
  void CheckRecordSet();  // makes one of the connection's class
  void CreateData() override;
  void SetData(Own<TData> data) override;
  virtual TCRCursor* GetCursor() const { return FICommand ? FICommand->GetCursor() : nullptr; }
  virtual void SetCursor(TCRCursor* cursor);  // the rows come from it

  TImplicitUse BeginUse();  // of the connection and the transaction, with a record set for them
  void CheckConnection();   // the same without a use
  virtual void ConnectChange(bool close);
  void StatementChanged(bool byApplication, bool keepBaseSQL);  // the text is about to be another one
  void ResetSQL();
  void DescribeAgain();  // at the next open, though prepared: the fields may be others
  void ScanMacros();
  bool MonitorSuppressed = false;
  TSQLMonitorClass Monitor() const;
  bool Requerying() const { return FRequerying; }  // the rows that it has do not count any more

  String KeyFieldNames();  // ";" between them
  String TableName();      // that changes would go to
  TField* GetFieldByDesc(const TFieldDesc& desc);
  int GetFieldNo(const String& name) const;  // of the record set's field
  const TFieldTypeMap& GetFieldTypeMap() const override;
  virtual TSQLParserClass GetParserClass() const { return &TSQLParser::Class; }

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  void Notification(TComponent* component, TOperation operation) override;

  virtual Own<TCustomDASQL> CreateInternalSQL() { return New<TCustomDASQL>(); }
  TDataSetServiceClass GetDataSetServiceClass() const override;
  virtual void ConnectionBegun() {}  // an error gives the use back

  // Opening: OpenCursor asks the server, InternalOpen makes the fields.
  void OpenCursor(bool infoOnly) override;
  void CloseCursor() override;
  void InternalOpen() override;
  void InternalClose() override;
  void DoAfterOpen() override;
  virtual void ExecCommand(int iters, int offset);
  void PushSettings();  // to a record set
  virtual void DoBeforeExecute();
  virtual void DoAfterExecute(bool result);  // of the command
  virtual void DoBeforeFetch(bool& cancel);
  virtual void DoAfterFetch();

  void InternalRefresh() override;
  void DataReopen() override;
  bool SetMasterParams(TField* changed);
  bool UpdateLocalMDLinks(TField* changed) override { return SetMasterParams(changed); }
  bool IsLocalMasterDetail() override { return Options.LocalMasterDetail() && HasLocalMDFields(); }
  void DoDetailTimer() override;
  void RefreshDetail() override;
  String ExtractFieldName(StringView names, size_t& position) override;

  void ValueFailed(Exception& error) override;
  bool GetCanModify() override;
  void InternalEdit() override;
  void InternalInsert() override;
  void InternalDelete() override;
  void InternalPost() override;
  void InternalCancel() override;
  void SetDefaultExpressionValues() override;
  void SetStateFieldValue(TDataSetState state, TField& field, const Variant& value) override;
  TFieldTypeInfo GetFieldTypeInfo(TFieldDesc& desc) override;
  TFieldClass GetFieldClassByDataType(TFieldType type, TDataTypeCode dataType) override;

 private:
  friend class TDADataSetOptions;
  friend class TDAEncryption;
  friend class TDADataSetUpdater;
  friend class TSmartFetch;
  struct TRecordKey;
  struct TSetting;
  static const TSetting Settings[];

  Own<TDAMapRules> MakeDataTypeMap();
  TDADataSetUpdater& Updater();
  bool BelongsToMaster();
  template <class F>
  void WhileLocked(F step);
  void DoConnectionEvent(bool connecting);
  void CheckConnectable() const;
  void UseTransaction(TCRTransaction* transaction);
  void PrepareExecution();
  int AskRecordCount();
  void EndExecution();
  template <class F>
  void TakeResults(F&& take);
  void DoAfterExecFetch(bool result);
  void CommitImplicit();
  void Requery(TRecordKey* key = nullptr);  // `key`: takes that of the record before
  TRecordKey GetCurrentKey();
  bool LocateKey(const TRecordKey& key);

  TCustomDAConnection* FConnection = nullptr;
  TDATransaction* FTransaction = nullptr;
  TDATransaction* FUpdateTransaction = nullptr;
  Own<TCustomDASQL> FCommand;
  TCRRecordSet* FIRecordSet = nullptr;  // the store
  TCRCommand* FICommand = nullptr;      // of the store
  Own<TDAMapRules> FDataTypeMap;
  Made<TDAConditions> FConditions{*this};
  std::array<std::unique_ptr<TStrings>, StatementTypeCount> FUpdateSQL;
  TCustomDAUpdateSQL* FUpdateObject = nullptr;
  // While any of these lasts, a connection in disconnected mode stays connected.
  TImplicitUse FPrepareUse;  // Prepare to UnPrepare
  TImplicitUse FCursorUse;   // Open until all rows are fetched, at the latest Close, which also ends the next
  TImplicitUse FEditUse;     // a locked record: the begin of the edit until Post or Cancel is through
  TImplicitUse FExecuteUse;  // Execute until it is through, also in the background
  bool FInExecute = false;   // so an execution that ends now did not run in the background
  bool FControlsWait = false;  // for the end of one that does

  // What the application has set; stores and commands get it when they are made (Settings). What these make of
  // it (no FetchAll with UniDirectional) is asked of them.
  int FFetchRows = kDefaultFetchRows;
  bool FFetchAll = false, FUniDirectional = false, FReadOnly = false, FAutoCommit = true,
       FNonBlocking = false;
  String FKeyFields, FUpdatingTable, FFilterSQL;
  String FBaseSQL;  // the text before conditions were added; empty = none were
  String FKeyFieldsCache, FOpenTableName;
  int FRowsAffected = -1;
  int FRecordCountTotal = 0;  // asked for at open
  bool FRequerying = false;
  bool FKeepBaseSQL = false;    // the text is being changed from it
  bool FMonitorLocked = false;  // an execution reports itself
};

}  // namespace tervak
