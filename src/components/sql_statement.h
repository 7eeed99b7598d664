#pragma once

#include "tervak/components/connection.h"
#include "tervak/components/macros.h"
#include "tervak/components/params.h"
#include "tervak/runtime/strings.h"

namespace tervak {

// A statement that returns no rows: text, macros, parameters and one provider command.
//
// Every dataset has one inside, which keeps its text and parameters; preparing and executing are then the
// dataset's, and the command is the one of its record set.
class TCustomDASQL : public TComponent {
 public:
  explicit TCustomDASQL(TComponent* owner = nullptr) : TComponent(owner) {}

  TCustomDAConnection* Connection() const { return FConnection; }
  void SetConnection(TCustomDAConnection* connection);
  TDATransaction* Transaction() const { return GetTransaction(); }
  virtual void SetTransaction(TDATransaction* transaction);
  TDATransaction* AssignedTransaction() const { return FTransaction; }

  // A new text brings its parameters with it; those with the names of old ones keep the values. A TDAParam& kept
  // from before dangles.
  TStrings& SQL() { return FSQL; }
  void SetSQL(const String& text);  // equal text changes nothing
  TDAParams& Params() const { return ReadAddedLines(), *FParams; }
  TDAParam& ParamByName(StringView name) const { return Params().ParamByName(name); }
  virtual TDAParam* FindParam(StringView name) const { return Params().FindParam(name); }
  TMacros& Macros() { return ReadAddedLines(), FMacros; }
  bool ParamCheck() const { return FParamCheck; }  // off: the list of parameters is the application's
  void SetParamCheck(bool value);

  bool Prepared() const { return FCommand && FCommand->GetPrepared(); }
  void Prepare();
  void UnPrepare();
  void Execute() { ExecuteIters(1, 0); }     // sends only the first row of array parameters
  void ExecuteIters(int iters, int offset);  // rows offset .. offset + iters - 1 of array parameters
  bool Executing() const { return FCommand && FCommand->Executing; }
  bool BreakExec();  // from any thread; False: no call of it runs
  int RowsAffected() const;

  bool AutoCommit() const { return FAutoCommit; }  // with the connection's
  void SetAutoCommit(bool value);
  // Execute returns before the end, which ProcessMainQueue tells; so on other threads than the main one it is off.
  bool NonBlocking() const { return FCommand ? FCommand->NonBlocking() : FNonBlocking; }
  void SetNonBlocking(bool value);
  bool Debug = false;  // reports to the monitor
  THandler<void(TCustomDASQL&)> BeforeExecute;
  THandler<void(TCustomDASQL&, bool result)> AfterExecute;

  // --- For datasets, scripts and the layers above
  TCustomDAConnection* UsedConnection() const;
  virtual TDATransaction* GetTransaction() const { return FTransaction; }
  virtual TDATransaction* GetUsedTransaction() const;
  virtual const TFieldTypeMap& GetFieldTypeMap() const;
  TCRCommand* Command() const { return ReadAddedLines(), FCommand; }
  void CheckCommand();                                    // makes one of the connection's class
  virtual void SetCommand(TCRCommand* command);           // not owned; null = none
  TCustomDADataSet* DataSet() const { return FDataSet; }  // whose inner statement this is
  void SetDataSet(TCustomDADataSet* dataSet) { FDataSet = dataSet; }
  // An execution prepares for itself, too, which is over with it.
  bool KeptPrepared() const { return Prepared() && (!Executing() || FPrepareUse.Connection()); }

  TImplicitUse BeginUse();  // of the connection and the transaction, with a command for them
  void CheckConnection();   // the same without a use
  virtual void ConnectChange(bool close);

  // Fills `params` with those of a text, and returns it as the provider would send it.
  virtual String DescribeParams(const String& text, TDAParams& params);
  Own<TDAParams> CreateParams() { return CreateParamsObject(); }  // an empty list of the right kind

  // Sets the text without a look at its parameters or macros.
  void SetSQLText(const String& text, bool disableParamScan, bool disableMacroScan);
  virtual String GetFinalSQL();  // trimmed, with macros expanded
  void UpdateCommandSQL();       // sends the final text to the command
  void ResetSQL();               // the final text changed, though SQL did not
  // Lines that are added one by one are read for parameters and macros together, when somebody asks for these or
  // uses the statement.
  void ReadAddedLines() const {
    if (FHasUnreadLines) const_cast<TCustomDASQL*>(this)->ReadText();
  }
  void ScanMacros(const String& sql);
  void RescanMacros();  // the text is read in another way now

