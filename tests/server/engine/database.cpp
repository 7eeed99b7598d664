#include "server/engine/database.h"

#include <dirent.h>
#include <unistd.h>

#include <stdexcept>

#include "server/ages.h"
#include "server/catalogue/dictionary.h"
#include "server/engine/engine.h"
#include "server/translator/sql_text.h"

namespace tervak::standin {

Database::Database(const StandInServer::Options& options) : FOptions(OfAge(options)), FUsers(options.users) {
  std::string folder = access("/dev/shm", W_OK) == 0 ? "/dev/shm" : "/tmp";
  folder += "/tervak-server-XXXXXX";
  if (!mkdtemp(folder.data())) throw std::runtime_error("no room for the server's tables: " + folder);
  FFolder = folder;
  auto c = std::make_shared<Catalogue>();
  for (auto& [user, password] : options.users) c->users.push_back(user);
  FCatalogue = c;
}

Database::~Database() {
  if (DIR* d = opendir(FFolder.c_str())) {
    while (dirent* e = readdir(d))
      if (e->d_name[0] != '.') unlink((FFolder + "/" + e->d_name).c_str());
    closedir(d);
  }
  rmdir(FFolder.c_str());
}

sqlite3* Database::Open(Context* context) {
  sqlite3* db = nullptr;
  if (sqlite3_open_v2((FFolder + "/tables").c_str(), &db,
                      SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr) != SQLITE_OK)
    throw std::runtime_error("cannot open the server's tables");
  sqlite3_exec(db,
               "PRAGMA journal_mode=WAL; PRAGMA synchronous=OFF; PRAGMA foreign_keys=ON; PRAGMA "
               "case_sensitive_like=ON;"
               "PRAGMA legacy_alter_table=ON; PRAGMA temp_store=MEMORY; PRAGMA cache_size=-32000",
               nullptr, nullptr, nullptr);
  RegisterFunctions(db, context);
  return db;
}

CataloguePtr Database::Current() const {
  std::lock_guard lock(FLock);
  return FCatalogue;
}
void Database::Publish(std::shared_ptr<Catalogue> next) {
  std::lock_guard lock(FLock);
  next->version = FCatalogue->version + 1;
  FCatalogue = std::move(next);
}
int64_t Database::Sequence(const std::string& name, bool next, std::map<std::string, int64_t>& current) {
  if (!next) {
    auto found = current.find(name);
    if (found == current.end())
      throw OraError(8002, "sequence " + name + ".CURRVAL is not yet defined in this session");
    return found->second;
  }
  std::lock_guard lock(FLock);
  auto found = FSequences.find(name);
  if (found == FSequences.end()) Raise(2289);
  int64_t value = found->second.next;
  found->second.next += found->second.step;
  return current[name] = value;
}
void Database::SetSequence(const std::string& name, int64_t start, int64_t increment) {
  std::lock_guard lock(FLock);
  FSequences[name] = {start, increment};
}

// ---- a new one

static ObjectPtr MakeManyRows(Engine& engine, const Catalogue& catalogue, int64_t rows) {
  auto t = std::make_shared<Object>(*catalogue.Exact("SYS", "GENERATED_ROWS"));
  t->owner = "SCOTT";
  t->name = "MANY_ROWS";
  t->kind = "TABLE";
  t->id = ++engine.database().FNextId;
  engine.Exec("CREATE VIRTUAL TABLE " + Quote(t->Table()) + " USING generated_rows(" + std::to_string(rows) +
              ")");
  return t;
}

std::shared_ptr<Database> MakeDatabase(const StandInServer::Options& options) {
  auto database = std::make_shared<Database>(options);
  Engine engine(database, "SYS", nullptr);
  MakeLobTables(engine);
  engine.Begin();
  auto catalogue = std::make_shared<Catalogue>(*database->Current());
  MakeDictionary(engine.Connection(), *catalogue);
  if (options.manyRows) catalogue->Put(MakeManyRows(engine, *catalogue, options.manyRows));
  FillDictionary(engine.Connection(), *catalogue, database->FOptions);
  engine.Commit();
  database->Publish(catalogue);
  return database;
}

}  // namespace tervak::standin
