#include <cstdio>

#include "runtime/console.h"
#include "runtime/text.h"
#include "tool/application.h"
#include "tool/command.h"
#include "tool/data_operator.h"

int main(int argc, char** argv) {
  using namespace tervak;
  int code = 1;
  try {
    std::vector<String> arguments;
    for (int i = 0; i < argc; ++i) arguments.push_back(AnsiToWide(argv[i]));
    code = RunTervak(std::move(arguments));
  } catch (const TExitProgram& exit) {
    code = exit.Code;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
  }
  TDataOperator::Close();
  TConsole::Get().Flush();
  return code;
}
