// What hangs on an event: an application's handler on a component's, or a callback on a provider's. It may free
// the object that calls it, and may replace itself.
#pragma once

#include <functional>
#include <memory>

#include "tervak/runtime/held_object.h"

namespace tervak {

template <class Signature>
class THandler;

template <class... Args>
class THandler<void(Args...)> {
 public:
  using TCall = std::function<void(Args...)>;
  THandler() = default;
  THandler(std::nullptr_t) {}
  template <class F>
  requires(std::is_constructible_v<TCall, F> && !std::is_same_v<std::decay_t<F>, THandler>) THandler(F&& call)
      : FCall(std::make_shared<const TCall>(std::forward<F>(call))) {}

  explicit operator bool() const { return FCall && *FCall; }
  void operator()(Args... args) const {
    const auto held = FCall;
    const THeldObject::InUse use(SenderOf(args...));
    (*held)(std::forward<Args>(args)...);
  }

 private:
  template <class First, class... Rest>
  static THeldObject* SenderOf(First& first, Rest&...) {
    if constexpr (std::is_convertible_v<First*, THeldObject*>) return &first;
    return nullptr;
  }
  static THeldObject* SenderOf() { return nullptr; }

  std::shared_ptr<const TCall> FCall;
};

}  // namespace tervak