  const String& StoredProcName() const { return FStoredProcName; }
  bool StoredProcIsQuery() const { return FStoredProcIsQuery; }
  // Makes the text a call of the procedure, whose parameters come from the database when asked for.
  virtual void InternalCreateProcCall(const String& name, bool needDescribe, bool isQuery = false);
  void CheckProcCall(int iters);
  void TakeProcCall(const TCustomDASQL& source);     // whose text it has already
  void ForgetProcCall() { FProcCallBuilt = false; }  // the text of the call is made anew
  virtual TDAParam* FindResultParam() const;

  // --- Between Params and the command's descriptions
  virtual void WriteParams(bool withValues);
  virtual void ReadOutParams();
  bool MonitorSuppressed = false;
  TSQLMonitorClass Monitor() const;  // to be told of this statement

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  void Notification(TComponent* component, TOperation operation) override;
  void AssignTo(TPersistent& target) const override;

  virtual Own<TDAParams> CreateParamsObject() { return New<TDAParams>(this); }
  virtual void ConnectionBegun() {}  // an error gives the use back
  virtual void InternalPrepare();
  virtual void InternalUnPrepare();
  virtual void InternalExecute(int iters, int offset);
  virtual void DoAfterExecute(bool result);

  // The text changed: it goes to the command and the parameters are made anew.
  virtual void SQLChanged();
  // While there is no command.
  virtual TSQLParserClass GetParserClass() const { return &TSQLParser::Class; }
  virtual void PushSettings();  // to a command
  bool NoParamScan() const { return FNoParamScan; }
  virtual bool NeedRecreateProcCall() const { return false; }  // before every execution
  virtual bool UnknownParamsAreOutput() const { return true; }
  bool MayReturn(const TDAParam& param, const TParamDesc& desc) const;  // a value
  virtual bool ConvertBlobParamEOL() const { return false; }

  virtual void AssignParamToDesc(TParamDesc& desc, TDAParam& param);       // type
  virtual void AssignParamValueToDesc(TParamDesc& desc, TDAParam& param);  // value
  virtual void AssignDescToParam(TDAParam& param, TParamDesc& desc);
  virtual void AssignDescValueToParam(TDAParam& param, TParamDesc& desc);
  virtual void FillParamsFromDescs(TDAParams& params, TParamDescs& descs);
  virtual void CreateParamsFromDescs() { FillParamsFromDescs(*FParams, FCommand->Params); }

 private:
  void SQLTextChanged();
  void ReadText();
  void MacroChanged(TMacro* macro);
  void ProcessSQLChange(bool scanMacros, bool keepBaseSQL);
  void SetStoredProcName(const String& name);
  void DoConnectionEvent(bool connecting);
  void UseTransaction(TCRTransaction* transaction);
  TFieldType BoundType(const TParamDesc& desc, const TDAParam& param) const;
  int GetParamSize(TParamDesc& desc, TDAParam& param);

  TCustomDAConnection* FConnection = nullptr;
  TDATransaction* FTransaction = nullptr;
  TCustomDADataSet* FDataSet = nullptr;
  TStrings FSQL;
  Own<TDAParams> FParams;
  Made<TMacros> FMacros{this, [this](TMacro* macro) { MacroChanged(macro); }};
  TCRCommand* FCommand = nullptr;
  Own<TCRCommand> FOwnCommand;  // unless a dataset has it
  TCRCommandClass FCommandClass;
  TImplicitUse FPrepareUse, FExecuteUse;
  bool FInExecute = false;       // so an execution that ends now did not run in the background
  std::vector<int> FBoundDescs;  // the description of each parameter at the last WriteParams
  int FIters = 1, FOffset = 0;
  String FStoredProcName;
  bool FStoredProcIsQuery = false, FProcCallBuilt = false;
  bool FParamCheck = true, FAutoCommit = false, FNonBlocking = false;
  size_t FLineCount = 0;            // at the last change of the text
  bool FHasUnreadLines = false;     // see ReadAddedLines
  bool FHasMacros = true;           // the text was set with a look at them
  bool FSQLPending = false;         // the command does not have the text yet
  bool FInternalSQLChange = false;  // the call of a procedure is being set
  bool FNoMacroScan = false, FNoParamScan = false, FScanningMacros = false;
};

}  // namespace tervak
