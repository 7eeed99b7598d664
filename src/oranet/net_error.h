#pragma once

#include "tervak/runtime/exceptions.h"

namespace tervak {

// Everything that goes wrong between the client and the server, as one exception. Code is the Oracle error
// number, or -1 where there is none; the text of a server's error comes from the server, without its line
// end.
class TNetError : public Raisable<TNetError, Exception> {
 public:
  TNetError(int code, String text) : Raisable(std::move(text)), FCode(code) {}
  int Code() const { return FCode; }

 private:
  int FCode;
};

// What a break ends a call with.
constexpr int kCancelled = 1013;
constexpr const char16_t* kCancelledText = u"ORA-01013: user requested cancel of current operation";

}  // namespace tervak
