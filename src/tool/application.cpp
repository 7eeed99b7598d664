#include "tool/application.h"

#include "tool/command_handler.h"
#include "tool/help.h"
#include "tool/param_handler.h"

namespace tervak {

int RunTervak(std::vector<String> arguments) {
  TParamHandler params(std::move(arguments));
  params.Execute();
  if (!params.Quit()) {
    PrintBanner();
    TCommandHandler().Start();
  }
  return 0;
}

}  // namespace tervak
