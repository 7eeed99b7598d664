#include "tervak/oranet/sql_scan.h"

#include <unordered_set>
#include <utility>

#include "tervak/runtime/text.h"

namespace tervak {

namespace {

bool IsNameChar(char16_t c) {
  return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') || (c >= u'0' && c <= u'9') || c == u'_' ||
         c == u'$' || c == u'#' || c > 127;
}

class TScanner {
 public:
  explicit TScanner(StringView sql) : FSql(sql) {}

  TSqlScan Run() {
    while (FAt < FSql.size()) {
      const char16_t c = FSql[FAt];
      if (StartsWith(u"--")) {
        PassTo(u"\n");
      } else if (StartsWith(u"/*")) {
        FAt += 2;
        PassTo(u"*/");
      } else if (StartsWith(u"<<") && FWords == 0) {
        PassTo(u">>");
      } else if (c <= u' ') {
        ++FAt;
      } else {
        const bool behindQuotes = std::exchange(FBehindQuotes, c == u'\'' || c == u'"');
        if (c == u'\'') {
          PassLiteral();
        } else if (c == u'"') {
          ++FAt;
          PassTo(u"\"");
        } else if (c == u':' && !behindQuotes) {  // 'key':value in JSON names none
          Placeholder();
        } else if (IsNameChar(c)) {
          Word();
        } else {
          ++FAt;
        }
      }
    }
    return std::move(FScan);
  }

 private:
  bool StartsWith(StringView text) const { return FSql.substr(FAt, text.size()) == text; }
  void PassTo(StringView end) {  // beyond it; to the end when it does not come
    const size_t at = FSql.find(end, FAt);
    FAt = at == StringView::npos ? FSql.size() : at + end.size();
  }

  void PassLiteral() {
    ++FAt;
    if (FQuoteWord && FAt < FSql.size()) {
      const char16_t open = FSql[FAt++];
      const char16_t close = open == u'('   ? u')'
                             : open == u'[' ? u']'
                             : open == u'{' ? u'}'
                             : open == u'<' ? u'>'
                                            : open;
      const char16_t end[] = {close, u'\'', 0};
      PassTo(end);
    } else {
      PassTo(u"'");  // a doubled quote starts the next literal at once
    }
    FQuoteWord = false;
  }

  void Word() {
    const size_t begin = FAt;
    while (FAt < FSql.size() && IsNameChar(FSql[FAt])) ++FAt;
    const StringView word = FSql.substr(begin, FAt - begin);
    FQuoteWord = FAt < FSql.size() && FSql[FAt] == u'\'' && (SameText(word, u"q") || SameText(word, u"nq"));
    if (FWords++ == 0) {
      FirstWord(word);
    } else if (FScan.IsDml()) {
      if (SameText(word, u"RETURNING") || SameText(word, u"RETURN"))
        FReturning = true;
      else if (FReturning && SameText(word, u"INTO"))
        FInto = true;
    }
  }

  void FirstWord(StringView word) {
    static constexpr struct {
      const char16_t* Word;
      TOCIStmtType Type;
    } kTypes[] = {
        {u"SELECT", OCI_STMT_SELECT}, {u"WITH", OCI_STMT_SELECT},     {u"UPDATE", OCI_STMT_UPDATE},
        {u"MERGE", OCI_STMT_UPDATE},  {u"DELETE", OCI_STMT_DELETE},   {u"INSERT", OCI_STMT_INSERT},
        {u"CREATE", OCI_STMT_CREATE}, {u"DROP", OCI_STMT_DROP},       {u"ALTER", OCI_STMT_ALTER},
        {u"BEGIN", OCI_STMT_BEGIN},   {u"DECLARE", OCI_STMT_DECLARE}, {u"EXPLAIN", OCI_STMT_EXPLAIN}};
    for (const auto& type : kTypes)
      if (SameText(word, type.Word)) FScan.Type = type.Type;
    FScan.Call = SameText(word, u"CALL");
    if (FScan.Type >= OCI_STMT_CREATE && FScan.Type <= OCI_STMT_ALTER) FAt = FSql.size();
  }

  void Placeholder() {
    const size_t begin = ++FAt;
    String name;
    if (begin < FSql.size() && FSql[begin] == u'"') {
      ++FAt;
      PassTo(u"\"");
      name = Copy(FSql, begin + 2, FAt - begin - 2);
    } else {
      while (FAt < FSql.size() && IsNameChar(FSql[FAt])) ++FAt;
      name = AnsiUpperCase(FSql.substr(begin, FAt - begin));
    }
    if (name.empty()) return;  // an assignment
    if (FScan.IsBlock() && !FNames.insert(name).second) return;
    FScan.Placeholders.push_back({std::move(name), FInto});
  }

  StringView FSql;
  size_t FAt = 0;
  size_t FWords = 0;
  bool FBehindQuotes = false;
  bool FQuoteWord = false;  // q or nq stands right before the quote
  bool FReturning = false, FInto = false;
  std::unordered_set<String> FNames;  // of a block's placeholders
  TSqlScan FScan;
};

}  // namespace

TSqlScan ScanSql(StringView sql) { return TScanner(sql).Run(); }

}  // namespace tervak
