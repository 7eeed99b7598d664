#pragma once

#include "tervak/universal/ora_pool.h"

namespace tervak {

// Sessions that a client library keeps: each connection takes one, under its own user, and gives it back when it
// ends. So there are no idle connections here.
class TOraOCIConnectionPool : public TCRConnectionPool {
 public:
  using TCRConnectionPool::TCRConnectionPool;

 protected:
  void Connect(TCRConnection& connection) override;
  bool KeepsConnections() const override { return false; }
  void BeforeDestruction() noexcept override;

 private:
  void CreatePool(const TOCIConnection& connection);

  std::mutex FLock;
  Ref<TOCIEnvironment> FEnvironment;
  OCIHandle FhOCISPool = nullptr;
  String FPoolName;  // empty: there is none yet
};

}  // namespace tervak
