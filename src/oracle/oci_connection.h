#pragma once

#include <array>
#include <optional>

#include "tervak/oracle/exec_thread.h"
#include "tervak/oracle/ora_error.h"
#include "tervak/oracle/ora_properties.h"
#include "tervak/provider/connection.h"

namespace tervak {

enum TConnectMode : int { cmNormal, cmSysOper, cmSysDBA, cmSysASM, cmSysBackup, cmSysDG, cmSysKM };

enum TOptimizerMode : int {
  omDefault,
  omFirstRows1000,
  omFirstRows100,
  omFirstRows10,
  omFirstRows1,
  omFirstRows,
  omAllRows,
  omChoose,
  omRule
};

enum TNlsParamType : int {
  nlsDateLanguage,
  nlsDateFormat,
  nlsNumericCharacters,
  nlsTimeStampFormat,
  nlsTimeStampTZFormat
};

// The widest NUMBER columns that become a field of each type.
struct TNumberPrecisions {
  int Smallint, Integer, LargeInt, Float, BCD, BCDScale, FmtBCD, FmtBCDScale;

  // False when the property is none of these. Pairs are texts: "14,4", or "14" for a scale of 0.
  bool SetProp(int propId, const Variant& value);
};

// What Assign hands on to another connection.
struct TOCIOptions {
  bool ThreadSafety = true;
  int ConnectMode = cmNormal;
  bool EnableIntegers = true, EnableLargeint = false, EnableNumbers = false;
  bool EnableWideOraClob = true;  // with UseUnicode CLOBs are read as UTF-16
  int ConnectionTimeout = 0;      // seconds
  bool StatementCache = false;    // of a client library, as the size, the name and the port
  int StatementCacheSize = 20;
  String InternalName;          // how the server calls this client in a distributed transaction
  int SubscriptionPort = 0;     // where notifications arrive; 0: the library chooses
  bool DisconnectMode = false;  // objects in fields outlive the session, and cannot be changed
  String HomeName;
  bool Direct = false;
  int IPVersion = 0;  // TIPVersion
  String ClientIdentifier;
  int OptimizerMode = omDefault;
  String Schema;
  bool EnableSQLTimeStamp = false, IntervalAsString = false;
  TNumberPrecisions Precisions{4, 9, 18, 0, 14, 4, 39, 39};
  String Charset;           // must be one that the client knows; text in buffers is always in the system's
  int CharLength = 0;       // bytes of a character; 0: as many as the system's code page takes
  bool UseUnicode = false;  // text is exchanged as UTF-16
  bool UnicodeAsNational = false;
};

// A session on an Oracle server.
//
// Everything that talks to the server for it holds its service context, and makes calls through CallServer
// (ora_error.h), which lets one thread at a time through.
class TOCIConnection : public TCRConnection {
 public:
  static const TCRConnectionClass::Record Class;

  TCRCommandClass GetCommandClass() const override;
  const TCRRecordSetClass& GetRecordSetClass() const override;
  TCRTransactionClass GetTransactionClass() const override;
  TCRMetaDataClass GetMetaDataClass() const override;
  TCRLoaderClass GetLoaderClass() const override;
  TCRAlerterClass GetAlerterClass() const override;
  Own<TCRMapRules> CreateMapRules() const override;
  Ref<TSharedObject> CreateObject(TDataTypeCode dataType, TCRTransaction* transaction) override;

  void Connect(const String& poolName = {}) override;  // with a name: a session of that pool of the library
  void Disconnect() override;
  void Ping() override;
  bool CheckIsValid() override;  // commits in Direct mode
  void Assign(const TCRConnection& source) override;
  void AssignConnect(TCRConnection& source) override;
  bool HasOpenWork() const override { return FSvcCtx && FSvcCtx->HasOpenWork; }
  void EndSending() override;
  std::optional<uint64_t> SessionCalls() const override {
    return FSvcCtx ? std::optional<uint64_t>(FSvcCtx->Calls) : std::nullopt;
  }
  bool SettleSession() noexcept override;
  void ForgetOwner() override {
    TCRConnection::ForgetOwner();
    OnInfoMessage = nullptr;
    OnFailover = nullptr;
  }

  bool SetProp(int propId, const Variant& value) override;
  bool GetProp(int propId, Variant& value) override;
  const TOCIOptions& Options() const { return FOptions; }
  bool GetAutoCommit() const { return FAutoCommit; }
  bool GetEnableBCD() const { return FEnableBCD; }
  bool GetEnableFMTBCD() const { return FEnableFMTBCD; }

  // --- The server
  String GetServerVersion() override;      // 19.0.0.0.0
  String GetServerVersionFull() override;  // the banner
  String GetClientVersion() override;
  int GetOracleVersion();  // 11.2.0.4 is 11204; 0 when the banner tells none
  int GetMaxStringSize() const { return FConnected ? 4000 : 0; }

  void SetCurrentSchema(const String& name);  // empty: the user's own
  String GetCurrentSchema();                  // this and the next three: quoted if the name needs it
  String GetCachedSchema();
  String GetCurrentUser();
  String GetCachedUser();
  // A statement of the user may set another one.
  void ForgetCurrentSchema() {
    FSchemaChanged = true;
    FCachedSchema.clear();
  }
  String GetDBKeyList(const String& tableName);  // key columns, ";" between them

  int GetCharLength() const;  // bytes that a character may take in 8-bit text
  String GetNlsParam(TNlsParamType param);

