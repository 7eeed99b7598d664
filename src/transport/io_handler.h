#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <vector>

#include "tervak/runtime/component.h"
#include "tervak/transport/vio.h"

namespace tervak {

// Carries connections over something else than plain TCP (TLS, SSH): an application derives from it and gives
// it to its connection components, which the handler lists as its clients.
class TCRIOHandler : public TComponent {
 public:
  using TComponent::TComponent;

  // A stream to host and port, connected. `timeout` in seconds, 0 for none. Raises SocketException.
  virtual std::unique_ptr<TCRVio> Open(const String& host, int port, int timeout) = 0;
  // Starts TLS anew on the same connection, as listeners ask for that hand a connection on. `stream` came from
  // Open. Raises SocketException; so does this one, for handlers that cannot do it.
  virtual void NewHandshake(TCRVio& stream);

  const std::vector<TObject*>& Clients() const { return FClients; }

  // For who keeps connections beyond their use, as a pool does, from any thread. The handler calls `release`
  // when it ends, and no connection through it may stay. False: it is ending already.
  bool AddKeeper(const void* keeper, std::function<void()> release);

 protected:
  void BeforeDestruction() noexcept override;

 private:
  friend struct TCRIOHandlerUtils;
  std::vector<TObject*> FClients;  // not owned; each takes itself off
  std::mutex FLock;                // of the next two
  std::map<const void*, std::function<void()>> FKeepers;
  bool FEnding = false;
};

struct TCRIOHandlerUtils {
  static void RegisterClient(TCRIOHandler* handler, TObject* client);
  static void UnRegisterClient(TCRIOHandler* handler, TObject* client);
};

}  // namespace tervak
