#include "tervak/universal/script.h"

#include "tervak/universal/connection.h"

namespace tervak {

TDAScriptProcessorClass TUniScript::GetProcessorClass() const {
  const auto* connection = dynamic_cast<TUniConnection*>(UsedConnection());
  if (!connection) throw EDatabaseError(u"Connection is not defined");
  return connection->GetProvider().GetScriptProcessorClass();
}

}  // namespace tervak
