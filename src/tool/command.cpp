#include "tervak/tool/command.h"

#include "tervak/tool/console.h"

namespace tervak {

String ErrorText(const std::exception& error) {
  return dynamic_cast<const std::bad_alloc*>(&error) ? u"There is not enough memory."
                                                     : FromUtf8(error.what());
}

template <class F>
static void RunGuarded(TCommand& command, TLogger& logger, F&& run) {
  command.SetLogger(&logger);
  String message;
  try {
    try {
      run();
      return;
    } catch (const EAbort&) {
      return;
    } catch (const std::exception& e) {
      message = ErrorText(e);
    }
    logger.Log(message);
  } catch (const Exception& e) {  // the log file cannot be written; an echo has come before that
    if (!logger.Echo()) TConsole::Get().WriteMessage(message);
    if (e.Message() != message) TConsole::Get().WriteLine(e.Message());
  }
}

void RunCommand(TCommand& command, TLogger& logger, const String& text) {
  RunGuarded(command, logger, [&] { command.Execute(text); });
}

void RunTask(TTask& task, TLogger& logger, const std::vector<String>& words) {
  RunGuarded(task, logger, [&] { task.Run(words); });
}

}  // namespace tervak
