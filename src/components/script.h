// Runs a script: many statements in one text.
//
//   script.SetSQL(u"insert into t values (1); commit;");
//   script.Execute();
//
// Or reads it first: GetStatements() gives the statements with their places, to be run one by one. What need not
// fit into memory is read as it runs:
//
//   const TTextFile file(name);
//   script.Open(file.Input());
//   script.Execute();
//
// A script works in one session. When that is lost, or a CONNECT is refused, its statements fail until its next
// CONNECT: a new session would lack what they rely on.
#pragma once

#include <atomic>

#include "tervak/components/dataset.h"
#include "tervak/components/script_processor.h"

namespace tervak {

enum TErrorAction : uint8_t {
  eaAbort,      // the script ends without an error
  eaFail,       // the error is raised
  eaException,  // the application's handler gets it and the script goes on; without one it is raised
  eaContinue
};

class TDAStatement : public TCollectionItem {
 public:
  using TCollectionItem::TCollectionItem;

  String GetSQL() const;
  void Execute();
  TDAScript& Script() const;

  int StatementType = 0;
  bool Omit = false;  // not run
  TStatementPlace Place;
  std::shared_ptr<TDAParams> Params;  // values for its parameters, or null
};

// Made from the script's text, and gone when that changes.
class TDAStatements : public TCollection {
 public:
  TDAStatements(TDAScript& script, String text);
  TDAStatement& GetItem(int index) const {
    return static_cast<TDAStatement&>(*Item(static_cast<size_t>(index)));
  }
  TDAScript& Script() const { return FScript; }
  const String& Text() const { return FText; }

 private:
  TDAScript& FScript;
  const String FText;
};

class TDAScript : public TComponent {
 public:
  explicit TDAScript(TComponent* owner = nullptr) : TComponent(owner) {}

  // A change stops a running script after its present statement.
  TStrings& SQL() { return FSQL; }
  void SetSQL(const String& text);  // equal text changes nothing
  TMacros& Macros() { return FMacros; }
  const String& Delimiter() const { return FDelimiter; }
  void SetDelimiter(const String& value) { FDelimiter = value; }

  TCustomDAConnection* Connection() const { return FCommand->Connection(); }
  void SetConnection(TCustomDAConnection* connection) { FCommand->SetConnection(connection); }
  TDATransaction* Transaction() const { return FCommand->Transaction(); }
  void SetTransaction(TDATransaction* transaction) { FCommand->SetTransaction(transaction); }
  TCustomDADataSet* DataSet() const { return FDataSet; }  // runs the statements, when there is one
  void SetDataSet(TCustomDADataSet* dataSet);
  bool AutoCommit() const { return FCommand->AutoCommit(); }
  void SetAutoCommit(bool value) { FCommand->SetAutoCommit(value); }
  bool Debug() const { return FCommand->Debug; }  // reports to the monitor
  void SetDebug(bool value) { FCommand->Debug = value; }
  bool ScanParams = true;     // off: ":name" in statements is plain text
  bool NoPreconnect = false;  // the script does not keep the connection open while it runs

  // Handlers may change or stop the script.
  THandler<void(TDAScript&, String& sql, bool& omit)> BeforeExecute;
  THandler<void(TDAScript&, const String& sql)> AfterExecute;
  THandler<void(TDAScript&, Exception&, const String& sql, TErrorAction&)> OnError;

  // The next run, or ReadNext, takes this script in place of SQL, up to its end.
  void Open(TParserInput script);
  bool ReadNext(TScriptStatement& statement);  // False behind the last
  void Run(const TScriptStatement& statement);

  void Execute();
  bool ExecuteNext();              // one statement; False when there was none, or the script is to stop
  void BreakExec();                // from any thread; the present statement ends first
  TDAStatements& GetStatements();  // needs no connection where the provider is known
  int RowsAffected() const { return FRowsAffected; }  // by all statements of the last run

  const TStatementPlace& Place() const { return FPlace; }  // of the present statement
  int64_t ErrorOffset() const { return FErrorOffset; }     // where the statement that failed last begins

  virtual TCustomDAConnection* UsedConnection() const;
  void CheckSession() const;                               // raises when the script has lost its session
  void ChangeSession(const std::function<void()>& logon);  // for a CONNECT

 protected:
  void AfterConstruction() override;
  void Notification(TComponent* component, TOperation operation) override;
  void AssignTo(TPersistent& target) const override;

  virtual TDAScriptProcessorClass GetProcessorClass() const = 0;
  virtual Own<TCustomDASQL> CreateCommand() { return New<TCustomDASQL>(); }

 private:
  friend class TDAScriptProcessor;
  friend class TDAStatement;
  struct TRun;

  std::shared_ptr<TDAScriptProcessor> Processor();  // of the class that is now the right one
  void ExecuteStatement(const String& sql, const TDAParams* params);
  // Runs a statement or command; its error is dealt with as OnError says. False: the script is to stop.
  bool Guard(const String& sql, const std::function<void()>& body);
  void SQLChanged();
  void BeginSession();
  void GoTo(const TStatementPlace& place);  // of the statement that runs now

  TStrings FSQL;
  Made<TMacros> FMacros{this};
  String FDelimiter = u";";
  Own<TCustomDASQL> FCommand;
  TCustomDADataSet* FDataSet = nullptr;
  TDAScriptProcessorClass FProcessorClass;
  std::shared_ptr<TDAScriptProcessor> FProcessor;
  Own<TDAStatements> FStatements;
  TRun* FRun = nullptr;
  static constexpr int64_t kNoRun = INT64_MAX;
  int64_t FRunPos = kNoRun;  // where the run's last statement began
  int FLostSessions = 0;     // of the connection when the run began, or its last CONNECT
  bool FRefused = false;     // the last CONNECT
  TStatementPlace FPlace;
  int64_t FErrorOffset = 0;
  int FRowsAffected = 0;
  std::atomic<bool> FBreak = false;
  TCriticalSection FLock;  // held while a statement is read and runs
};

}  // namespace tervak
