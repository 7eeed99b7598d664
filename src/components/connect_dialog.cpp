#include "tervak/components/connect_dialog.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "tervak/components/connection.h"
#include "tervak/crypto/random.h"
#include "tervak/provider/encryptor.h"
#include "tervak/recordstore/application_hooks.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {

std::function<bool(TCustomConnectDialog&)> ConnectDialogHook;

// --- Captions

static constexpr StringView Labels[8][14] = {
    {u"Connect", u"User Name", u"Password", u"Server", u"Connect", u"Cancel", u"Database", u"Port",
     u"Protocol", u"Provider", u"Data source", u"Schema", u"Connect Mode", u"Mode"},
    {u"Ouverture de session", u"Nom utilisateur", u"Mot de passe", u"Serveur", u"Ok", u"Annuler",
     u"Base de donnees", u"Port", u"Protocole", u"Fournisseur", u"Donnees de Soruce", u"Schéma",
     u"Mode de connexion", u"Mode"},
    {u"Anmeldung", u"Benutzername", u"Kennwort", u"Host-Zeichenfolge", u"Ok", u"Abbrechen", u"Datenbank",
     u"Tor", u"Protokoll", u"Versorger", u"Datenquelle", u"Schema", u"Verbindungsmodus", u"Modus"},
    {u"Connessione", u"Nome Utente", u"Parola d'ordine", u"Stringa Conn.Host", u"Ok", u"Elimina",
     u"Base di dati", u"Orificio", u"Protocollo", u"Fornitore", u"Fonte di dati", u"Schema",
     u"Modalità di connessione", u"Modalità"},
    {u"Rejestracja", u"Użytkownik", u"Hasło", u"Opis hosta", u"Ok", u"Anuluj", u"Baza Danych", u"Port",
     u"Protokół", u"Dostawca", u"Źródło Danych", u"Schemat", u"Tryb połączenia", u"Tryb"},
    {u"Iniciar Sessão", u"Nome do Usuário", u"Senha", u"Servidor", u"Ok", u"Cancelar", u"Base de dados",
     u"Porta", u"Protocolo", u"Fornecedor", u"Origem dos dados", u"Esquema", u"Modo de conexão", u"Modo"},
    {u"Соединение", u"Имя", u"Пароль", u"Сервер", u"Соединить", u"Отмена", u"База данных", u"Порт",
     u"Протокол", u"Провайдер", u"Источник данных", u"Схема", u"Режим соединения", u"Режим"},
    {u"Conectar", u"Usuario", u"Clave", u"Cadena Conexiyn", u"Ok", u"Cancelar", u"Base de datos", u"Puerto",
     u"Protocolo", u"Abastecedor", u"Fuente de datos", u"Esquema", u"Modo de conexión", u"Modo"}};

String TCustomConnectDialog::GetString(int index) const {
  return String(Labels[FLabelSet >= 1 && FLabelSet <= 8 ? FLabelSet - 1 : 0][index]);
}

void TCustomConnectDialog::SetLabelSet(int value) {
  FLabelSet = value;
  if (value == 0) return;
  Caption = GetString(0);
  ConnectButton = GetString(4);
  CancelButton = GetString(5);
  UsernameLabel.FCaption = GetString(1);
  PasswordLabel.FCaption = GetString(2);
  ServerLabel.FCaption = GetString(3);
}

void TConnectDialogOption::SetCaption(const String& value) {
  if (value == FCaption) return;
  FCaption = value;
  FOwner.FLabelSet = 0;
}

TConnectDialogOption& TConnectDialogOption::operator=(const TConnectDialogOption& other) {
  SetCaption(other.FCaption);
  Visible = other.Visible;
  return *this;
}

std::vector<const TConnectDialogOption*> TCustomConnectDialog::SortedOptions() const {
  std::vector<const TConnectDialogOption*> options{&ServerLabel, &UsernameLabel, &PasswordLabel};
  std::ranges::stable_sort(options, {}, [](const auto* option) { return option->Order(); });
  return options;
}

// --- The store: lines "Server=", "Username=" and "Password=" of the last login, and "Server 1=",
// "Server 2="... An application with a name has logins of its own, "NAME\Server=", and the servers in common.

