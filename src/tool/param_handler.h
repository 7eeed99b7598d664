// The name=value arguments of a one-shot run.
#pragma once

#include "tervak/tool/command.h"

namespace tervak {

class TParamHandler {
 public:
  explicit TParamHandler(std::vector<String> arguments);  // the program's path first

  // Opens the log, connects and runs at most one task. Does nothing without arguments.
  void Execute();
  bool Quit() const { return FQuit; }  // the run asked to end the program

 private:
  String Value(StringView name) const { return Trim(FParams.Value(name)); }
  String MaskedCommandLine() const;
  void RunWanted(TLogger& logger);

  std::vector<String> FArguments;
  TStringList FParams;
  bool FQuit = false;
};

}  // namespace tervak
