#include "tervak/oracle/transaction_watch.h"

#include <algorithm>

#include "tervak/oranet/ora_parser.h"
#include "tervak/runtime/text.h"

namespace tervak {

TTransactionWatch::TTransactionWatch(TOCIConnection& connection, const String& sql)
    : FConnection(connection) {
  if (connection.SentWork() == TCRConnection::swBeingSent) connection.MayHaveEnded = true;
  if (connection.SentWork() != TCRConnection::swOpen) return;
  ReadKind(sql);
  if (FKind == tkUnknown) FBefore = connection.AskTransactionId();
}

void TTransactionWatch::ReadKind(const String& sql) {
  static constexpr StringView ddl[] = {u"ALTER", u"ANALYZE", u"AUDIT", u"COMMENT", u"CREATE", u"DROP",
                                       u"GRANT", u"NOAUDIT", u"PURGE", u"RENAME",  u"REVOKE", u"TRUNCATE"};
  static constexpr StringView noDdl[] = {u"SESSION", u"SYSTEM", u"PRIVATE"};  // behind ALTER and CREATE
  TOraParser parser(sql);
  parser.OmitBlank = parser.OmitComment = parser.QuotedString = true;
  String word;
  const auto isAmong = [&](const auto& words) {
    return std::ranges::find(words, UpperCase(word)) != std::end(words);
  };
  const int first = parser.GetNext(word);
  if (first == lxSAVEPOINT || first == lxSET || first == lxLOCK) return;
  if (isAmong(ddl)) {
    parser.GetNext(word);
    FKind = isAmong(noDdl) ? tkKeeps : tkDdl;
    return;
  }
  bool commits = first == lxCOMMIT, afterRollback = first == lxROLLBACK;
  for (int code = first; code != lcEnd;) {
    code = parser.GetNext(word);
    if (afterRollback && !SameText(word, u"WORK")) {
      FUndoes |= code != lxTO;  // a savepoint
      afterRollback = false;
    }
    afterRollback |= code == lxROLLBACK;
    commits |= code == lxCOMMIT;
  }
  FKind = first == lxCOMMIT ? tkEnds : first != lxROLLBACK ? tkUnknown : FUndoes ? tkEnds : tkKeeps;
  FUndoes &= !commits;
}

bool TTransactionWatch::HasEnded(bool succeeded) const {
  if (FKind == tkEnds || (FKind == tkDdl && succeeded)) return succeeded;
  if (FKind == tkDdl) return FConnection.AskTransactionId() == String();
  // A block that failed may have committed or undone what was there: its caller will end the transaction.
  if (!succeeded || FBefore.value_or(String()).empty()) return false;
  return FConnection.AskTransactionId().value_or(*FBefore) != *FBefore;
}

void TTransactionWatch::Executed(bool succeeded) {
  if (FKind != tkKeeps && HasEnded(succeeded)) FConnection.SentWorkEnded(!FUndoes);
}

}  // namespace tervak
