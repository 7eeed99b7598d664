#include "client_calls.h"

namespace tervak {

TFacts& Facts() {
  static auto* facts = new TFacts;
  return *facts;
}

const TOCI8API& ClientCalls() {
  static const TOCI8API api = [] {
    TOCI8API made = DirectAPI();
    InstallTimes(made);
    InstallSessions(made);
    InstallTransactions(made);
    InstallStatements(made);
    InstallNotifications(made);
    InstallDirectPath(made);
    return made;
  }();
  return api;
}

}  // namespace tervak
