#include "tool/task.h"

#include <limits>

#include "runtime/console.h"

namespace tervak {

TTaskParams::TTaskParams(TCommand& command, const String& text, StringView validNames) : FCommand(command) {
  const std::vector<String> valid = SplitDelimitedText(validNames, u',', u'"');
  const std::vector<String> tokens = SplitTokens(text);
  for (size_t i = 1; i < tokens.size(); ++i) {
    const String name = SubstrBefore(tokens[i], u"=");
    if (std::find(valid.begin(), valid.end(), LowerCase(name)) == valid.end())
      command.Log(name + u" is not a valid parameter");
    FParams.Add(tokens[i]);
  }
}

bool TTaskParams::Require(std::initializer_list<std::pair<StringView, StringView>> namesAndMessages) const {
  for (auto& [name, message] : namesAndMessages) {
    if (!Value(name).empty()) continue;
    FCommand.Log(String(message));
    return false;
  }
  return true;
}

String DelimiterText(const String& value) {
  const String lower = AnsiLowerCase(value);
  return lower == u"tab" ? u"\t" : lower == u"whitespace" ? u" " : value;
}

String QuoteText(const String& value) { return AnsiLowerCase(value) == u"chr(34)" ? u"\"" : value; }

TProgress::TProgress(int64_t total) : FTotal(total), FStart(GetTickCount()) {
  FNextDone = total > 0 ? 0 : std::numeric_limits<int64_t>::max();
}

double TProgress::Elapsed() const { return GetTickCount() - FStart; }

void TProgress::Advance(int64_t done) {
  const int percent = Percent(done, FTotal);
  FNextDone = done + std::max<int64_t>(FTotal / 200, 1);
  if (percent <= FPercent) return;
  FPercent = percent;
  if (TConsole::Get().IsTerminal())
    Draw(done);
  else
    TConsole::Get().Write(u".");
  FLineOpen = true;
  TConsole::Get().Flush();
}

void TProgress::EndLine() {
  if (std::exchange(FLineOpen, false)) TConsole::Get().WriteLine();
}

void TProgress::Finish(int64_t done) {
  FPercent = Percent(done, FTotal);
  if (TConsole::Get().IsTerminal()) Draw(done);
  FLineOpen = false;
  TConsole::Get().WriteLine();
}

void TProgress::Draw(int64_t done) {
  const double elapsed = Elapsed();
  TConsole::Get().Write(Format(u"\r%d / %d records    %d%%    Elapsed: ", done, FTotal, FPercent) +
                        FormatDuration(elapsed, false) + u"    Remaining: " +
                        FormatDuration(EstimateRemaining(elapsed, done, FTotal), false));
}

void TDots::Step(int64_t done) {
  const int percent = Percent(done, FTotal);
  if (percent <= FPercent) return;
  FPercent = percent;
  TConsole::Get().Write(u".");
  TConsole::Get().Flush();
}

}  // namespace tervak
