#pragma once

#include "tervak/oracle/oci_connection.h"
#include "tervak/oracle/ora_cursor.h"
#include "tervak/oracle/ora_param_desc.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

class TOCIChangeNotification;
class TOCIFieldDesc;

enum TOraStmtCode : int {  // the server's function codes
  scUnknown = 0,
  scInsert = 3,
  scSelect = 4,
  scUpdate = 5,
  scDelete = 9,
  scExplain = 27,
  scBlock = 34
};

struct TOCICommandOptions {
  int CommandTimeout = 0;  // seconds, for each server call
  bool NonBlocking = false;
  bool FieldsAsString = false, RawAsString = false, NumberAsString = false, TimeStampAsString = false;
  bool LocalTimeOffset = false;
  bool UseDefaultDataTypes = false;  // the connection's options for numbers do not count
  bool CacheLobs = true;
  bool TemporaryLobUpdate = false;  // LOB values are written before the statement runs
  bool StoreRowId = false;
  bool StatementCache = false;
  bool CheckParamHasDefault = true;
  bool ProcNamedParams = false;
  int PrefetchLobSize = 0;
  TNumberPrecisions Precisions{-1, -1, -1, -1, -1, 0, -1, 0};  // -1: the connection's
};

// A statement on the server. The record set drives a query through the operations further down.
class TOCICommand : public TCRCommand {
 public:
  static const TCRCommandClass::Record Class;

  TSQLParserClass GetParserClass() const override;
  Own<TSQLInfo> CreateSQLInfo() const override;
  Own<TCRMapRules> CreateMapRules() const override;
  void SetConnection(TCRConnection* connection) override;
  TOCIConnection& Connection() const { return *static_cast<TOCIConnection*>(FConnection); }

  String ParseSQL(const String& sql, TParamDescs* params, const String& renamePrefix = {}) override;
  void ParseSQLType() override;
  String CreateProcCall(const String& name, bool needDescribe, bool isQuery) override;
  bool ForceCreateSPParams() const override { return !FOptions.ProcNamedParams; }

  void Prepare() override;
  void Unprepare() override;
  bool GetPrepared() const override { return GetCursorState() > csParsed; }
  void Execute(int iters = 1, int offset = 0) override;
  void ExecuteBatch(int iters, int offset = 0) override;
  // Only the main thread can be told of the end.
  bool NonBlocking() const override { return FOptions.NonBlocking && IsMainThread(); }
  int RowsProcessed() const override { return FFetchedRows > 0 ? FFetchedRows : FRowsProcessed; }
  void Close() override;
  bool BreakExec() override;
  bool BreakValueRead();  // of its session; from any thread. False: no LOB is read

  TCursorState GetCursorState() const override { return FCursorRef->State; }
  void SetCursorState(TCursorState state) override { FCursorRef->State = state; }
  TOraCursor* GetCursor() override { return FCursorRef.Get(); }
  void SetCursor(TCRCursor* cursor) override;  // null: back to its own
  // The next result of a block that returned several: implicit ones first, then REF CURSORs. Null at the end.
  TOraCursor* GetNextCursor();
  std::vector<TOraCursor*> GetResultCursors() const;                       // all of them, in this order
  bool SessionEnded() const { return FSvcCtx && !FSvcCtx->hOCISvcCtx(); }  // that it was prepared in
  bool NativeCursor() const { return FCursorRef == FCursor; }
  bool RowsReturn() const {
    return FSQLType == scSelect || (!NativeCursor() && GetCursorState() > csExecuting);
  }

  bool IsAllowedArrayType(TDataTypeCode dataType) const override;
  bool SetProp(int propId, const Variant& value) override;
  bool GetProp(int propId, Variant& value) override;
  const TOCICommandOptions& Options() const { return FOptions; }
  int GetSQLType() const { return FLastSQLType; }        // outlives the statement
  TOCIChangeNotification* ChangeNotification = nullptr;  // not owned; hears of changes to what a query gave
  bool IsInternal = false;       // for the connection's own statements, which leave nothing to commit
  bool OnlyChangesRows = false;  // a block of INSERT, UPDATE and DELETE, which cannot end the transaction
  String GetRowId();             // of the row that the last execution touched
  TOraParamDesc& Param(int index) const { return static_cast<TOraParamDesc&>(Params[index]); }

