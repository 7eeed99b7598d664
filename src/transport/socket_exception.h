#pragma once

#include "tervak/runtime/exceptions.h"

namespace tervak {

// A connection that could not be made, or broke. ErrorCode is the system's errno, 0 when there is none.
class SocketException : public Raisable<SocketException, Exception> {
 public:
  explicit SocketException(String message, int errorCode = 0)
      : Raisable(std::move(message)), FErrorCode(errorCode) {}
  int ErrorCode() const { return FErrorCode; }

 private:
  int FErrorCode;
};

}  // namespace tervak
