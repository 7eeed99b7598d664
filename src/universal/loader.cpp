#include "tervak/universal/loader.h"

#include "tervak/universal/connection.h"

namespace tervak {

TUniLoader::TUniLoader(TComponent* owner)
    : TDALoader(owner),
      SpecificOptions(okLoader, [this]() -> const TUniProvider& { return GetProvider(); }) {}

const TUniProvider& TUniLoader::GetProvider() const {
  const auto* const connection = dynamic_cast<const TUniConnection*>(Connection());
  if (!connection) throw EDatabaseError(u"Connection is not defined");
  return connection->GetProvider();
}

void TUniLoader::AssignTo(TPersistent& target) const {
  TDALoader::AssignTo(target);
  if (auto* const loader = dynamic_cast<TUniLoader*>(&target))
    loader->SpecificOptions.Assign(SpecificOptions);
}

}  // namespace tervak
