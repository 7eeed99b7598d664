// What the client must know of a statement's text: its kind and its placeholders.
#pragma once

#include "tervak/oranet/oci_constants.h"
#include "tervak/runtime/types.h"

namespace tervak {

struct TPlaceholder {
  String Name;             // upper case, without colon; quoted names as they stand, without quotes
  bool Returning = false;  // stands after RETURNING ... INTO
};

struct TSqlScan {
  TOCIStmtType Type = OCI_STMT_UNKNOWN;
  bool Call = false;                       // CALL ...
  std::vector<TPlaceholder> Placeholders;  // as the server counts them: in PL/SQL each name once

  bool IsQuery() const { return Type == OCI_STMT_SELECT; }
  bool IsBlock() const { return Type == OCI_STMT_BEGIN || Type == OCI_STMT_DECLARE || Call; }
  bool IsDml() const { return Type >= OCI_STMT_UPDATE && Type <= OCI_STMT_INSERT; }
};

// Passes over comments, literals (also q'[...]') and quoted names. CREATE, ALTER and DROP have no
// placeholders.
TSqlScan ScanSql(StringView sql);

}  // namespace tervak
