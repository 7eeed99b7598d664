// LOB values: temporary ones in memory, the others in chunks of two tables, so that they follow the
// transaction.
#include <algorithm>
#include <map>

#include "server/engine/engine.h"
#include "server/values/objects.h"

namespace tervak::standin {

namespace {

constexpr int64_t kChunk = 65536;
constexpr uint8_t kTemporary = 0x80;

class StoredLobs final : public Lobs {
 public:
  explicit StoredLobs(sqlite3* db) : FDb(db) {}
  ~StoredLobs() override {
    for (auto& [sql, s] : FStatements) sqlite3_finalize(s);
  }

  std::string Create(Kind kind, std::string_view data, bool temporary) override {
    uint8_t flags = kind == Kind::Clob ? 1 : 2;
    if (temporary) {
      FTemporary[++FNext] = data;
      return Id(flags | kTemporary, FNext);
    }
    sqlite3_stmt* s = Use("INSERT INTO \"$lobs\" (size) VALUES (0) RETURNING id");
    sqlite3_step(s);
    std::string id = Id(flags, sqlite3_column_int64(s, 0));
    Done(s);
    Write(id, 0, data);
    return id;
  }

  std::string Copy(std::string_view id) override {
    int64_t size = Size(id);
    std::string copy = Create(static_cast<uint8_t>(id[0]) & 1 ? Kind::Clob : Kind::Blob, {}, false);
    for (int64_t at = 0; at < size; at += 16 * kChunk) Write(copy, at, Read(id, at, 16 * kChunk));
    return copy;
  }

  int64_t Size(std::string_view id) override {
    if (Temporary(id)) return static_cast<int64_t>(Value(id).size());
    sqlite3_stmt* s = Use("SELECT size FROM \"$lobs\" WHERE id = ?1");
    sqlite3_bind_int64(s, 1, Number(id));
    int rc = sqlite3_step(s);
    int64_t size = sqlite3_column_int64(s, 0);
    Done(s);
    if (rc != SQLITE_ROW) Raise(22275);
    return size;
  }

  std::string Read(std::string_view id, int64_t offset, int64_t count) override {
    if (Temporary(id)) {
      std::string& v = Value(id);
      return offset < static_cast<int64_t>(v.size()) ? v.substr(offset, count) : std::string();
    }
    count = std::min(count, Size(id) - offset);
    std::string out;
    if (count <= 0) return out;
    out.reserve(count);
    for (int64_t chunk = offset / kChunk; static_cast<int64_t>(out.size()) < count; ++chunk) {
      std::string data = Chunk(id, chunk);
      data.resize(kChunk);
      int64_t from = out.empty() ? offset % kChunk : 0;
      out.append(data, from, count - out.size());
    }
    return out;
  }

  void Write(std::string_view id, int64_t offset, std::string_view data) override {
    if (Temporary(id)) {
      std::string& v = Value(id);
      if (offset > static_cast<int64_t>(v.size())) v.resize(offset);
      v.replace(offset, data.size(), data);
      return;
    }
    NeedsLock();
    int64_t size = Size(id), end = offset + static_cast<int64_t>(data.size());
    for (size_t at = 0; at < data.size();) {
      int64_t place = offset + static_cast<int64_t>(at), chunk = place / kChunk, from = place % kChunk;
      size_t part = std::min<size_t>(data.size() - at, kChunk - from);
      if (from == 0 && place + static_cast<int64_t>(part) >= size) {
        PutChunk(id, chunk, data.substr(at, part));
      } else {
        std::string old = Chunk(id, chunk);
        if (static_cast<int64_t>(old.size()) < from) old.resize(from);
        old.replace(from, part, data.substr(at, part));
        PutChunk(id, chunk, old);
      }
      at += part;
    }
    if (end > size) SetSize(id, end);
  }

  void Trim(std::string_view id, int64_t size) override {
    if (size > Size(id))
      throw OraError(22926, "specified trim length is greater than current LOB value's length");
    if (Temporary(id)) {
      Value(id).resize(size);
      return;
    }
    NeedsLock();
    int64_t keep = (size + kChunk - 1) / kChunk;
    sqlite3_stmt* s = Use("DELETE FROM \"$chunks\" WHERE key >= ?1 AND key < ?2");
    sqlite3_bind_int64(s, 1, Key(id, keep));
    sqlite3_bind_int64(s, 2, Key(id, 1 << 20));
    sqlite3_step(s);
    Done(s);
    if (size % kChunk) {
      std::string last = Chunk(id, keep - 1);
      last.resize(size % kChunk);
      PutChunk(id, keep - 1, last);
    }
    SetSize(id, size);
  }

