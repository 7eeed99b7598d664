// What an application hangs on a component's event. The handler may free the component that calls it, and may
// replace itself.
#pragma once

#include <functional>
#include <memory>

#include "runtime/component.h"

namespace tervak {

template <class Signature>
class THandler;

template <class Sender, class... Args>
class THandler<void(Sender, Args...)> {
 public:
  using TCall = std::function<void(Sender, Args...)>;
  THandler() = default;
  THandler(std::nullptr_t) {}
  template <class F>
  requires(std::is_constructible_v<TCall, F> && !std::is_same_v<std::decay_t<F>, THandler>) THandler(F&& call)
      : FCall(std::make_shared<const TCall>(std::forward<F>(call))) {}

  explicit operator bool() const { return FCall && *FCall; }
  void operator()(Sender sender, Args... args) const {
    const auto held = FCall;
    if constexpr (std::is_convertible_v<Sender, TComponent&>) {
      const TComponent::InUse use(sender);
      (*held)(sender, std::forward<Args>(args)...);
    } else {
      (*held)(sender, std::forward<Args>(args)...);
    }
  }

 private:
  std::shared_ptr<const TCall> FCall;
};

}  // namespace tervak
