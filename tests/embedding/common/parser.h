#pragma once

double ParseRaise(const char* text);  // "5%"
