// Errors as the client sees them.
#pragma once

#include <stdexcept>
#include <string>

namespace tervak::standin {

// `position` counts from 0 in the statement's text; what() begins with "ORA-" and the code.
struct OraError : std::runtime_error {
  OraError(int code, const std::string& text, int position = 0);
  std::string Text() const;  // without the code
  int code;
  int position;
  bool dynamic = false;  // of a statement that PL/SQL made while it ran
};
// The standard text of an error code, without the code.
std::string ErrorText(int code);
[[noreturn]] void Raise(int code, int position = 0);
[[noreturn]] void RaiseNamed(int code, const std::string& name, int position = 0);

}  // namespace tervak::standin
