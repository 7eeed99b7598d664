#include "tool/command.h"

#include "tool/console.h"

namespace tervak {

String ErrorText(const std::exception& error) {
  return dynamic_cast<const std::bad_alloc*>(&error) ? u"There is not enough memory."
                                                     : FromUtf8(error.what());
}

void RunCommand(TCommand& command, TLogger& logger, const String& text) {
  command.SetLogger(&logger);
  String message;
  try {
    try {
      command.Execute(text);
      return;
    } catch (const EAbort&) {
      return;
    } catch (const std::exception& e) {
      message = ErrorText(e);
    }
    logger.Log(message);
  } catch (const Exception& e) {  // the log file cannot be written; an echo has come before that
    if (!logger.Echo()) TConsole::Get().WriteLine(message);
    if (e.Message() != message) TConsole::Get().WriteLine(e.Message());
  }
}

}  // namespace tervak
