// What all sessions share: the tables, the catalogue, sequences, users and events.
#pragma once

#include <sqlite3.h>

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "server/catalogue/catalogue.h"
#include "server/engine/events.h"
#include "server/functions/functions.h"
#include "server/server.h"

namespace tervak::standin {

// The tables live in a file in memory (/dev/shm) that is gone with this object.
class Database {
 public:
  explicit Database(const StandInServer::Options& options);
  ~Database();
  sqlite3* Open(Context* context);
  CataloguePtr Current() const;
  void Publish(std::shared_ptr<Catalogue> next);
  int64_t Sequence(const std::string& name, bool next, std::map<std::string, int64_t>& current);
  void SetSequence(const std::string& name, int64_t start, int64_t increment);

  const StandInServer::Options FOptions;
  std::recursive_mutex FDdl;  // one DDL statement at a time
  std::atomic<int> FNextId{70000};
  std::atomic<int64_t> FCalls{0};  // of all sessions
  Events FEvents;
  std::mutex FUsersLock;
  std::map<std::string, std::string> FUsers;

 private:
  std::string FFolder;
  mutable std::mutex FLock;
  CataloguePtr FCatalogue;
  struct Counter {
    int64_t next, step;
  };
  std::map<std::string, Counter> FSequences;
};

}  // namespace tervak::standin
