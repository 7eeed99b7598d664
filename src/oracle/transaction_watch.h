#pragma once

#include "tervak/oracle/oci_connection.h"

namespace tervak {

// Stands around a statement that may end the transaction by itself, such as a call of a procedure that commits.
// Where its text does not tell, the server is asked whether the same transaction is still open; but only while the
// fate of changes that were sent before depends on it.
class TTransactionWatch {
 public:
  TTransactionWatch(TOCIConnection& connection, const String& sql);
  void Executed(bool succeeded);  // tells the connection when the transaction is over

 private:
  enum TKind : uint8_t {
    tkKeeps,
    tkEnds,  // COMMIT or ROLLBACK
    tkDdl,   // commits before it does anything, so also when it fails; but not when it is no statement at all
    tkUnknown  // blocks, calls and the rest
  };
  void ReadKind(const String& sql);
  bool HasEnded(bool succeeded) const;

  TOCIConnection& FConnection;
  TKind FKind = tkKeeps;
  bool FUndoes = false;           // an end is a rollback
  std::optional<String> FBefore;  // the transaction's id
};

}  // namespace tervak
