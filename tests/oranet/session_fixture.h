#pragma once

#include <gtest/gtest.h>

#include "server/server.h"
#include "tervak/oranet/ttc_session.h"
#include "tervak/runtime/text.h"

namespace tervak {

inline TConnectSettings To(const String& server) {
  TConnectSettings settings;
  settings.Server = server;
  settings.ConnectTimeout = 10;
  return settings;
}
inline TConnectSettings To(const StandInServer& server) { return To(FromUtf8(server.Address())); }

inline const TLogonRequest kScott{.Username = u"scott", .Password = u"tiger"};

inline std::unique_ptr<TTCSession> LogOn(const StandInServer& server, const TLogonRequest& user = kScott) {
  auto session = std::make_unique<TTCSession>();
  session->Connect(To(server));
  session->Logon(user);
  return session;
}

// The error of a step; code 0 when it has none.
template <class F>
std::pair<int, std::string> ErrorOf(F&& step) {
  try {
    step();
    return {};
  } catch (const TNetError& e) {
    return {e.Code(), e.what()};
  }
}

// All rows as text, a row a line, columns separated by "|", null as "-".
inline std::string Rows(TTCSession& session, TCursor& cursor) {
  constexpr uint32_t kSize = 100, kBlock = 10;
  struct TTextColumn {
    char16_t Text[kBlock][kSize];
    int16_t Indicators[kBlock];
    uint16_t Lengths[kBlock];
  };
  std::vector<TTextColumn> columns(cursor.Columns.size());
  std::vector<TValueBuffer> defines;
  for (TTextColumn& column : columns) {
    TValueBuffer& define = defines.emplace_back();
    define.Type = otVarchar;
    define.Value = column.Text;
    define.Size = kSize * 2;
    define.Indicator = column.Indicators;
    define.Length = column.Lengths;
    define.Charset = csUtf16;
  }
  session.Define(cursor, defines);
  String all;
  while (const uint32_t rows = session.Fetch(cursor, kBlock))
    for (uint32_t row = 0; row < rows; ++row)
      for (const TTextColumn& column : columns) {
        all += column.Indicators[row] == -1 ? String(u"-") : String(column.Text[row], column.Lengths[row]);
        all += &column == &columns.back() ? u'\n' : u'|';
      }
  return ToUtf8(all);
}

inline std::string Query(TTCSession& session, const char16_t* sql, uint32_t prefetch = 4) {
  TCursor cursor;
  session.Execute(cursor, {.Sql = sql, .Class = TStatementClass::Query, .Prefetch = prefetch});
  const std::string rows = Rows(session, cursor);
  session.CloseCursor(cursor);
  return rows;
}

inline uint64_t Change(TTCSession& session, const char16_t* sql, const std::vector<TBind*>& binds = {},
                       TStatementClass kind = TStatementClass::Dml) {
  TCursor cursor;
  session.Execute(cursor, {.Sql = sql, .Class = kind, .Binds = binds});
  session.CloseCursor(cursor);
  return cursor.RowsProcessed;
}

inline TBind IntegerBind(int32_t& value) {
  TBind bind;
  bind.Type = otInteger;
  bind.Value = &value;
  bind.Size = sizeof value;
  return bind;
}

}  // namespace tervak
