// The prompt loop: gathers lines into a statement and hands it to the command that its first word names.
#pragma once

#include "tervak/tool/command.h"
#include "tervak/tool/statement_text.h"

namespace tervak {

class TCommandHandler {
 public:
  void Start();  // until "exit" or the end of the input

 private:
  std::optional<String> ReadLine(const String& prompt);
  void HandleLine(const String& line);
  void Dispatch();

  int FLineNo = 1;
  TStatementText FStatement;  // the lines so far
  bool FIsCut = false;        // a part of it is lost: it is read to its end, and dropped
};

// The command for a statement, and the text it gets.
struct TDispatched {
  std::unique_ptr<TCommand> Command;
  String Text;
};
TDispatched CommandFor(const String& statement);

}  // namespace tervak
