#include "tervak/tool/logger.h"

#include "tervak/runtime/datetime.h"
#include "tervak/runtime/streams.h"
#include "tervak/tool/console.h"

namespace tervak {

void TLogger::Log(const String& message) {
  if (FEcho) TConsole::Get().WriteMessage(message);
  AppendToFile(message);
}

void TLogger::AppendToFile(const String& message) {
  if (FLogFile.empty()) return;
  TFileStream file(FLogFile, TFileMode::Append);
  AnsiString line =
      WideToAnsi(u"[" + FormatDateTime(u"yyyy-mm-dd hh:mm:ss:zzz", Now()) + u"] " + message + u"\r\n");
  file.WriteExact(line.data(), line.size());
}

}  // namespace tervak
