// Every command of the prompt and every task of the command line.
#pragma once

#include "tervak/tool/command.h"

namespace tervak {

class TConnectCmd : public TCommand {  // connect user/password@server [as mode]
 public:
  void Execute(const String& text) override;
  bool NeedsSession() const override { return false; }

 private:
  String ReadPassword();
};
class TDisconnectCmd : public TCommand {
 public:
  void Execute(const String& text) override;
  bool NeedsSession() const override { return false; }
};
class TSqlCmd : public TCommand {  // one statement; a query prints its rows
 public:
  void Execute(const String& text) override;
};
class TVResultCmd : public TCommand {  // a query whose rows print as blocks
 public:
  void Execute(const String& text) override;
};
class TScriptCmd : public TCommand {  // @file
 public:
  void Execute(const String& text) override;
};
class TEnhanceCmd : public TTask {  // desc table
 public:
  void Execute(const String& text) override;
  void Run(const std::vector<String>& words) override;
};
class TLoadCmd : public TTask {
 public:
  void Run(const std::vector<String>& words) override;
};
class TUnloadCmd : public TTask {
 public:
  void Run(const std::vector<String>& words) override;
};
class TLobExportCmd : public TTask {
 public:
  void Run(const std::vector<String>& words) override;
};
class TLobImportCmd : public TTask {
 public:
  void Run(const std::vector<String>& words) override;
};

}  // namespace tervak