  // --- Calls
  TOracleHome& GetHome() const;
  Ref<TOCIEnvironment> GetEnvironment() const;
  const Ref<TOCISvcCtx>& SvcCtx() const { return FSvcCtx; }  // null while disconnected
  // Does nothing after a success, hands a warning to OnInfoMessage, and raises anything else as EOraError. On the
  // main thread the owner is asked first, who may reconnect (RaiseError).
  void Check(const TOCIResult& result, TComponent* component);
  void Check(const TOCIResult& result) { Check(result, Component); }
  int GetLastError() const { return FLastError; }  // the code of the last result that was no success

  bool BreakExec();  // from any thread: whatever its session does. False: nothing was to be broken off
  // For a call that may take long: it is broken off after `timeout` seconds, 0 for never. `svcCtx` may be
  // that of a session that has ended.
  template <class F>
  TOCIResult CallWithTimeout(TOCISvcCtx& svcCtx, int timeout, F&& call) {
    TLock lock(svcCtx.CallLock());
    if (!svcCtx.hOCISvcCtx()) throw Exception(u"Session is not connected");
    TTimeoutUse use(*this, timeout);
    return CallServer(svcCtx, std::forward<F>(call));
  }

  std::function<void(const EOraError& warning)> OnInfoMessage;
  // A client library moves a lost session to another server by itself, and tells each step: TOCIFailoverEvent.
  // `retry`: after OCI_FO_ERROR, try again.
  std::function<void(uint32_t event, uint32_t type, bool& retry)> OnFailover;
  // Connected, of the same client library: its user opens the session for this one's. Not owned.
  TOCIConnection* ProxyConnection = nullptr;

  // While one lives, BreakExec does nothing: half an undo, or a commit that may have happened, is no end.
  class TUnbroken {
   public:
    explicit TUnbroken(TOCIConnection& connection) : FConnection(connection) { Count(1); }
    ~TUnbroken() { Count(-1); }
    TUnbroken(const TUnbroken&) = delete;
    TUnbroken& operator=(const TUnbroken&) = delete;

   private:
    void Count(int change) {
      const TLock lock(FConnection.FSvcCtxLock);
      FConnection.FUnbrokenCalls += change;
    }
    TOCIConnection& FConnection;
  };

  // While one lives, a server that does not answer counts as lost; Direct only.
  class TImpatience {
   public:
    explicit TImpatience(Ref<TOCISvcCtx> svcCtx);
    ~TImpatience() { SetTimeout(0); }
    TImpatience(const TImpatience&) = delete;
    TImpatience& operator=(const TImpatience&) = delete;

   private:
    void SetTimeout(int seconds) noexcept;
    const Ref<TOCISvcCtx> FSvcCtx;
  };

  // The server's name for the transaction that is open, empty without one. Null: this user may not ask.
  std::optional<String> AskTransactionId(bool create = false);

  int Rollbacks = 0;  // that its transactions made: what was done before one is undone

 protected:
  void AfterConstruction() override;
  void BeforeDestruction() noexcept override;
  void InitInternalCommand(TCRCommand& command) override;

 private:
  struct TNlsParam {
    String Value;
    bool IsUserDefined = false;  // sent at every Connect; otherwise read from the server
  };
  class TTimeoutUse {
   public:
    TTimeoutUse(TOCIConnection& connection, int timeout);
    ~TTimeoutUse();
    TTimeoutUse(const TTimeoutUse&) = delete;
    TTimeoutUse& operator=(const TTimeoutUse&) = delete;

   private:
    TTimeoutThread* FThread = nullptr;
  };

  int CallTimedOut(int limit);

  struct TFailoverCallback {  // as the client library reads it
    int32_t (*Function)(void* svcCtx, void* env, void* context, uint32_t type, uint32_t event) noexcept;
    void* Context;
  };

  void BeginSession(const String& poolName);
  void AttachServer();
  uint32_t SetCredentials();
  void SetTransport();
  void RefuseTransport() const;
  void SendStatementCacheSize();
  void TakePooledSession();
  OCIHandle GetSessionHandle(uint32_t attribute) const;  // of the service context: its server or its user
  static int32_t FailoverCallback(void* svcCtx, void* env, void* context, uint32_t type,
                                  uint32_t event) noexcept;
  void ReleaseSession(bool isSettled = true) noexcept;            // False: no other user of a pool gets it
  Ref<TOCISvcCtx> ChangeSvcCtx(Ref<TOCISvcCtx> svcCtx) noexcept;  // returns the old one
  void SetUpSession();
  void CheckConnected() const;

  TInternalCommand ExecuteSQL(const String& sql, std::initializer_list<struct TInternalParam> params = {});
  void SendNlsParam(TNlsParamType param);
  void SetNlsParam(TNlsParamType param, const String& value);
  void ReadNlsParams();
  void SendOptimizerMode();
  void SendClientIdentifier();
  String GetDefaultSchema() const;

  TOCIOptions FOptions;
  bool FUnicodeEnvironment = false;
  std::array<TNlsParam, 5> FNlsParams;

  Ref<TOCISvcCtx> FSvcCtx;       // changed by the connection's thread only, through ChangeSvcCtx
  TCriticalSection FSvcCtxLock;  // for BreakExec, which reads it and the next from others
  int FUnbrokenCalls = 0;
  bool FOwnsSession = true;  // false: another connection's
  String FPoolName;          // also for reconnects
  bool FIsPooledSession = false;
  OCIHandle FhServer = nullptr, FhSession = nullptr;
  TFailoverCallback FFailover{};
  std::unique_ptr<TTimeoutThread> FTimeoutThread;
  int FLastError = 0;

  // Learned from the server, until Disconnect.
  String FOracleVersionFull, FCachedSchema, FCachedUser;
  bool FHidesTransactions = false;
  bool FSchemaChanged = false;  // it may be another one than Schema names
  int FOracleVersion = 0;
};

}  // namespace tervak
