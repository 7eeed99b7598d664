#include "tervak/runtime/exceptions.h"

#include <cstdio>

#include "tervak/runtime/text.h"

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

std::function<void(const Exception&)> ApplicationExceptionHandler;

void HandleException() noexcept {
  Quietly([] {
    try {
      throw;
    } catch (const EAbort&) {  // silent
    } catch (const Exception& e) {
      if (ApplicationExceptionHandler) return ApplicationExceptionHandler(e);
      std::fprintf(stderr, "%s\n", e.what());
    } catch (const std::exception& e) {
      std::fprintf(stderr, "%s\n", e.what());
    }
  });
}

}  // namespace tervak
