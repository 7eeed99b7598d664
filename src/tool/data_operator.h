// The one connection of the program, and what every command runs on it.
#pragma once

#include "tervak/tool/interrupt.h"
#include "tervak/tool/sql_names.h"
#include "tervak/tool/text_util.h"
#include "tervak/universal/connection.h"
#include "tervak/universal/dataset.h"
#include "tervak/universal/script.h"

namespace tervak {

class TDataOperator {
 public:
  static TDataOperator& GetInstance();  // made by the first command that asks
  static void Close();                  // ends it, and the connection with it

  Made<TUniConnection> Connection;
  Made<TUniQuery> Query;    // keeps no rows behind its cursor; the next statement replaces the last one
  Made<TUniScript> Script;  // a statement that fails raises

  // "user/password@host:port:name". The name is tried as a SID, and where the listener knows none, as a
  // service. Returns "", or what the server answered when it refuses the logon.
  String Connect(const String& logon);
  void Disconnect() { Connection.Disconnect(); }
  bool Connected() const { return Connection.Connected(); }
  // The connection has come back by itself, with a session that lacks what was set in the last one: its current schema,
  // its container.
  bool HasLostSession() const { return Connected() && Connection.LostSessions() != FLostSessions; }
  void TakeNewSession() { FLostSessions = Connection.LostSessions(); }

  void Run(const String& sql);  // on Query

  // The statement as people keep it in a file or a batch job: without what ends it, and without the remarks and
  // comments around it.
  String WholeStatement(const String& text);

  // Without an owner of its own the table is that of `schema`, and without one the user's.
  TTableName TableName(const String& typed, const String& schema = {}) const;
  std::vector<TTableName> GetTableList(const String& owner);
  struct TColumnType {
    String Name, Type;  // as in the dictionary: "DATE", "TIMESTAMP(6)"

    bool IsTimeStamp() const { return ContainsText(Type, u"TIMESTAMP"); }
    bool HasZone() const { return ContainsText(Type, u"TIME ZONE"); }
    // Which of two format models serves the column; "" when it holds no time. A zone at the end of the model is
    // left out for a column that has none.
    String TimeModel(const String& dateModel, const String& timeStampModel) const;
  };
  std::vector<TColumnType> GetColumnTypes(const TTableName& table);
  // The names of those whose values the database computes: nothing can be loaded into them.
  std::vector<String> GetMadeColumns(const TTableName& table);
  String GetIdentity(const TTableName& table);  // the column GENERATED ALWAYS AS IDENTITY, or ""

 private:
  friend class Made<TDataOperator>;
  TDataOperator();

  int FLostSessions = 0;  // before the present one
  TInterrupt FInterrupt;
};

}  // namespace tervak
