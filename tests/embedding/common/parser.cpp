#include "common/parser.h"

#include <cstdlib>

double ParseRaise(const char* text) { return 1 + std::atof(text) / 100; }
