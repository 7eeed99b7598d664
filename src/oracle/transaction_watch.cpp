#include "tervak/oracle/transaction_watch.h"

#include <algorithm>

#include "tervak/oranet/ora_parser.h"
#include "tervak/runtime/text.h"

namespace tervak {

namespace {

enum TKind : uint8_t {
  tkKeeps,
  tkCommits,
  tkUndoes,
  tkDdl,     // commits before it does anything, so also when it fails; but not when it is no statement at all
  tkUnknown  // blocks, calls and the rest
};

TKind KindOf(const String& sql) {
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
  if (first == lxSAVEPOINT || first == lxSET || first == lxLOCK) return tkKeeps;
  if (first == lxCOMMIT) return tkCommits;
  if (first == lxROLLBACK) {
    int next = parser.GetNext(word);
    if (SameText(word, u"WORK")) next = parser.GetNext(word);
    return next == lxTO ? tkKeeps : tkUndoes;  // a savepoint
  }
  if (!isAmong(ddl)) return tkUnknown;
  parser.GetNext(word);
  return isAmong(noDdl) ? tkKeeps : tkDdl;
}

}  // namespace

void NoteTransactionEnd(TOCIConnection& connection, const String& sql, bool succeeded) {
  const TCRConnection::TSentWork work = connection.SentWork();
  if (work != TCRConnection::swOpen && work != TCRConnection::swBeingSent) return;
  const TKind kind = KindOf(sql);
  if (kind == tkKeeps) return;
  if (kind == tkUnknown || !succeeded || work == TCRConnection::swBeingSent)
    connection.SentWorkMayBeStored = true;
  else
    connection.SentWorkEnded(kind != tkUndoes);
}

}  // namespace tervak
