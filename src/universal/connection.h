#pragma once

#include "tervak/components/connection.h"
#include "tervak/universal/errors.h"
#include "tervak/universal/macros.h"
#include "tervak/universal/specific_options.h"
#include "tervak/universal/sql_monitor.h"

namespace tervak {

class TUniTransaction;

// A connection to a database of any kind: ProviderName says which.
//
//   Made<TUniConnection> connection;
//   connection.SetProviderName(u"Oracle");
//   connection.SpecificOptions.SetValue(u"Direct", u"True");
//   connection.SetServer(u"localhost:1521/orclpdb");
//   connection.SetUsername(u"scott");
//   connection.SetPassword(u"tiger");
//   connection.Connect();
class TUniConnection : public TCustomDAConnection {
 public:
  explicit TUniConnection(TComponent* owner = nullptr);

  const String& ProviderName() const { return FProviderName; }
  void SetProviderName(const String& value);  // only while disconnected
  // Where the provider has them. With Oracle both stand in Server: host:port:sid or host:port/service.
  const String& Database() const { return FDatabase; }
  void SetDatabase(const String& value);  // disconnects where a session keeps its database
  int Port() const { return FPort; }
  void SetPort(int value);               // disconnects
  TSpecificOptionsList SpecificOptions;  // a change disconnects
  TUniMacros& Macros() { return FMacros; }

  String GetServerVersionFull() const;

  TUniProvider& GetProvider() const;                        // raises when there is none
  TUniProvider* FindProvider() const { return FProvider; }  // null when there is none
  void ExpandMacros(String& sql);                           // and the other escapes
  // What a login dialog asks the provider, with the connection's options.
  Own<TConnectDialogService> CreateConnectDialogService() const;
  int MacrosVersion() const { return FMacros.Version(); }

  void CopyLoginFrom(const TCustomDAConnection& source) override;
  Own<TDATransaction> CreateTransaction() override;
  Own<TCustomDASQL> CreateSQL() override;
  Own<TCustomDADataSet> CreateDataSet() override;
  void CreateInternalConnection() override;
  TCRConnectionClass GetConnectionClass() const override { return GetProvider().GetConnectionClass(); }
  Own<TCRServerEnumerator> CreateServerEnumerator() const override;
  const TFieldTypeMap& GetFieldTypeMap() override;
  TSQLMonitorClass GetSQLMonitorClass() const override { return &TUniSQLMonitor::GetActiveMonitor; }
  TCRConnectionPoolManager* GetConnectionPoolManager() const override {
    return GetProvider().GetConnectionPoolManager();
  }
  bool IsMultipleTransactionsSupported() const override {
    return GetProvider().IsMultipleTransactionsSupported();
  }

 protected:
  void AssignTo(TPersistent& target) const override;
  void PerformConnect() override;
  void PerformDisconnect() override;
  void SetupInternalConnection(TCRConnection& connection) override;
  void ApplyConnectionOptions(TCRConnection& connection) override;
  std::shared_ptr<TCRConnectionParameters> CreateConnectionParameters() const override {
    return GetProvider().CreateConnectionParameters();
  }
  void FillConnectionParameters(TCRConnectionParameters& parameters) const override;
  void HandleError(EDAError& error, bool& fail, bool& reconnect, bool& reexecute, int attempt,
                   TConnLostCause& cause) override;
  Own<TConnectionStringBuilder> CreateConnectStringBuilder() override;
  Variant GetConnectionStringParam(int code) const override;
  void SetConnectionStringParam(int code, const Variant& value) override;

 private:
  const TOption* FindConnectionOption(int code) const;

  String FProviderName, FDatabase;
  TUniProvider* FProvider = nullptr;
  int FPort = 0;
  bool FOptionsChanged = false;  // since the provider connection got them
  Made<TUniMacros> FMacros;
  std::unique_ptr<TUniSqlFormatter> FSqlFormatter;  // of the provider, made when first needed
  int FResolvedVersion = 0;                         // of the macros that the formatter has
};

}  // namespace tervak
