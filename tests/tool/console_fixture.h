// Feeds the console and keeps what the program writes to it.
#pragma once

#include <gtest/gtest.h>

#include <deque>

#include "tervak/runtime/text.h"
#include "tervak/tool/console.h"

namespace tervak {

class ConsoleTest : public ::testing::Test {
 protected:
  ConsoleTest() {
    TConsole& console = TConsole::Get();
    console.Output = [this](AnsiView text) { Written += text; };
    console.Input = [this]() -> std::optional<AnsiString> {
      if (Typed.empty()) return std::nullopt;
      AnsiString line = Typed.front();
      Typed.pop_front();
      return line;
    };
  }
  ~ConsoleTest() override {
    TConsole::Get().Output = nullptr;
    TConsole::Get().Input = nullptr;
  }

  AnsiString Written;
  std::deque<AnsiString> Typed;
};

}  // namespace tervak
