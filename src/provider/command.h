#pragma once

#include "tervak/provider/param_desc.h"
#include "tervak/provider/sql_info.h"
#include "tervak/runtime/handler.h"
#include "tervak/typemap/map_rules.h"

namespace tervak {

// Kinds of statements. A provider may use further codes.
enum TSQLType : uint8_t {
  stUndetected = 0,
  stOther = 1,
  stSelect = 2,  // SELECT or WITH
  stExecute = 3,
  stInsert = 4,
  stUpdate = 5,
  stDelete = 6,
  stInsertReturning = 7,
  stUpdateReturning = 8,
  stSelectWithoutFrom = 12,
  stSelectInto = 13
};

class EDAError;
class TCRTransaction;

enum TCommandType : uint8_t { ctUnknown, ctNoRows, ctRows };

// A server cursor as a value of a parameter or field.
class TCRCursor : public TSharedObject {
 public:
  virtual bool CanFetch() = 0;
  virtual bool IsOpen() = 0;  // its rows are there, read or not, until it is closed
};

// What a command tells its user. Each may be empty.
struct TCommandHooks {
  THandler<void(bool success)> OnAfterExecute;
  THandler<void()> OnReadOutParams;  // the provider calls it when output values have arrived
};

// One SQL statement with its parameters. Used in this order: make (class from TCRConnection), SetConnection,
// SetTransaction, properties, SetSQL, fill the parameters, Prepare (optional), Execute or ExecuteBatch, read
// the output values, Close, Unprepare. One thread at a time.
//
// A provider writes the pure operations, and whatever else it does differently. The base parses ":name"
// placeholders, tells the kinds of statements apart and brackets a batch with a transaction or a savepoint.
class TCRCommand : public THeldObject, public TCommandHooks {
 public:
  virtual TSQLParserClass GetParserClass() const = 0;
  virtual Own<TSQLInfo> CreateSQLInfo() const { return std::make_unique<TSQLInfo>(GetParserClass()); }
  virtual Own<TCRMapRules> CreateMapRules() const = 0;

  virtual void SetConnection(TCRConnection* connection) { FConnection = connection; }  // null detaches
  TCRConnection* GetConnection() const { return FConnection; }
  virtual void SetTransaction(TCRTransaction*) {}
  const TSQLInfo& GetSQLInfo() const;  // the connection's, or its own without one

  virtual void SetSQL(const String& sql);
  void SetParsedSQL(const String& sql);  // goes to the server as it is; Params stay
  const String& GetSQL() const { return FSQL; }
  // Replaces ":name" placeholders and returns the text. With `params`, each becomes "?" and is recorded in
  // ParamsInfo, and with prParamCheck on `params` is filled anew, one entry an occurrence. Without `params`
  // a placeholder becomes prefix + name.
  virtual String ParseSQL(const String& sql, TParamDescs* params, const String& renamePrefix = {});
  virtual void ParseSQLType() { DetectSQLType(FinalSQL); }
  // Builds the call of a stored procedure from Params, which it describes first when asked to, and makes it
  // the command's SQL.
  virtual String CreateProcCall(const String& name, bool needDescribe, bool isQuery) = 0;
  virtual bool ForceCreateSPParams() const { return false; }

  virtual void Prepare() { SetCursorState(csPrepared); }
  virtual void Unprepare();
  virtual bool GetPrepared() const = 0;
  // Runs the statement with rows offset .. offset + iters - 1 of the parameters' arrays. Calls OnAfterExecute
  // with the outcome, once, and sets Executing meanwhile.
  virtual void Execute(int iters = 1, int offset = 0) = 0;
  // The same, for statements that may run as a batch. When it fails, the transaction is as it was before.
  virtual void ExecuteBatch(int iters, int offset = 0);
  void ExecuteRows(int iters, int offset);            // the one or the other, whichever the parameters need
  virtual bool NonBlocking() const { return false; }  // Execute returns before the end
  virtual int RowsProcessed() const { return 0; }     // by the last execution, or fetched since
  virtual void Close() {}
  virtual bool BreakExec() { return false; }  // from any thread; False: no call of it runs

  virtual TCursorState GetCursorState() const = 0;
  virtual void SetCursorState(TCursorState state) = 0;
  virtual TCRCursor* GetCursor() { return nullptr; }
  virtual void SetCursor(TCRCursor*) { RaiseNotSupported(); }

  // Raises an error of `session` that has waited while handlers ran. The connection's owner is asked now, unless a
  // handler has taken the command from it.
  [[noreturn]] void RaiseLate(EDAError& error, TCRConnection* session) const;

  virtual bool IsAllowedArrayType(TDataTypeCode dataType) const { return dataType <= dtWideMemo; }
  virtual TParamDesc& AddParam();

  virtual bool SetProp(int propId, const Variant& value);
  virtual bool GetProp(int propId, Variant& value);

  uint8_t GetCompressBlobMode() const { return FCompressBlobMode; }  // a TCompressBlobMode

  TComponent* Component = nullptr;  // named in error reports
  TParamDescs Params;
  TDAParamsInfo ParamsInfo;         // the placeholders of FinalSQL
  String FinalSQL;                  // what the provider prepares
  uint8_t SQLType = stUndetected;   // TSQLType or a code of the provider
  uint8_t CommandType = ctUnknown;  // set by the record set; outlives an Unprepare
  bool Executing = false;
  bool TrimFixedChar = false;  // trim fixed-length text values of parameters

 protected:
  virtual Own<TParamDesc> CreateParamDesc() const { return New<TParamDesc>(); }

  void FreedInUse() noexcept override;

  void DetectSQLType(const String& sql);
  virtual bool IsValidBatchSQL();

  // Batches. A provider that executes arrays itself overrides CreateBatchCommand (to do nothing) and
  // InternalExecuteBatch; the base runs each part through a command of the same class.
  void RunBatch(int iters, int offset);  // without a word to OnAfterExecute
  virtual void CreateBatchCommand();
  virtual void InternalExecuteBatch(int iters, int offset);
  virtual bool NeedBatchTransaction() const { return false; }
  virtual bool NeedBatchSavepoint() const { return false; }

  TCRConnection* FConnection = nullptr;
  String FSQL;
  bool FAutoCommit = false, FParamCheck = true, FQuoteNames = false;
  bool FEnableBCD = false, FEnableFMTBCD = false;
  uint8_t FCompressBlobMode = 0;
  Own<TCRCommand> FBatchCommand;
  TCRCommand* FOwnerCommand = nullptr;  // of a batch command

 private:
  void ParseParam(String& text, TSQLParser& parser, TParamDescs* params, const String& renamePrefix);
  mutable Own<TSQLInfo> FOwnSQLInfo;
};
using TCRCommandClass = ClassRef<TCRCommand>;

}  // namespace tervak
