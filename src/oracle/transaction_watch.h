#pragma once

#include "tervak/oracle/oci_connection.h"

namespace tervak {

// Behind a statement that may have ended the transaction: notes for changes that were sent before whether it did, as
// far as its text tells. The server is not asked.
void NoteTransactionEnd(TOCIConnection& connection, const String& sql, bool succeeded);

}  // namespace tervak
