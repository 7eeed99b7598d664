// One statement typed at the prompt, or one task of the command line, is one command object: made, given a
// logger, executed once.
#pragma once

#include "tervak/runtime/object.h"
#include "tervak/tool/logger.h"
#include "tervak/tool/text_util.h"

namespace tervak {

// Thrown to end the program: the console cannot be used for a question. No error handler catches it.
struct TExitProgram {
  int Code;
};

class TCommand {
 public:
  virtual ~TCommand() = default;
  virtual void Execute(const String& text) = 0;
  virtual bool NeedsSession() const { return true; }  // the one that the user has set up

  void SetLogger(TLogger* logger) { FLogger = logger; }  // not owned
  TLogger* GetLogger() const { return FLogger; }
  void Log(const String& message) { FLogger->Log(message); }

 private:
  TLogger* FLogger = nullptr;
};

// A command of name=value words. The program's command line gives them as they are; at the prompt blanks and
// quotes separate them.
class TTask : public TCommand {
 public:
  void Execute(const String& text) override { Run(SplitTokens(text)); }
  virtual void Run(const std::vector<String>& words) = 0;  // the first is the command or the program
};

String ErrorText(const std::exception& error);

// Runs a command to its end. What it does not catch itself is logged here, so that neither the prompt nor a
// batch run stops; when even logging fails (a full disk), the message goes to the console.
void RunCommand(TCommand& command, TLogger& logger, const String& text);
void RunTask(TTask& task, TLogger& logger, const std::vector<String>& words);

}  // namespace tervak
