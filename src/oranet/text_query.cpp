#include "tervak/oranet/text_query.h"

#include "tervak/runtime/scoped_value.h"

namespace tervak {

std::vector<std::vector<String>> QueryTexts(TTCSession& connection, StringView sql,
                                            const std::vector<String>& binds) {
  constexpr uint32_t kBlock = 20, kUnits = 256;
  struct TTextColumn {
    char16_t Text[kBlock][kUnits];
    int16_t Indicators[kBlock];
    uint16_t Lengths[kBlock];
  };
  std::vector<TBind> values(binds.size());
  std::vector<TBind*> pointers;
  for (size_t i = 0; i < binds.size(); ++i) {
    values[i].Type = otVarchar;
    values[i].Value = const_cast<char16_t*>(binds[i].data());
    values[i].Size = static_cast<uint32_t>(binds[i].size() * sizeof(char16_t));
    values[i].Charset = csUtf16;
    pointers.push_back(&values[i]);
  }

  TCursor cursor;
  const Finally close([&] { connection.CloseCursor(cursor); });
  connection.Execute(
      cursor, {.Sql = sql, .Class = TStatementClass::Query, .Binds = pointers, .Prefetch = kBlock + 1});
  std::vector<TTextColumn> columns(cursor.Columns.size());
  std::vector<TValueBuffer> defines(columns.size());
  for (size_t i = 0; i < columns.size(); ++i) {
    defines[i].Type = otVarchar;
    defines[i].Value = columns[i].Text;
    defines[i].Size = sizeof columns[i].Text[0];
    defines[i].Indicator = columns[i].Indicators;
    defines[i].Length = columns[i].Lengths;
    defines[i].Charset = csUtf16;
  }
  connection.Define(cursor, defines);
  std::vector<std::vector<String>> rows;
  for (uint32_t fetched = kBlock; fetched == kBlock;) {
    fetched = connection.Fetch(cursor, kBlock);
    for (uint32_t row = 0; row < fetched; ++row) {
      std::vector<String>& texts = rows.emplace_back();
      for (const TTextColumn& column : columns)
        texts.emplace_back(column.Text[row], column.Indicators[row] == -1 ? 0 : column.Lengths[row]);
    }
  }
  return rows;
}

}  // namespace tervak
