#include <cstdio>

#include "runtime/console.h"
#include "runtime/text.h"
#include "tool/application.h"

int main(int argc, char** argv) {
  using namespace tervak;
  try {
    std::vector<String> arguments;
    for (int i = 0; i < argc; ++i) arguments.push_back(AnsiToWide(argv[i]));
    int code = RunTervak(std::move(arguments));
    TConsole::Get().Flush();
    return code;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
