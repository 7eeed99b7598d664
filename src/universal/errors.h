#pragma once

#include "tervak/provider/errors.h"

namespace tervak {

// A database's error as the universal components raise it, whatever the provider.
class EUniError : public Raisable<EUniError, EDAError> {
 public:
  explicit EUniError(const EDAError& inner)
      : Raisable(inner.ErrorCode, inner.Message()), FInnerError(inner.Clone()) {
    Component = inner.Component;
    IsTold = inner.IsTold;
  }
  const EDAError& InnerError() const { return static_cast<const EDAError&>(*FInnerError); }
  bool IsFatalError() const override { return InnerError().IsFatalError(); }
  bool IsKeyViolation() const override { return InnerError().IsKeyViolation(); }

 private:
  std::shared_ptr<const Exception> FInnerError;
};

template <class F>
decltype(auto) WrapErrors(F&& operation) {
  try {
    return operation();
  } catch (const EUniError&) {
    throw;
  } catch (const EDAError& error) {
    throw EUniError(error);
  }
}

}  // namespace tervak
