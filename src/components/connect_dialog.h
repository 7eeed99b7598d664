#pragma once

#include "tervak/runtime/component.h"
#include "tervak/runtime/strings.h"

namespace tervak {

class TCustomConnectDialog;
class TCustomDAConnection;

// One input of the dialog.
class TConnectDialogOption {
 public:
  TConnectDialogOption(TCustomConnectDialog& owner, int order) : FOwner(owner), FOrder(order) {}
  TConnectDialogOption(const TConnectDialogOption&) = delete;
  TConnectDialogOption& operator=(const TConnectDialogOption& other);  // caption and visibility

  const String& Caption() const { return FCaption; }
  void SetCaption(const String& value);
  bool Visible = true;  // offered, remembered and restored
  int Order() const { return FOrder; }
  void SetOrder(int value) {
    if (value >= 0) FOrder = value;
  }

 private:
  friend class TCustomConnectDialog;
  TCustomConnectDialog& FOwner;
  String FCaption;
  int FOrder;
};

// Asks the user for server, name and password before a connection connects. What the user sees is the
// application's: ConnectDialogHook shows the captions, puts the answers into the connection, and returns
// False when the user gives up. It may connect, too, and ask again when that fails.
//
// Remembers servers and, for each name that ApplicationHooks give, the last login in
// $XDG_CONFIG_HOME/tervak/login. The password only when told to: encrypted, by a key of the user's own in the file
// login.key beside it. Both files are the user's alone.
class TCustomConnectDialog : public TComponent {
 public:
  using TComponent::TComponent;

  // Captions in one of eight languages: English, French, German, Italian, Polish, Portuguese, Russian,
  // Spanish. 0: those that were set one by one.
  int LabelSet() const { return FLabelSet; }
  void SetLabelSet(int value);
  String Caption, ConnectButton, CancelButton;
  TConnectDialogOption ServerLabel{*this, 0}, UsernameLabel{*this, 1}, PasswordLabel{*this, 2};
  std::vector<const TConnectDialogOption*> SortedOptions() const;  // by their Order

  bool StoreLogInfo = true;      // remember and restore
  bool SavePassword = false;     // together with that
  bool UseServerHistory = true;  // GetServerList gives the servers connected to before, the latest first, and
                                 // not those that the provider knows

  bool Execute(TCustomDAConnection& connection);
  void GetServerList(TStrings& list) const;  // the provider's are only known during Execute
  TCustomDAConnection* Connection() const { return FConnection; }  // during Execute

 protected:
  // Of the present label set. 0 to 5 are the title, name, password, server and the two buttons; the others,
  // up to 13, are for dialogs with more inputs.
  String GetString(int index) const;

 private:
  friend class TConnectDialogOption;
  void Restore();
  void Save() const;

  TCustomDAConnection* FConnection = nullptr;
  int FLabelSet = 0;
};

extern std::function<bool(TCustomConnectDialog& dialog)> ConnectDialogHook;

}  // namespace tervak
