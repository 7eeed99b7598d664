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
  } catch (const Exception& e) {  // the log file cannot be written
    TConsole::Get().WriteLine(message.empty() ? e.Message() : message + u"\r\n" + e.Message());
  }
}

}  // namespace tervak