namespace {

using std::filesystem::path;

// A file that nobody else can read, at any moment.
void WriteOwnFile(const path& file, const std::function<void(const path&)>& write) {
  std::filesystem::create_directories(file.parent_path());
  std::string name = file.string() + ".XXXXXX";
  const int made = mkstemp(name.data());  // with mode 0600
  if (made < 0) throw Exception(u"Cannot write " + file.u16string());
  close(made);
  try {
    write(name);
    std::filesystem::rename(name, file);
  } catch (...) {
    std::error_code ignored;
    std::filesystem::remove(name, ignored);
    throw;
  }
}

class TLoginStore : public TStrings {
 public:
  TLoginStore() {
    const char* const config = std::getenv("XDG_CONFIG_HOME");
    const char* const home = std::getenv("HOME");
    if (config && *config)
      FFile = config;
    else if (home && *home)
      FFile = path(home) / ".config";
    else
      return;  // there is nowhere to remember anything
    FFile /= "tervak/login";
    Quietly([&] { LoadFromFile(FFile.u16string()); });
  }
  void Save() const {
    if (FFile.empty()) return;
    Quietly([&] { WriteOwnFile(FFile, [&](const path& file) { SaveToFile(file.u16string()); }); });
  }
  // Of the last login.
  String Login(const String& name) const { return Value(FOwner + name); }
  void SetLogin(const String& name, const String& value) { SetValue(FOwner + name, value); }
  String Password() const {
    String password = Login(u"Password");
    if (password.empty()) return {};
    const String plain = TCustomDAConnection::DecodePassword(password);  // the form without a key
    if (SameText(TCustomDAConnection::EncodePassword(plain), password)) return plain;
    password.clear();
    Quietly([&] {
      Made<TCREncryptor> encryptor;
      encryptor.SetKey(Key(false));
      if (const auto value = encryptor.DecryptValue(Login(u"Password"))) password = value->ToString();
    });
    return password;
  }
  void SetPassword(const String& password) {
    SetLogin(u"Password", {});
    if (password.empty() || FFile.empty()) return;
    Quietly([&] {
      Made<TCREncryptor> encryptor;
      encryptor.SetKey(Key(true));
      SetLogin(u"Password", encryptor.EncryptValue(password).ToString());
    });
  }
  std::vector<String> Servers() const {
    std::vector<String> servers;
    for (String server; !(server = Value(ServerName(servers.size() + 1))).empty();) servers.push_back(server);
    return servers;
  }
  void SetServers(const std::vector<String>& servers) {
    for (size_t i = 0; i < servers.size(); ++i) SetValue(ServerName(i + 1), servers[i]);
    SetValue(ServerName(servers.size() + 1), {});
  }

 private:
  static String ServerName(size_t number) { return Format(u"Server %d", number); }
  Bytes Key(bool make) const {
    constexpr size_t size = 32;
    const path file = FFile.string() + ".key";
    Bytes key(size);
    if (std::ifstream in(file, std::ios::binary); in.read(reinterpret_cast<char*>(key.data()), size))
      return key;
    if (!make) throw Exception(u"There is no key");
    key = RandomBytes(size);
    WriteOwnFile(file, [&](const path& name) {
      std::ofstream out(name, std::ios::binary);
      if (!out.write(reinterpret_cast<const char*>(key.data()), size).flush())
        throw Exception(u"Cannot write " + name.u16string());
    });
    return key;
  }
  path FFile;
  const String FOwner = GetAppName().empty() ? String() : GetAppName() + u"\\";
};

}  // namespace

void TCustomConnectDialog::Restore() {
  const TLoginStore store;
  const String server = store.Login(u"Server"), username = store.Login(u"Username");
  if (ServerLabel.Visible && !server.empty()) FConnection->SetServer(server);
  if (UsernameLabel.Visible && !username.empty()) FConnection->SetUsername(username);
  if (!SavePassword) return FConnection->SetPassword({});
  const String password = PasswordLabel.Visible ? store.Password() : String();
  if (!password.empty()) FConnection->SetPassword(password);
}

void TCustomConnectDialog::Save() const {
  TLoginStore store;
  const String& server = FConnection->Server();
  store.SetLogin(u"Server", ServerLabel.Visible ? server : String());
  store.SetLogin(u"Username", UsernameLabel.Visible ? FConnection->Username() : String());
  store.SetPassword(SavePassword && PasswordLabel.Visible ? FConnection->Password() : String());
  if (!server.empty()) {
    std::vector<String> servers = store.Servers();
    std::erase_if(servers, [&](const String& old) { return AnsiSameText(old, server); });
    servers.insert(servers.begin(), server);
    store.SetServers(servers);
  }
  store.Save();
}

void TCustomConnectDialog::GetServerList(TStrings& list) const {
  if (!UseServerHistory && FConnection) {
    FConnection->CreateServerEnumerator()->GetServerList(list);
    if (list.Count() > 0) return;
  }
  list.Clear();
  for (const String& server : TLoginStore().Servers()) list.Add(server);
}

// --- Execute

bool TCustomConnectDialog::Execute(TCustomDAConnection& connection) {
  const ScopedValue asked(FConnection, &connection);
  const ScopedValue noPrompt(connection.LoginPrompt, false);  // connects made meanwhile ask nobody
  const String username = connection.Username(), password = connection.Password(),
               server = connection.Server();
  if (StoreLogInfo) Restore();
  if (ConnectDialogHook && ConnectDialogHook(*this)) {
    if (StoreLogInfo) Save();
    return true;
  }
  connection.SetUsername(username);
  connection.SetPassword(password);
  connection.SetServer(server);
  return false;
}

}  // namespace tervak
