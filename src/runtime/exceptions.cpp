#include "runtime/exceptions.h"

#include "runtime/text.h"

namespace tervak {

const char* Exception::what() const noexcept {
  try {
    if (FWhat.empty()) FWhat = ToUtf8(FMessage);
    return FWhat.c_str();
  } catch (...) {
    return "out of memory";
  }
}

void AssertionFailed(const String& text) {
  throw EAssertionFailed(text.empty() ? u"Assertion failure" : text);
}
void AssertionFailed(const char* text) { AssertionFailed(FromUtf8(text)); }
void Abort() { throw EAbort(u"Operation aborted"); }

}  // namespace tervak
