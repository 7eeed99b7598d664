#include "tervak/components/connect_dialog.h"

#include <cstdlib>
#include <filesystem>

#include "components_fixture.h"
#include "tervak/recordstore/application_hooks.h"
#include "tervak/runtime/scoped_value.h"

namespace tervak {
namespace {

class ConnectDialogTest : public ComponentsTest {
 protected:
  ConnectDialogTest() {
    std::filesystem::remove_all(FFolder);
    setenv("XDG_CONFIG_HOME", FFolder.c_str(), 1);
    FConnection.SetConnectDialog(&FDialog);
  }
  ~ConnectDialogTest() override {
    ConnectDialogHook = nullptr;
    unsetenv("XDG_CONFIG_HOME");
    std::filesystem::remove_all(FFolder);
  }
  void ConnectTo(const String& server) {
    ConnectDialogHook = [&](TCustomConnectDialog& dialog) {
      dialog.Connection()->SetServer(server);
      dialog.Connection()->SetUsername(u"scott");
      dialog.Connection()->SetPassword(u"secret tiger");
      return true;
    };
    FConnection.Disconnect();
    FConnection.Connect();
  }
  const std::string FFolder = testing::TempDir() + "login" + std::to_string(getpid());
  Made<TCustomConnectDialog> FDialog;
};

TEST_F(ConnectDialogTest, RemembersServersAndNameButNoPassword) {
  for (const char16_t* server : {u"c", u"A", u"b", u"a"}) ConnectTo(server);
  EXPECT_TRUE(FConnection.Connected());
  TStrings servers;
  FDialog.GetServerList(servers);
  EXPECT_EQ(servers.Text(), u"a\r\nb\r\nc\r\n");

  TStrings stored;
  const std::filesystem::path file = std::filesystem::path(FFolder) / "tervak/login";
  stored.LoadFromFile(file.u16string());
  EXPECT_EQ(Pos(u"tiger", stored.Text()) + Pos(FConnection.EncodePassword(u"tiger"), stored.Text()), 0u);
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));

  Made<TTestConnection> other;
  other.SetConnectDialog(&FDialog);
  other.SetPassword(u"own");
  ConnectDialogHook = [&](TCustomConnectDialog& dialog) {
    const TCustomDAConnection& asked = *dialog.Connection();
    EXPECT_EQ(asked.Username() + u"/" + asked.Password() + u"@" + asked.Server(), u"scott/@a");
    return false;
  };
  EXPECT_THROW(other.Connect(), EAbort);
  EXPECT_EQ(other.Username() + u"/" + other.Password() + u"@" + other.Server(), u"/own@");
  EXPECT_EQ(other.ConnectCount(), 0);
}

TEST_F(ConnectDialogTest, ApplicationsHaveLoginsOfTheirOwn) {
  const Finally reset([] { ApplicationHooks() = {}; });
  const String names[] = {u"", u"Loader"};
  for (const String& name : names) {
    ApplicationHooks().AppName = [&] { return name; };
    ConnectTo(name + u"server");
  }
  for (const String& name : names) {
    ApplicationHooks().AppName = [&] { return name; };
    ConnectDialogHook = [&](TCustomConnectDialog& dialog) {
      EXPECT_EQ(dialog.Connection()->Server(), name + u"server");
      return false;
    };
    Made<TTestConnection> other;
    other.SetConnectDialog(&FDialog);
    EXPECT_THROW(other.Connect(), EAbort);
  }
}

TEST_F(ConnectDialogTest, KeepsThePasswordWhenToldTo) {
  FDialog.SavePassword = true;
  ConnectTo(u"a");
  const std::filesystem::path folder = std::filesystem::path(FFolder) / "tervak";
  TStrings stored;
  stored.LoadFromFile((folder / "login").u16string());
  EXPECT_NE(stored.Value(u"Password"), u"");
  EXPECT_EQ(Pos(u"tiger", stored.Text()) + Pos(FConnection.EncodePassword(u"tiger"), stored.Text()), 0u);
  for (const char* file : {"login", "login.key"})
    EXPECT_EQ(std::filesystem::status(folder / file).permissions(), std::filesystem::perms(0600)) << file;

  String restored;
  ConnectDialogHook = [&](TCustomConnectDialog& dialog) {
    restored = dialog.Connection()->Password();
    return true;
  };
  const auto restore = [&] {
    restored.clear();
    Made<TTestConnection> other;
    other.SetConnectDialog(&FDialog);
    other.Connect();
    return restored;
  };
  EXPECT_EQ(restore(), u"secret tiger");
  stored.SetValue(u"Password", FConnection.EncodePassword(u"older"));  // as it was stored without a key
  stored.SaveToFile((folder / "login").u16string());
  EXPECT_EQ(restore(), u"older");
  std::filesystem::remove(folder / "login.key");  // another key cannot read it
  EXPECT_EQ(restore(), u"");
  FDialog.SavePassword = false;
  ConnectTo(u"a");
  stored.LoadFromFile((folder / "login").u16string());
  EXPECT_EQ(stored.Value(u"Password"), u"");
}

TEST_F(ConnectDialogTest, ListsTheServersOfTheProvider) {
  class TServers : public TCRServerEnumerator {
   public:
    void GetServerList(TStrings& list) override { list.Add(u"known"); }
  };
  class TListing : public TTestConnection {
   public:
    Own<TCRServerEnumerator> CreateServerEnumerator() const override { return New<TServers>(); }
  };
  Made<TListing> connection;
  connection.SetConnectDialog(&FDialog);
  FDialog.UseServerHistory = false;
  TStrings servers;
  ConnectDialogHook = [&](TCustomConnectDialog& dialog) {
    dialog.GetServerList(servers);
    return true;
  };
  connection.Connect();
  EXPECT_EQ(servers.Text(), u"known\r\n");
}

TEST_F(ConnectDialogTest, MayConnectItselfAndAskAgain) {
  int asked = 0;
  ConnectDialogHook = [&](TCustomConnectDialog& dialog) {
    ++asked;
    FServer.Fail(u"connect");
    EXPECT_THROW(dialog.Connection()->Connect(), EDAError);
    dialog.Connection()->Connect();
    return true;
  };
  FConnection.Connect();
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(FConnection.ConnectCount(), 1);
  EXPECT_TRUE(FConnection.LoginPrompt);
}

TEST_F(ConnectDialogTest, CaptionsComeInSets) {
  const auto captions = [&] {
    return FDialog.Caption + u"," + FDialog.ConnectButton + u"," + FDialog.CancelButton + u"," +
           FDialog.ServerLabel.Caption() + u"," + FDialog.UsernameLabel.Caption() + u"," +
           FDialog.PasswordLabel.Caption();
  };
  EXPECT_EQ(captions(), u",,,,,");
  FDialog.SetLabelSet(9);
  EXPECT_EQ(captions(), u"Connect,Connect,Cancel,Server,User Name,Password");
  FDialog.SetLabelSet(3);
  EXPECT_EQ(captions(), u"Anmeldung,Ok,Abbrechen,Host-Zeichenfolge,Benutzername,Kennwort");
  EXPECT_EQ(FDialog.LabelSet(), 3);
  FDialog.ServerLabel.SetCaption(u"Datenbank");
  EXPECT_EQ(FDialog.LabelSet(), 0);
}

}  // namespace
}  // namespace tervak
