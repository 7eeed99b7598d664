#include <cstdio>

#include "tervak/runtime/file_name.h"
#include "tervak/tool/application.h"
#include "tervak/tool/command.h"
#include "tervak/tool/console.h"
#include "tervak/tool/data_operator.h"
#include "tervak/tool/interrupt.h"

namespace {

using namespace tervak;

// The exit code; 1 also when `run` raises, which a message on the error output tells.
template <class F>
int Guarded(F&& run) {
  try {
    return run();
  } catch (const TExitProgram& exit) {
    return exit.Code;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}

int Run(int argc, char** argv) {
  std::vector<String> arguments;
  for (int i = 0; i < argc; ++i) arguments.push_back(FileNameFromBytes(argv[i]));
  return RunTervak(std::move(arguments));
}

}  // namespace

int main(int argc, char** argv) {
  TInterrupt::HandleSignals();
  if (!TConsole::Get().HoldStandardHandles()) {
    std::fputs("Standard output is closed.\n", stderr);
    return 1;
  }
  const int code = Guarded([&] { return Run(argc, argv); });
  TDataOperator::Close();
  const auto flush = [] {
    TConsole::Get().Flush();
    return 0;
  };
  if (code == 0) return Guarded(flush);
  Quietly(flush);  // a failure was told
  return code;
}
