// A provider without a database, for tests. Statements are answered from a table of canned results,
// everything that reaches the "server" is written down, and any step of it can be made to fail.
//
//   fake::TServer server;                       // one at a time; its connections must end before it
//   server.Results[u"SELECT * FROM EMP"] = {{{u"ID", dtInt32}, {u"NAME", dtString, 20}}, {{1, u"KING"}}};
//   server.Fail(u"commit", {.Code = 3113, .Fatal = true});
//   Own<TCRConnection> connection = fake::ConnectionClass().Make();
#pragma once

#include <map>

#include "tervak/provider/metadata.h"
#include "tervak/runtime/threads.h"

namespace tervak::fake {

class TError : public Raisable<TError, EDAError> {
 public:
  TError(int code, String message, bool fatal, bool keyViolation)
      : Raisable(code, std::move(message)), Fatal(fatal), KeyViolation(keyViolation) {}
  bool IsFatalError() const override { return Fatal; }
  bool IsKeyViolation() const override { return KeyViolation; }
  bool Fatal, KeyViolation;
};

struct TColumn {
  String Name;
  TDataTypeCode DataType;
  int Length = 0;
  int Scale = 0;
  bool Required = false, AutoIncrement = false, Fixed = false;
  uint16_t DBType = 0;
};
using TRow = std::vector<Variant>;

struct TResult {
  std::vector<TColumn> Columns;  // none: a statement without rows
  std::vector<TRow> Rows;
  int RowsProcessed = 0;
  std::map<String, Variant> OutParams = {};
};

struct TFailure {
  int Code = 1;
  String Message = u"Fake error";
  bool Fatal = false;  // the connection is lost
  bool KeyViolation = false;
  int Skip = 0;   // steps of that name that go well before
  int Times = 1;  // -1 = from then on
};

constexpr uint16_t kNumberDBType = 7;  // the only one that has a name

class TConverters : public TConverterManager {
 public:
  const TDBTypeInfo* FindDBType(uint16_t dbType) const override {
    static constexpr TDBTypeInfo kNumber{kNumberDBType, u"Number", true, true};
    return dbType == kNumberDBType ? &kNumber : nullptr;
  }
  using TConverterManager::AddFetchConverter;
  using TConverterManager::AddOnDemandConverter;
  using TConverterManager::ClearOnDemandConverters;
};

class TServer {
 public:
  TServer();
  ~TServer();
  static TServer& Current();

  std::map<String, TResult> Results;  // by the text given to SetSQL
  // For what Results has not; the base answers a statement without rows.
  std::function<TResult(TCRCommand& command)> OnExecute;
  std::map<String, std::vector<TRow>> MetaData;  // rows by kind in lower case, in the layout of the kind

  TConverters Converters;  // what type mapping has besides the plain types' converters

  // What reached the server, in order: "connect", "disconnect", "start", "commit", "rollback", "savepoint
  // NAME", "release NAME", "rollback to NAME", "prepare SQL", "execute SQL", "row SQL" for each row of a
  // batch, "fetch", "ping".
  std::vector<String> Log;
  int Count(StringView step) const;  // entries that begin so
  struct TExecuted {
    String SQL;
    TRow Params;
  };
  std::vector<TExecuted> Executed;  // a batch gives one for each row

  // The next step that begins with this text fails.
  void Fail(String step, TFailure failure = {});
  void ForgetFailures() { FFailures.clear(); }
  void Step(const String& step, TCRConnection* connection, TComponent* component);

 private:
  std::vector<std::pair<String, TFailure>> FFailures;
  TCriticalSection FLogLock;  // connections may be used from several threads
};

class TTransaction : public TCRTransaction {
 public:
  void StartTransaction() override;
  void Commit() override;
  void Rollback() override;
  void CommitRetaining() override { Do(u"commit, retaining"); }
  void RollbackRetaining() override { Do(u"rollback, retaining"); }
  void Savepoint(const String& name) override { Do(u"savepoint " + name); }
  void ReleaseSavepoint(const String& name) override { Do(u"release " + name); }
  void RollbackToSavepoint(const String& name) override { Do(u"rollback to " + name); }

 private:
  void Do(const String& step);
};

class TCommand : public TCRCommand {
 public:
  ~TCommand() override { RemoveFromMainQueue(this); }
  TSQLParserClass GetParserClass() const override { return &TSQLParser::Class; }
  Own<TSQLInfo> CreateSQLInfo() const override;  // upper-case identifiers
  Own<TCRMapRules> CreateMapRules() const override;
  String CreateProcCall(const String& name, bool needDescribe, bool isQuery) override;
  void Prepare() override;
  bool GetPrepared() const override { return FState >= csPrepared; }
  bool SetProp(int propId, const Variant& value) override;
  bool NonBlocking() const override { return FNonBlocking; }
  void Execute(int iters = 1, int offset = 0) override;  // "in the background": by ProcessMainQueue
  TCursorState GetCursorState() const override { return FState; }
  void SetCursorState(TCursorState state) override { FState = state; }
  int RowsProcessed() const override { return Result.RowsProcessed; }

  TResult Result;      // of the last execution
  size_t NextRow = 0;  // of Result, to be fetched

 protected:
  bool NeedBatchSavepoint() const override { return true; }
  bool NeedBatchTransaction() const override { return true; }

 private:
  void Finish(int iters, int offset);
  void Run(int iters, int offset);
  TCursorState FState = csInactive;
  bool FNonBlocking = false;
};

class TRecordSet : public TCRRecordSet {
 public:
  const TCRRecordSetClass& RecordSetClass() const override;

 protected:
  Own<TCRCommand> CreateCommand() override { return New<TCommand>(); }
  void CreateFieldDescs() override;
  int FetchBlock(TBlockHeader* block, bool fetchBack) override;
  void InternalClose() override {
    TCRRecordSet::InternalClose();
    if (!FPrepared) InternalUnPrepare();
  }
  bool SkipFillFieldsInfo() const override { return false; }
};

class TMetaData : public TCRMetaData {
 protected:
  Own<TCRRecordSet> CreateResultSet() override { return New<TRecordSet>(); }
  TMemData& GetMetaData(const String& kind, const TStrings& restrictions) override;
};

class TConnection : public TCRConnection {
 public:
  TCRCommandClass GetCommandClass() const override;
  const TCRRecordSetClass& GetRecordSetClass() const override;
  TCRTransactionClass GetTransactionClass() const override;
  TCRMetaDataClass GetMetaDataClass() const override;
  Own<TCRMapRules> CreateMapRules() const override;
  void Connect(const String& connectString = {}) override;
  void Disconnect() override;
  void Ping() override { TServer::Current().Step(u"ping", this, Component); }
  bool CheckIsValid() override {
    Ping();
    return FConnected;
  }
  void AssignConnect(TCRConnection& source) override { FConnected = source.GetConnected(); }
  String GetServerVersion() override { return u"1.0"; }
  String GetServerVersionFull() override { return u"Fake server 1.0"; }
  String GetClientVersion() override { return u"1.0"; }
};
TCRConnectionClass ConnectionClass();

}  // namespace tervak::fake
