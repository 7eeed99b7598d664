// TCustomDAConnection: settings, connecting and disconnecting, clients and transactions.
#include "tervak/components/connection.h"

#include <algorithm>

#include "tervak/components/connect_dialog.h"
#include "tervak/components/dataset.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

// --- Life

TCustomDAConnection::TCustomDAConnection(TComponent* owner) : TComponent(owner), Options(*this) {}
TCustomDAConnection::~TCustomDAConnection() = default;

void TCustomDAConnection::AfterConstruction() {
  TComponent::AfterConstruction();
  FDataTypeMap = New<TDAMapRules>([this]() -> const TFieldTypeMap& { return GetFieldTypeMap(); },
                                  [this] { Disconnect(); });
  FInternalTransaction = CreateTransaction();
  FInternalTransaction->UsesConnectionTransaction = true;
}

void TCustomDAConnection::BeforeDestruction() noexcept {
  FInternalSQL.reset();
  Quietly([&] { GetSQLMonitorClass().ObjectDestroyed(*this); });
  Quietly([&] { Disconnect(); });
  Quietly([&] { FreeInternalConnection(); });
  Quietly([&] { DetachClients(); });
  Quietly([&] { SetIOHandler(nullptr); });
  FDefaultTransaction = nullptr;
  FInternalTransaction.reset();
  while (!FTransactions.empty()) {
    TDATransaction& last = *FTransactions.back();
    Quietly([&] { last.RemoveConnection(*this); });
    if (!FTransactions.empty() && FTransactions.back() == &last) FTransactions.pop_back();
  }
  TComponent::BeforeDestruction();
}

void TCustomDAConnection::FreedInUse() noexcept {
  TComponent::FreedInUse();
  Quietly([&] { Disconnect(); });
  Quietly([&] { DetachClients(); });
}

void TCustomDAConnection::DetachClients() {
  for (TComponent* client : ClientList()) {
    if (!IsClient(*client)) continue;
    if (auto* statement = dynamic_cast<TCustomDASQL*>(client); statement && !statement->DataSet())
      statement->SetConnection(nullptr);
    else if (auto* dataSet = dynamic_cast<TCustomDADataSet*>(client))
      dataSet->SetConnection(nullptr);
  }
}

void TCustomDAConnection::Notification(TComponent* component, TOperation operation) {
  TComponent::Notification(component, operation);
  if (operation != TOperation::Remove) return;
  if (component == FIOHandler) SetIOHandler(nullptr);
  if (component == FConnectDialog) FConnectDialog = nullptr;
  if (component == FDefaultTransaction) FDefaultTransaction = nullptr;
}

void TCustomDAConnection::AssignTo(TPersistent& target) const {
  auto* other = dynamic_cast<TCustomDAConnection*>(&target);
  if (!other) return TComponent::AssignTo(target);
  other->CopyLoginFrom(*this);
  other->LoginPrompt = LoginPrompt;
  other->PoolingOptions = PoolingOptions;
  other->SetPooling(FPooling);
  other->Options = Options;
  other->SetAutoCommit(FAutoCommit);
  other->FDataTypeMap->Assign(*FDataTypeMap);
  other->BeforeConnect = BeforeConnect;
  other->AfterConnect = AfterConnect;
  other->BeforeDisconnect = BeforeDisconnect;
  other->AfterDisconnect = AfterDisconnect;
  other->OnLogin = OnLogin;
  other->OnError = OnError;
  other->SetConnectDialog(FConnectDialog);
  other->SetIOHandler(FIOHandler);
}

// --- Settings

void TCustomDAConnection::SetLoginValue(String& field, const String& value) {
  if (value == field) return;
  Disconnect();
  field = value;
}

void TCustomDAConnection::CopyLoginFrom(const TCustomDAConnection& source) {
  SetUsername(source.FUsername);
  SetPassword(source.FPassword);
  SetServer(source.FServer);
}

void TCustomDAConnection::SetAutoCommit(bool value) {
  FAutoCommit = value;
  if (FIConnection) FIConnection->SetProp(prAutoCommit, value);
}

void TCustomDAConnection::SetPooling(bool value) {
  if (value == FPooling) return;
  Disconnect();
  FreeInternalConnection();
  FPooling = value;
}

void TCustomDAConnection::SetIOHandler(TCRIOHandler* handler) {
  if (handler == FIOHandler) return;
  if (FIOHandler) {
    TCRIOHandlerUtils::UnRegisterClient(FIOHandler, this);
    RemoveFreeNotification(FIOHandler);
    FIOHandler = nullptr;
    Disconnect();
  } else {
    Disconnect();
  }
  FIOHandler = handler;
  if (handler) {
    TCRIOHandlerUtils::RegisterClient(handler, this);
    FreeNotification(handler);
  }
  if (FIConnection) FIConnection->IOHandler = handler;
}

void TCustomDAConnection::SetConnectDialog(TCustomConnectDialog* dialog) { Refer(FConnectDialog, dialog); }

