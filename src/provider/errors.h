#pragma once

#include "tervak/provider/provider_types.h"

namespace tervak {

class TComponent;

// Every error that a database reports. A provider derives its own class (through Raisable) and answers the
// two questions.
class EDAError : public Raisable<EDAError, EDatabaseError> {
 public:
  EDAError(int errorCode, String message) : Raisable(std::move(message)), ErrorCode(errorCode) {}

  virtual bool IsFatalError() const { return false; }    // the connection is lost
  virtual bool IsKeyViolation() const { return false; }  // a unique key has the value already

  int ErrorCode;
  TComponent* Component = nullptr;  // whose operation failed
  bool IsTold = false;              // the connection's owner has been asked what is to become of it
};

// The connection was lost and is back: whoever can repeat the interrupted operation catches this and does.
class EFailOver : public Raisable<EFailOver, Exception> {
 public:
  explicit EFailOver(TConnLostCause cause) : Raisable(String()), ConnLostCause(cause) {}
  TConnLostCause ConnLostCause;
};

}  // namespace tervak
