// The prompt loop: gathers lines into a statement and hands it to the command that its first word names.
#pragma once

#include "tool/command.h"

namespace tervak {

class TCommandHandler {
 public:
  void Start();  // until "exit" or the end of the input

 private:
  void HandleLine(const String& line);
  void Dispatch();
  // Procedures, packages and blocks hold ";" themselves: they end with a line that ends with "/".
  bool UsesSlashTerminator() const;

  int FLineNo = 1;
  String FStatement;  // the lines so far, each ended by CR LF
};

// The command for a statement, and the text it gets.
struct TDispatched {
  std::unique_ptr<TCommand> Command;
  String Text;
};
TDispatched CommandFor(const String& statement);

}  // namespace tervak
