#include "tervak/tool/application.h"

#include "tervak/tool/command_handler.h"
#include "tervak/tool/help.h"
#include "tervak/tool/param_handler.h"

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
