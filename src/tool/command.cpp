#include "tool/command.h"

#include "runtime/console.h"

namespace tervak {

void RunCommand(TCommand& command, TLogger& logger, const String& text) {
  command.SetLogger(&logger);
  String message;
  try {
    try {
      command.Execute(text);
      return;
    } catch (const EAbort&) {
      return;
    } catch (const Exception& e) {
      message = e.Message();
    } catch (const std::exception& e) {
      message = FromUtf8(e.what());
    }
    logger.Log(message);
  } catch (const Exception& e) {  // the log file cannot be written; an echo has come before that
    if (!logger.Echo()) TConsole::Get().WriteLine(message);
    if (e.Message() != message) TConsole::Get().WriteLine(e.Message());
  }
}

}  // namespace tervak
