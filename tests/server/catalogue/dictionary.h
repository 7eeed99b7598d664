// SYS's tables and views: what the catalogue holds, as rows.
#pragma once

#include <sqlite3.h>

#include "server/catalogue/catalogue.h"
#include "server/server.h"

namespace tervak::standin {

// Creates SYS's objects in an empty catalogue, and their tables.
void MakeDictionary(sqlite3* db, Catalogue& catalogue);
// Writes the rows anew.
void FillDictionary(sqlite3* db, const Catalogue& catalogue, const StandInServer::Options& options);

}  // namespace tervak::standin
