#include "tervak/tool/task.h"

#include <limits>

namespace tervak {

namespace {

// Of the program; a task does not read them.
constexpr StringView kProgramParams[] = {u"log", u"userid", u"mode", u"task", u"quit", u"prompt"};

constexpr StringView kSqlNames[] = {u"table",     u"schema",   u"lobfield",
                                    u"namefield", u"extfield", u"updatekey"};

// Without the quotes, if it holds no others than the two around it.
String Unquoted(const String& value) {
  const bool whole = value.size() > 1 && value.front() == u'"' && value.find(u'"', 1) == value.size() - 1;
  return whole ? value.substr(1, value.size() - 2) : value;
}

bool IsAmong(StringView name, TTaskParams::TNames names) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

}  // namespace

TTaskParams::TTaskParams(TCommand& command, const std::vector<String>& words, TNames names)
    : FCommand(command), FNames(names) {
  for (size_t i = 1; i < words.size(); ++i) {
    const String name = SubstrBefore(words[i], u"="), lower = LowerCase(name);
    if (!IsAmong(lower, names) && !IsAmong(lower, kProgramParams))
      command.Log(name + u" is not a valid parameter");
    FParams.Add(IsAmong(lower, kSqlNames) ? words[i] : name + u"=" + Unquoted(SubstrAfter(words[i], u"=")));
  }
}

String TTaskParams::Value(StringView name) const {
  Assert(IsAmong(name, FNames), "The task does not declare this parameter");
  return Trim(FParams.Value(name));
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
  const int percent = std::min(Percent(done, FTotal), 100);  // the total may be an estimate
  FNextDone = done + std::max<int64_t>(FTotal / 200, 1);
  if (percent <= FPercent) return;
  // One step may stand for many: a load sends lines by the hundred.
  const int64_t dots = std::min<int64_t>(percent - FPercent, done - FShown);
  FPercent = percent;
  FShown = done;
  if (TConsole::Get().IsTerminal())
    Draw(done);
  else
    TConsole::Get().Write(String(static_cast<size_t>(dots), u'.'));
  FLineOpen = true;
  TConsole::Get().Flush();
}

void TProgress::EndLine() {
  if (std::exchange(FLineOpen, false)) TConsole::Get().WriteLine();
}

void TProgress::Finish(int64_t done) {
  if (FTotal <= 0) FTotal = done;  // nobody could tell it before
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
  FLineOpen = true;
  TConsole::Get().Write(u".");
  TConsole::Get().Flush();
}

void TDots::EndLine() {
  if (std::exchange(FLineOpen, false)) TConsole::Get().WriteLine();
}

}  // namespace tervak
