// What the four data tasks share: their parameters and their progress display.
#pragma once

#include <span>

#include "tervak/runtime/threads.h"
#include "tervak/tool/command.h"
#include "tervak/tool/console.h"

namespace tervak {

// The name=value words of a task. The first word is skipped. Names compare without case. A value in double
// quotes loses them, but for the name of a table or column, where they count.
class TTaskParams {
 public:
  using TNames = std::span<const StringView>;

  // `names` are the task's own parameters, beside those of the program. Logs a warning for every other one.
  TTaskParams(TCommand& command, const std::vector<String>& words, TNames names);

  String Value(StringView name) const;  // of one of the task's own
  String Lower(StringView name) const { return AnsiLowerCase(Value(name)); }
  bool Yes(StringView name) const { return Lower(name) == u"y"; }
  int Number(StringView name, int fallback) const { return StrToIntDef(Value(name), fallback); }

  // False, and the message logged, at the first parameter that is missing.
  bool Require(std::initializer_list<std::pair<StringView, StringView>> namesAndMessages) const;

 private:
  TCommand& FCommand;
  TNames FNames;
  TStringList FParams;
};

String DelimiterText(const String& value);  // "tab" and "whitespace" stand for characters
String QuoteText(const String& value);      // "chr(34)" too

// The share of work done: a line that is redrawn on a terminal, a dot for every whole percent elsewhere.
class TProgress {
 public:
  explicit TProgress(int64_t total);
  ~TProgress() {
    Quietly([&] { EndLine(); });
  }
  void Step(int64_t done) {
    if (done >= FNextDone) Advance(done);
  }
  void EndLine();             // other text follows
  void Finish(int64_t done);  // draws the line a last time
  double Elapsed() const;     // milliseconds

 private:
  void Advance(int64_t done);
  void Draw(int64_t done);

  int64_t FTotal;
  int64_t FNextDone;  // where the next whole percent begins
  int64_t FShown = 0;
  int FPercent = 0;
  bool FLineOpen = false;
  uint32_t FStart;
};

// A dot for every whole percent, everywhere, on a line of their own.
class TDots {
 public:
  explicit TDots(int64_t total) : FTotal(total) {}
  ~TDots() {
    Quietly([] { TConsole::Get().WriteLine(); });
  }
  void Step(int64_t done);
  void EndLine();  // other text follows

 private:
  int64_t FTotal;
  int FPercent = 0;
  bool FLineOpen = false;
};

// Runs the task and logs how long it took.
template <class F>
void LogElapsed(TCommand& command, F&& task) {
  const uint32_t start = GetTickCount();
  task();
  command.Log(MillisecondsToText(GetTickCount() - start));
}

}  // namespace tervak
