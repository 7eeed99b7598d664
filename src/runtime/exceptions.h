// Every error is an Exception. One that is kept for later is raised with Raise(), which keeps its class;
// `throw` of a reference would cut it down to the type of the reference.
#pragma once

#include <exception>
#include <functional>

#include "tervak/runtime/types.h"

namespace tervak {

class Exception : public std::exception {
 public:
  explicit Exception(String message) : FMessage(std::move(message)) {}

  const String& Message() const { return FMessage; }
  const char* what() const noexcept override;  // the message in UTF-8

  [[noreturn]] virtual void Raise() const { throw *this; }
  virtual std::unique_ptr<Exception> Clone() const { return std::make_unique<Exception>(*this); }

 private:
  String FMessage;
  mutable std::string FWhat;
};

// class EMine : public Raisable<EMine, EBase> { using Raisable::Raisable; };
template <class Self, class Base>
class Raisable : public Base {
 public:
  using Base::Base;
  [[noreturn]] void Raise() const override { throw static_cast<const Self&>(*this); }
  std::unique_ptr<Exception> Clone() const override {
    return std::make_unique<Self>(static_cast<const Self&>(*this));
  }
};

#define TERVAK_EXCEPTION(Name, Base)         \
  class Name : public Raisable<Name, Base> { \
   public:                                   \
    using Raisable::Raisable;                \
  }

TERVAK_EXCEPTION(EAbort, Exception);  // ends an operation without a word to the user
TERVAK_EXCEPTION(EAssertionFailed, Exception);
TERVAK_EXCEPTION(EConvertError, Exception);
TERVAK_EXCEPTION(EVariantError, EConvertError);
TERVAK_EXCEPTION(ERangeError, Exception);
TERVAK_EXCEPTION(EInvalidCast, Exception);
TERVAK_EXCEPTION(EListError, Exception);
TERVAK_EXCEPTION(EStreamError, Exception);
TERVAK_EXCEPTION(EFileError, EStreamError);  // a file cannot be opened, made or deleted; names it
TERVAK_EXCEPTION(EOSError, Exception);
TERVAK_EXCEPTION(EDatabaseError, Exception);

// Always on. Raises EAssertionFailed with the text, or "Assertion failure" without one.
[[noreturn]] void AssertionFailed(const char* text);
[[noreturn]] void AssertionFailed(const String& text);
inline void Assert(bool condition, const char* text = "") {
  if (!condition) [[unlikely]]
    AssertionFailed(text);
}
inline void Assert(bool condition, const String& text) {
  if (!condition) [[unlikely]]
    AssertionFailed(text);
}
[[noreturn]] void Abort();  // raises EAbort, "Operation aborted"

// Runs a step of a destruction: what it throws is dropped, and the next step runs.
template <class F>
void Quietly(F&& step) noexcept {
  try {
    step();
  } catch (...) {
  }
}

// Runs a step and its end. The end comes also when the step fails; then the error of the step is the one that counts.
template <class Step, class End>
void WithEnd(Step&& step, End&& end) {
  try {
    step();
  } catch (...) {
    Quietly(end);
    throw;
  }
  end();
}

// For an error that no caller can receive, as a timer's: inside a catch. Goes to the handler, or to standard
// error without one.
extern std::function<void(const Exception&)> ApplicationExceptionHandler;
void HandleException() noexcept;

}  // namespace tervak
