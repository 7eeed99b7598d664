// The text of an error, to compare with.
#pragma once

#include <ostream>

#include "tervak/runtime/exceptions.h"
#include "tervak/runtime/text.h"

namespace tervak {

inline void PrintTo(const String& text, std::ostream* os) { *os << '"' << ToUtf8(text) << '"'; }

template <class F>
String MessageOf(F&& call) {
  try {
    call();
  } catch (const Exception& error) {
    return error.Message();
  }
  return u"(nothing was raised)";
}

}  // namespace tervak
