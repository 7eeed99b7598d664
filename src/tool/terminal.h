// The modes of the terminal at standard input. A signal that ends or stops the program first puts back the
// modes that the terminal had at the first change, then takes its usual course.
#pragma once

#include <termios.h>

namespace tervak {

termios TerminalModes();
// Also arms the signals. A stopped program has lost its modes: set them again before every read.
void SetTerminalModes(const termios& modes);
void RestoreTerminal();

}  // namespace tervak
