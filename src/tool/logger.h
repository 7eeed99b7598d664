// Messages to the console and, with a time stamp, to a log file.
#pragma once

#include "tervak/runtime/types.h"

namespace tervak {

class TLogger {
 public:
  void SetLogFile(String name) { FLogFile = std::move(name); }
  void SetEcho(bool echo) { FEcho = echo; }
  bool Echo() const { return FEcho; }
  void Log(const String& message);  // raises when the log file cannot be written
  // One line "[yyyy-mm-dd hh:mm:ss:zzz] message" CR LF. The file is opened for every message, so that other
  // programs may read it in between.
  void AppendToFile(const String& message);

 private:
  String FLogFile;
  bool FEcho = true;
};

}  // namespace tervak
