// A universal connection to the stand-in server.
#pragma once

#include <gtest/gtest.h>

#include "error_message.h"
#include "server/server.h"
#include "tervak/universal/connection.h"
#include "tervak/universal/dataset.h"
#include "tervak/universal/script.h"

namespace tervak {

class TUniversalTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { Server = std::make_unique<StandInServer>(); }
  static void TearDownTestSuite() { Server = nullptr; }

  TUniversalTest() {
    Connection.SetProviderName(u"Oracle");
    Connection.SpecificOptions.Add(u"Oracle.Direct=True");
    Connection.SetUsername(u"scott");
    Connection.SetPassword(u"tiger");
    Connection.SetServer(FromUtf8(Server->Address()));
    Query.SetConnection(&Connection);
    Statement.SetConnection(&Connection);
    Script.SetConnection(&Connection);
  }
  static String Rows(TUniQuery& query, const String& sql) {  // "a,b;c,d"
    query.SetSQL(sql);
    String text;
    for (query.Open(); !query.Eof(); query.Next()) {
      if (!text.empty()) text += u";";
      for (size_t i = 0; i < query.Fields().Count(); ++i)
        text += (i ? u"," : u"") + query.Fields()[i]->AsString();
    }
    query.Close();
    return text;
  }
  String Rows(const String& sql) { return Rows(Query, sql); }
  static String RowsBeside(TUniConnection& connection, const String& sql) {  // leaves Query as it is
    Made<TUniQuery> other;
    other.SetConnection(&connection);
    return Rows(other, sql);
  }

  static inline std::unique_ptr<StandInServer> Server;
  Made<TUniConnection> Connection;
  Made<TUniQuery> Query;
  Made<TUniSQL> Statement;
  Made<TUniScript> Script;
};

}  // namespace tervak