String TCustomDAConnection::EncodePassword(const String& text) {
  Bytes bytes;
  bytes.reserve(text.size() * 2);
  for (const char16_t c : text) {
    bytes.push_back(static_cast<uint8_t>(c));
    bytes.push_back(static_cast<uint8_t>(c >> 8));
  }
  return BinToHex(bytes);
}

// Stops at the first pair with a character that no digit can be; other wrong ones count as 0.
String TCustomDAConnection::DecodePassword(const String& stored) {
  const auto digit = [](char16_t c) {
    if (c >= '0' && c <= '9') return c - '0';
    const int letter = c | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : 0;
  };
  const auto valid = [](char16_t c) { return c >= '0' && c <= 'f'; };
  Bytes bytes;
  for (size_t i = 0; i + 1 < stored.size() && valid(stored[i]) && valid(stored[i + 1]); i += 2)
    bytes.push_back(static_cast<uint8_t>(digit(stored[i]) << 4 | digit(stored[i + 1])));
  String text;
  for (size_t i = 0; i + 1 < bytes.size(); i += 2)
    text += static_cast<char16_t>(bytes[i] | bytes[i + 1] << 8);
  return text;
}

// --- Connection strings

Own<TConnectionStringBuilder> TCustomDAConnection::CreateConnectStringBuilder() {
  return New<TCRConnectionStringBuilder>(
      [this](int code) { return GetConnectionStringParam(code); },
      [this](int code, const Variant& value) { SetConnectionStringParam(code, value); });
}

TConnectionStringBuilder& TCustomDAConnection::ConnectStringBuilder() {
  if (!FConnectStringBuilder) FConnectStringBuilder = CreateConnectStringBuilder();
  return *FConnectStringBuilder;
}

String TCustomDAConnection::ConnectString() { return ConnectStringBuilder().GetConnectionString(); }
void TCustomDAConnection::SetConnectString(const String& text) {
  ConnectStringBuilder().SetConnectionString(text);
}

Variant TCustomDAConnection::GetConnectionStringParam(int code) const {
  switch (code) {
    case cpLoginPrompt:
      return LoginPrompt;
    case cpPooling:
      return FPooling;
    case cpConnectionLifetime:
      return PoolingOptions.ConnectionLifetime;
    case cpMaxPoolSize:
      return PoolingOptions.MaxPoolSize;
    case cpMinPoolSize:
      return PoolingOptions.MinPoolSize;
    case cpValidateConnection:
      return PoolingOptions.Validate;
  }
  throw Exception(u"Connection parameter is unknown");
}

void TCustomDAConnection::SetConnectionStringParam(int code, const Variant& value) {
  switch (code) {
    case cpLoginPrompt:
      LoginPrompt = value.ToBoolean();
      return;
    case cpPooling:
      return SetPooling(value.ToBoolean());
    case cpConnectionLifetime:
      PoolingOptions.ConnectionLifetime = value.ToInt32();
      return;
    case cpMaxPoolSize:
      PoolingOptions.MaxPoolSize = value.ToInt32();
      return;
    case cpMinPoolSize:
      PoolingOptions.MinPoolSize = value.ToInt32();
      return;
    case cpValidateConnection:
      PoolingOptions.Validate = value.ToBoolean();
      return;
  }
  throw Exception(u"Connection parameter is unknown");
}

// --- Connecting and disconnecting

void TCustomDAConnection::SetConnected(bool value) {
  if (value == Connected()) return;
  if (!value) return DoDisconnect();
  ++FConnectCount;  // before the events, whose handlers may use the connection, too
  try {
    DoConnect(LoginPrompt);
  } catch (...) {
    if (!Connected()) FConnectCount = std::max(FConnectCount - 1, 0);
    throw;
  }
}

void TCustomDAConnection::DoConnect(bool prompt) {
  if (Connected()) return;
  if (prompt && OnLogin) {
    TStrings params{u"SERVER=" + FServer, u"USERNAME=" + FUsername, u"PASSWORD=" + FPassword};
    OnLogin(*this, params);
    FServer = params.Value(u"SERVER");
    FUsername = params.Value(u"USERNAME");
    FPassword = params.Value(u"PASSWORD");
    if (Freed()) Abort();
  } else if (prompt && FConnectDialog) {
    if (!FConnectDialog->Execute(*this)) Abort();
    if (Connected()) {
      --FConnectCount;  // that connect has counted itself, and so does the caller
      return;
    }
  }
  if (BeforeConnect) {
    constexpr int kMostNested = 10;
    if (FConnecting >= kMostNested) DatabaseError(u"BeforeConnect leads back to itself", this);
    const ScopedValue connecting(FConnecting, FConnecting + 1);
    BeforeConnect(*this);
  }
  if (Freed()) Abort();
  ++FSessions;
  PerformConnect();
  {
    TLock lock(FLock);
    SendConnectEvent(true);
  }
  if (AfterConnect) AfterConnect(*this);
  if (Freed()) Abort();
}