  void Free(std::string_view id) override {
    if (!Temporary(id)) Raise(22275);
    if (!FTemporary.erase(Number(id))) Raise(22275);
  }

 private:
  static std::string Id(uint8_t flags, int64_t number) {
    std::string id(8, static_cast<char>(flags));
    for (int i = 7; i > 0; --i, number >>= 8) id[i] = static_cast<char>(number);
    return id;
  }
  static bool Temporary(std::string_view id) {
    return id.size() == 8 && static_cast<uint8_t>(id[0]) & kTemporary;
  }

  static int64_t Number(std::string_view id) {
    if (id.size() != 8) Raise(22275);
    int64_t n = 0;
    for (int i = 1; i < 8; ++i) n = n << 8 | static_cast<uint8_t>(id[i]);
    return n;
  }
  static int64_t Key(std::string_view id, int64_t chunk) { return Number(id) * (1 << 20) + chunk; }
  void NeedsLock() const {
    if (sqlite3_get_autocommit(FDb)) throw OraError(22920, "row containing the LOB value is not locked");
  }
  std::string& Value(std::string_view id) {
    auto found = FTemporary.find(Number(id));
    if (found == FTemporary.end()) Raise(22275);
    return found->second;
  }

  sqlite3_stmt* Use(const char* sql) {
    sqlite3_stmt*& s = FStatements[sql];
    if (!s && sqlite3_prepare_v2(FDb, sql, -1, &s, nullptr) != SQLITE_OK)
      throw OraError(600, sqlite3_errmsg(FDb));
    return s;
  }
  static void Done(sqlite3_stmt* s) {
    sqlite3_reset(s);
    sqlite3_clear_bindings(s);
  }
  std::string Chunk(std::string_view id, int64_t chunk) {
    sqlite3_stmt* s = Use("SELECT data FROM \"$chunks\" WHERE key = ?1");
    sqlite3_bind_int64(s, 1, Key(id, chunk));
    std::string data;
    if (sqlite3_step(s) == SQLITE_ROW)
      data.assign(static_cast<const char*>(sqlite3_column_blob(s, 0)), sqlite3_column_bytes(s, 0));
    Done(s);
    return data;
  }
  void PutChunk(std::string_view id, int64_t chunk, std::string_view data) {
    sqlite3_stmt* s = Use("INSERT OR REPLACE INTO \"$chunks\" VALUES (?1, ?2)");
    sqlite3_bind_int64(s, 1, Key(id, chunk));
    sqlite3_bind_blob64(s, 2, data.data(), data.size(), SQLITE_STATIC);
    int rc = sqlite3_step(s);
    Done(s);
    if (rc != SQLITE_DONE) throw OraError(1691, "unable to extend lob segment");
  }
  void SetSize(std::string_view id, int64_t size) {
    sqlite3_stmt* s = Use("UPDATE \"$lobs\" SET size = ?2 WHERE id = ?1");
    sqlite3_bind_int64(s, 1, Number(id));
    sqlite3_bind_int64(s, 2, size);
    sqlite3_step(s);
    Done(s);
  }

  sqlite3* FDb;
  std::map<std::string_view, sqlite3_stmt*> FStatements;
  std::map<int64_t, std::string> FTemporary;
  int64_t FNext = 0;
};

}  // namespace

std::string Engine::KeepLobs(std::string_view object, int type) {
  const int subtype = SubtypeOf(object);
  const ObjectPtr o = FDatabase->Current()->ById(subtype ? subtype : type);
  std::vector<Datum> parts = Unpack(object);
  for (size_t i = 0; i < parts.size(); ++i) {
    if (!parts[i]) continue;
    const Type& part = o->columns[o->limit >= 0 ? 0 : i].type;
    if (part.kind == Kind::Clob || part.kind == Kind::Blob) parts[i] = lobs->Copy(*parts[i]);
    if (part.kind == Kind::Object) parts[i] = KeepLobs(*parts[i], part.object);
  }
  return Pack(parts, subtype);
}

void MakeLobTables(Engine& engine) {
  engine.Exec("CREATE TABLE \"$lobs\" (id INTEGER PRIMARY KEY, size INTEGER)");
  engine.Exec("CREATE TABLE \"$chunks\" (key INTEGER PRIMARY KEY, data BLOB)");
}

std::unique_ptr<Lobs> MakeLobs(sqlite3* db) { return std::make_unique<StoredLobs>(db); }

}  // namespace tervak::standin
