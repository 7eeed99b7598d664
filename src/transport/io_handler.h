#pragma once

#include <vector>

#include "runtime/component.h"
#include "transport/vio.h"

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

 private:
  friend struct TCRIOHandlerUtils;
  std::vector<TObject*> FClients;  // not owned; each takes itself off
};

struct TCRIOHandlerUtils {
  static void RegisterClient(TCRIOHandler* handler, TObject* client);
  static void UnRegisterClient(TCRIOHandler* handler, TObject* client);
};

}  // namespace tervak