void TCustomDAConnection::DoDisconnect() {
  const InUse inUse(*this);  // handlers of its clients may free it
  {
    TLock lock(FLock);
    if (FEnding) return;
    FEnding = true;
  }
  {
    const Finally done([this] { FEnding = FDisconnecting = false; });
    if (BeforeDisconnect) {
      if (FInProcessDisconnect)
        Quietly([&] { BeforeDisconnect(*this); });  // nothing brings the session back
      else
        BeforeDisconnect(*this);
    }
    FDisconnecting = true;
    ++FSessions;
    FConnectCount = 0;
    FUses.EndAll();
    FShouldShowPrompt = true;
    CloseClients();
    PerformDisconnect();
  }
  if (AfterDisconnect) AfterDisconnect(*this);
}

// A client that finds the connection lost while it closes must not keep the others from closing.
void TCustomDAConnection::CloseClients() {
  for (size_t attempts = FClients.size() + 1; attempts > 0; --attempts) {
    try {
      return SendConnectEvent(false);
    } catch (const EDAError& error) {
      if (!error.IsFatalError()) throw;
    }
  }
}

void TCustomDAConnection::InternalConnect() {
  ++FConnectCount;
  try {
    DoConnect(LoginPrompt && FShouldShowPrompt);
  } catch (const EFailOver&) {
    // It is connected again.
  } catch (...) {
    FConnectCount = std::max(FConnectCount - 1, 0);
    FShouldShowPrompt = !Connected();
    throw;
  }
  FShouldShowPrompt = !Connected();
}

void TCustomDAConnection::InternalDisconnect() {
  if (FDisconnecting) return;  // which ends all uses
  FConnectCount = std::max(FConnectCount - 1, 0);
  if (FConnectCount == 0 && Options.DisconnectedMode() && !FInErrorHandler && !GetInTransaction())
    Disconnect();
  FShouldShowPrompt = false;
}

// --- Clients

void TCustomDAConnection::RegisterClient(TComponent& client, TConnectChangeEvent event) {
  TLock lock(FLock);
  if (!IsClient(client)) FClients.push_back({&client, std::move(event)});
}

void TCustomDAConnection::UnRegisterClient(TComponent& client) {
  TLock lock(FLock);
  std::erase_if(FClients, [&](const TClient& c) { return c.Component == &client; });
}

bool TCustomDAConnection::IsClient(const TComponent& client) const {
  return std::any_of(FClients.begin(), FClients.end(),
                     [&](const TClient& c) { return c.Component == &client; });
}

std::vector<TComponent*> TCustomDAConnection::ClientList() const {
  std::vector<TComponent*> list;
  for (const TClient& client : FClients) list.push_back(client.Component);
  return list;
}

void TCustomDAConnection::SendConnectEvent(bool connecting) {
  for (TComponent* component : ClientList()) {
    const auto client = std::find_if(FClients.begin(), FClients.end(),
                                     [&](const TClient& c) { return c.Component == component; });
    if (client == FClients.end()) continue;
    if (client->Event) client->Event(*this, connecting);
  }
}

Own<TCustomDASQL> TCustomDAConnection::CreateSQL() {
  auto statement = New<TCustomDASQL>();
  statement->SetConnection(this);
  return statement;
}

Own<TCustomDADataSet> TCustomDAConnection::CreateDataSet() {
  auto dataSet = New<TCustomDADataSet>();
  dataSet->SetConnection(this);
  return dataSet;
}

// --- Transactions

Own<TDATransaction> TCustomDAConnection::CreateTransaction() {
  auto transaction = New<TDATransaction>();
  transaction->SetDefaultConnection(this);
  return transaction;
}

void TCustomDAConnection::SetDefaultTransaction(TDATransaction* transaction) {
  if (transaction == FInternalTransaction.get()) transaction = nullptr;
  if (transaction == FDefaultTransaction) return;
  if (FDefaultTransaction) {
    RemoveFreeNotification(FDefaultTransaction);
    std::exchange(FDefaultTransaction, nullptr)->RemoveConnection(*this);
  }
  FDefaultTransaction = transaction;
  if (!transaction) return;
  FreeNotification(transaction);
  transaction->AddConnection(*this);
}

void TCustomDAConnection::AddTransaction(TDATransaction& transaction) {
  if (std::find(FTransactions.begin(), FTransactions.end(), &transaction) != FTransactions.end()) return;
  FTransactions.push_back(&transaction);
  transaction.AddConnection(*this);
}

void TCustomDAConnection::RemoveTransaction(TDATransaction& transaction) {
  if (std::erase(FTransactions, &transaction) == 0) return;
  if (FDefaultTransaction == &transaction) {
    RemoveFreeNotification(FDefaultTransaction);
    FDefaultTransaction = nullptr;
  }
  transaction.RemoveConnection(*this);
}

bool TCustomDAConnection::GetInTransaction() const {
  return std::any_of(FTransactions.begin(), FTransactions.end(),
                     [](const TDATransaction* transaction) { return transaction->Active(); });
}

TDATransaction* TCustomDAConnection::GetUsedTransaction() const {
  if (!IsMultipleTransactionsSupported())
    for (TDATransaction* transaction : FTransactions)
      if (transaction->Active()) return transaction;
  return &DefaultTransaction();
}

}  // namespace tervak
