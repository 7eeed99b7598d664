#pragma once

#include "tervak/oracle/oracle_home.h"

namespace tervak {

// The client's own form of a value: a locator, a time. It ends with its holder, and keeps its environment alive.
class TOCIDescriptor {
 public:
  explicit TOCIDescriptor(uint32_t type) : FType(type) {}
  TOCIDescriptor(const TOCIDescriptor&) = delete;
  TOCIDescriptor& operator=(const TOCIDescriptor&) = delete;
  ~TOCIDescriptor() { Free(); }

  explicit operator bool() const { return FHandle; }
  void Alloc(Ref<TOCIEnvironment> environment);  // in place of the one before
  void Free() noexcept;
  TOCIEnvironment& Environment() const { return *FEnvironment; }
  OCIHandle Handle() const { return FHandle; }
  OCIHandle* Cell() { return &FHandle; }

 private:
  uint32_t FType;
  Ref<TOCIEnvironment> FEnvironment;
  OCIHandle FHandle = nullptr;
};

}  // namespace tervak
