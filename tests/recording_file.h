// Recorded traffic of real servers, in tests/recordings. A test whose recording is missing fails.
#pragma once

#include <fstream>
#include <stdexcept>
#include <string>

inline std::ifstream OpenRecording(const std::string& name) {
  std::ifstream file("tests/recordings/" + name);
  if (!file)
    throw std::runtime_error("No recording " + name + ": run the tests from the top of the checkout.");
  return file;
}
