#include "tervak/universal/connection.h"

#include "tervak/universal/connection_string.h"
#include "tervak/universal/dataset.h"
#include "tervak/universal/transaction.h"

namespace tervak {

TUniConnection::TUniConnection(TComponent* owner)
    : TCustomDAConnection(owner),
      SpecificOptions(okConnection, [this]() -> const TUniProvider& { return GetProvider(); }) {
  SpecificOptions.OnChanging = [this] { Disconnect(); };
  SpecificOptions.OnChange = [this] { FOptionsChanged = true; };
}

// --- The provider

TUniProvider& TUniConnection::GetProvider() const {
  return FProvider ? *FProvider : TUniProviders::Get().CheckProvider(FProviderName);
}

void TUniConnection::SetProviderName(const String& value) {
  const String name = Trim(value);
  if (SameText(name, FProviderName)) return;
  if (Connected()) throw EDatabaseError(u"This operation is not allowed on active connection");
  FreeInternalConnection();
  FProvider = TUniProviders::Get().GetProvider(name);
  FProviderName = name;
  FSqlFormatter = nullptr;
  ConnectStringBuilder().SetProviderBuilderClass(FProvider ? FProvider->GetConnectionStringClass()
                                                           : TConnectionStringBuilderClass());
}

const TFieldTypeMap& TUniConnection::GetFieldTypeMap() {
  return FProvider ? FProvider->GetFieldTypeMap() : TCustomDAConnection::GetFieldTypeMap();
}

void TUniConnection::ExpandMacros(String& sql) {
  if (!FProvider) return;
  if (!FSqlFormatter) {
    FSqlFormatter = FProvider->CreateSqlFormatter();
    FResolvedVersion = 0;
  }
  if (FResolvedVersion != FMacros.Version()) {
    FMacros.Resolve(*FSqlFormatter);
    FResolvedVersion = FMacros.Version();
  }
  FSqlFormatter->Expand(sql);
}

// --- Settings

void TUniConnection::SetDatabase(const String& value) {
  const String database = Trim(value);
  if (database == FDatabase) return;
  FDatabase = database;
  if (InternalConnection() && GetProvider().IsDatabaseSupported())
    InternalConnection()->SetProp(prDatabase, FDatabase);
}

void TUniConnection::SetPort(int value) {
  if (value == FPort) return;
  Disconnect();
  FPort = value;
  if (InternalConnection() && GetProvider().IsPortSupported()) InternalConnection()->SetProp(prPort, FPort);
}

void TUniConnection::AssignTo(TPersistent& target) const {
  TCustomDAConnection::AssignTo(target);
  if (auto* connection = dynamic_cast<TUniConnection*>(&target)) connection->FMacros.Assign(FMacros);
}

void TUniConnection::CopyLoginFrom(const TCustomDAConnection& source) {
  TCustomDAConnection::CopyLoginFrom(source);
  const auto* connection = dynamic_cast<const TUniConnection*>(&source);
  if (!connection) return;
  SetProviderName(connection->FProviderName);
  SetDatabase(connection->FDatabase);
  SetPort(connection->FPort);
  SpecificOptions.Assign(connection->SpecificOptions);
}

// --- Connecting

void TUniConnection::CreateInternalConnection() {
  const TUniProvider& provider = GetProvider();
  if (!InternalConnection()) {
    TCustomDAConnection::CreateInternalConnection();
  } else if (FOptionsChanged) {
    provider.SetObjectProps(*InternalConnection(), SpecificOptions);
    FOptionsChanged = false;
  }
}

void TUniConnection::SetupInternalConnection(TCRConnection& connection) {
  TCustomDAConnection::SetupInternalConnection(connection);
  if (GetProvider().IsDatabaseSupported()) connection.SetProp(prDatabase, FDatabase);
  if (GetProvider().IsPortSupported()) connection.SetProp(prPort, FPort);
}

void TUniConnection::ApplyConnectionOptions(TCRConnection& connection) {
  TCustomDAConnection::ApplyConnectionOptions(connection);
  GetProvider().SetObjectProps(connection, SpecificOptions);
  FOptionsChanged = false;
}

void TUniConnection::FillConnectionParameters(TCRConnectionParameters& parameters) const {
  TCustomDAConnection::FillConnectionParameters(parameters);
  if (GetProvider().IsDatabaseSupported()) parameters.SetProp(prDatabase, FDatabase);
  if (GetProvider().IsPortSupported()) parameters.SetProp(prPort, FPort);
  GetProvider().SetObjectProps(parameters, SpecificOptions);
}

void TUniConnection::PerformConnect() {
  WrapErrors([&] { TCustomDAConnection::PerformConnect(); });
  Variant database;
  if (FDatabase.empty() && GetProvider().IsDatabaseSupported() &&
      InternalConnection()->GetProp(prDatabase, database))
    FDatabase = database.ToString();
}

void TUniConnection::PerformDisconnect() {
  WrapErrors([&] { TCustomDAConnection::PerformDisconnect(); });
}

void TUniConnection::HandleError(EDAError& error, bool& fail, bool& reconnect, bool& reexecute, int attempt,
                                 TConnLostCause& cause) {
  EUniError wrapper(error);  // for the event handlers
  TCustomDAConnection::HandleError(wrapper, fail, reconnect, reexecute, attempt, cause);
}

String TUniConnection::GetServerVersionFull() const {
  if (!Connected()) throw Exception(u"Connection is not connected");
  return InternalConnection()->GetServerVersionFull();
}

// --- Components of the same kind

Own<TDATransaction> TUniConnection::CreateTransaction() {
  auto transaction = New<TUniTransaction>();
  transaction->SetDefaultConnection(this);
  return transaction;
}

Own<TCustomDASQL> TUniConnection::CreateSQL() {
  auto statement = New<TUniSQL>();
  statement->SetConnection(this);
  return statement;
}

Own<TCustomDADataSet> TUniConnection::CreateDataSet() {
  auto dataSet = New<TUniQuery>();
  dataSet->SetConnection(this);
  return dataSet;
}

Own<TCRServerEnumerator> TUniConnection::CreateServerEnumerator() const {
  Own<TCRServerEnumerator> enumerator = GetProvider().CreateServerEnumerator();
  GetProvider().SetObjectProps(*enumerator, SpecificOptions);
  return enumerator;
}

Own<TConnectDialogService> TUniConnection::CreateConnectDialogService() const {
  Own<TConnectDialogService> service = GetProvider().CreateConnectDialogService();
  GetProvider().SetObjectProps(*service, SpecificOptions);
  return service;
}

// --- Connection strings

Own<TConnectionStringBuilder> TUniConnection::CreateConnectStringBuilder() {
  auto builder = New<TUniConnectionStringBuilder>(
      [this](int code) { return GetConnectionStringParam(code); },
      [this](int code, const Variant& value) { SetConnectionStringParam(code, value); });
  if (FProvider) builder->SetProviderBuilderClass(FProvider->GetConnectionStringClass());
  return builder;
}

const TOption* TUniConnection::FindConnectionOption(int code) const {
  return FProvider ? FProvider->GetOptions(okConnection).FindOptionById(code) : nullptr;
}

Variant TUniConnection::GetConnectionStringParam(int code) const {
  switch (code) {
    case prUsername:
      return Username();
    case prPassword:
      return Password();
    case prServer:
      return Server();
    case prDatabase:
      return FDatabase;
    case prPort:
      return FPort;
    case cpProviderName:
      return FProviderName;
  }
  if (const TOption* option = FindConnectionOption(code)) {
    const int index = SpecificOptions.IndexOfName(option->Name);
    return index < 0 ? option->Default
                     : option->StrToValue(SpecificOptions.ValueFromIndex(static_cast<size_t>(index)));
  }
  return TCustomDAConnection::GetConnectionStringParam(code);
}

void TUniConnection::SetConnectionStringParam(int code, const Variant& value) {
  switch (code) {
    case prUsername:
      return SetUsername(value.ToString());
    case prPassword:
      return SetPassword(value.ToString());
    case prServer:
      return SetServer(value.ToString());
    case prDatabase:
      return SetDatabase(value.ToString());
    case prPort:
      return SetPort(StrToInt(value.ToString()));
    case cpProviderName:
      return SetProviderName(value.ToString());
  }
  if (const TOption* option = FindConnectionOption(code))
    SpecificOptions.SetValue(option->Name, option->ValueToStr(value));
  else
    TCustomDAConnection::SetConnectionStringParam(code, value);
}

}  // namespace tervak