  // --- For the record set
  void BindParams(int iters = 1, int offset = 0);
  void Exec(int iters = 1, int offset = 0);  // a query runs, but fetches nothing
  // The call alone: of a query with the first `rows`, else with rows up to there of the parameters' arrays.
  // OCI_SUCCESS or OCI_NO_DATA.
  int32_t InternalExecute(uint32_t mode, int rows, int offset = 0);
  // Where a column's values go: of the first row, and the bytes to the next rows.
  void DefineData(TOCIFieldDesc& field, void* value, int16_t* indicator, uint16_t* length, int valueSkip,
                  int indicatorSkip, int lengthSkip);
  void DefineDynamic(TOCIFieldDesc& field, void* context, TOCIDefineCallback callback, uint16_t charset);
  // The rows that came. A statement that is only prepared is executed with it. At the end the state is
  // csFetched; an error closes the command.
  int InternalFetch(int rows);
  // Of a scrollable cursor, which stays open at the end. Positions count from 1.
  int FetchAt(int position, int rows);  // the rows that came
  int FetchLast();                      // the number of the last row, which comes as the only one
  void InternalCancel();
  void Check(const TOCIResult& result);
  TOCISvcCtx& SvcCtx() const { return *FSvcCtx; }

  // --- Types. Both raise "Data type is not supported" for what they do not know.
  static uint16_t GetOraType(TDataTypeCode dataType, TDataTypeCode subDataType);
  // Of a described column, when no rule says otherwise. `length` is the precision of a number.
  TDataTypeCode GetDataType(uint16_t dbType, int length, int scale, bool longStrings) const;
  TNumberPrecisions GetPrecisions() const;

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  Own<TParamDesc> CreateParamDesc() const override { return New<TOraParamDesc>(); }
  bool IsValidBatchSQL() override { return true; }
  void CreateBatchCommand() override {}
  void InternalExecuteBatch(int iters, int offset) override { ExecuteBody(iters, offset); }
  bool NeedBatchSavepoint() const override { return FAutoCommit; }

 private:
  void CheckSession() const;
  bool CallFetch(int rows, uint16_t orientation, int offset);  // false at the end
  void CheckActive() const;
  void StopExecution();
  // Values call the server themselves, and the connection's owner must hear of their errors, too.
  void WithValues(const std::function<void()>& work);
  void SetRunning(Ref<TOCISvcCtx> svcCtx, bool isInCall);
  template <class F>
  TOCIResult BreakableCall(F&& call) {
    return Connection().CallWithTimeout(*FSvcCtx, FOptions.CommandTimeout, [&] {
      SetRunning(FSvcCtx, true);
      const Finally end([&] { SetRunning(FSvcCtx, false); });
      return call();
    });
  }
  void Run(std::function<void()> body);  // here or in the background
  void ExecuteBody(int iters, int offset);
  void EndExecute(const Exception* error);
  void DescribeProcParams(const String& name, int overload);  // fills Params; of several, the first is 1
  void SetProcParamObject(TOraParamDesc& param, const String& owner, const String& typeName) const;
  void SetProcParamType(TOraParamDesc& param, int code, int length, int precision, int scale) const;
  template <class T = uint32_t>
  T GetAttr(uint32_t attribute);
  TOCIResult SetAttr(OCIHandle handle, uint32_t type, uint32_t attribute, uint32_t value);

  TDataTypeCode GetNumberDataType(int precision, int scale) const;
  bool NeedBindParam(const TOraParamDesc& param) const;
  void BindParam(TOraParamDesc& param, int iters, int offset);
  void SetCharset(OCIHandle handle, uint32_t type, uint16_t charset, bool national);
  TOraParamDesc& ParamByHandle(OCIHandle bind) const;
  static int32_t InBindCallback(void* context, OCIHandle bind, uint32_t iteration, uint32_t index,
                                void** buffer, uint32_t* length, uint8_t* piece, void** indicator);
  static int32_t OutBindCallback(void* context, OCIHandle bind, uint32_t iteration, uint32_t index,
                                 void** buffer, uint32_t** length, uint8_t* piece, void** indicator,
                                 uint16_t** returnCode);

  bool IsWrittenBefore(const TOraParamDesc& param) const;
  bool PrepareLobParams();  // whether there are any that are written after the statement
  bool IsDml() const { return FSQLType == scInsert || FSQLType == scUpdate || FSQLType == scDelete; }
  void FinishParams();  // reads outputs, and writes the LOBs that wait for their locators
  void RollbackSession();
  void InitResultSets();
  void ReleaseResultSets() noexcept;

  TOCICommandOptions FOptions;
  Ref<TOCISvcCtx> FSvcCtx;       // while prepared
  std::mutex FBreakLock;         // of the next two, which others read to break off a call
  Ref<TOCISvcCtx> FLastSession;  // where it made its last call, unless the connection has changed
  bool FInCall = false;
  Ref<TOraCursor> FCursor;     // its own
  Ref<TOraCursor> FCursorRef;  // the one in use
  std::vector<Ref<TOraCursor>> FResultSets;
  Own<TExecThread> FExecThread;
  int FSQLType = scUnknown, FLastSQLType = scUnknown;
  int FRowsProcessed = 0;
  int FFetchedRows = 0;  // since the execution
  int FErrorOffset = 0;  // in the text that was sent
  String FRowId;
  uint64_t FNullBuf = 0;  // with the indicator: a null of unknown type
  int16_t FNullIndicator = -1;
};

}  // namespace tervak
