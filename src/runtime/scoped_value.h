// What is changed for a while and put back on every way out, by an exception too.
#pragma once

#include <utility>

namespace tervak {

// Gives `target` another value until the end of the scope, then its old one:
//   const ScopedValue busy(FBusy, true);
template <class T>
class ScopedValue {
 public:
  template <class V>
  ScopedValue(T& target, V&& value) : FTarget(target), FOld(std::exchange(target, std::forward<V>(value))) {}
  ~ScopedValue() { FTarget = std::move(FOld); }
  ScopedValue(const ScopedValue&) = delete;
  ScopedValue& operator=(const ScopedValue&) = delete;

 private:
  T& FTarget;
  T FOld;
};

// Runs `action` at the end of the scope. The action must not throw; put steps that can fail into Quietly(...).
template <class F>
class Finally {
 public:
  explicit Finally(F action) : FAction(std::move(action)) {}
  ~Finally() { FAction(); }
  Finally(const Finally&) = delete;
  Finally& operator=(const Finally&) = delete;

 private:
  F FAction;
};

}  // namespace tervak
