// Handlers of a query that close it, disconnect or free it while the operation is under way.
#include "runtime/threads.h"
#include "universal_fixture.h"

namespace tervak {

TEST_F(TUniversalTest, HandlersMayCloseDisconnectAndFreeTheirQuery) {
  const std::pair<const char*, TDataSet::TNotifyEvent TDataSet::*> events[] = {
      {"BeforeOpen", &TDataSet::BeforeOpen},       {"AfterOpen", &TDataSet::AfterOpen},
      {"BeforeScroll", &TDataSet::BeforeScroll},   {"AfterScroll", &TDataSet::AfterScroll},
      {"BeforeEdit", &TDataSet::BeforeEdit},       {"BeforePost", &TDataSet::BeforePost},
      {"AfterPost", &TDataSet::AfterPost},         {"BeforeInsert", &TDataSet::BeforeInsert},
      {"OnNewRecord", &TDataSet::OnNewRecord},     {"BeforeCancel", &TDataSet::BeforeCancel},
      {"BeforeRefresh", &TDataSet::BeforeRefresh}, {"BeforeClose", &TDataSet::BeforeClose},
  };
  for (const auto& [name, event] : events) {
    for (const char* action : {"closes", "disconnects", "frees"}) {
      SCOPED_TRACE(std::string(name) + " " + action);
      Connection.Connect();
      auto query = New<TUniQuery>();
      query->SetConnection(&Connection);
      query->SetSQL(u"select e.*, e.rowid from emp e");
      bool called = false;
      ((*query).*event) = [&, action = std::string(action)](TDataSet& data) {
        if (std::exchange(called, true)) return;
        if (action == "closes") data.Close();
        if (action == "disconnects") Connection.Disconnect();
        if (action == "frees") query.reset();
      };
      const std::function<void()> steps[] = {
          [&] { query->Open(); },   [&] { query->Next(); },
          [&] { query->Edit(); },   [&] { query->FieldByName(u"ENAME").SetAsString(u"X"); },
          [&] { query->Post(); },   [&] { query->Append(); },
          [&] { query->Cancel(); }, [&] { query->Refresh(); },
          [&] { query->Close(); },
      };
      for (const auto& step : steps) {
        if (called || !query) break;
        try {
          step();
        } catch (const Exception& error) {
          EXPECT_TRUE(called) << ToUtf8(error.Message());
        }
      }
      EXPECT_TRUE(called);
      ProcessMainQueue();
      if (query) query->Close();
    }
  }
  EXPECT_EQ(Rows(u"select count(*) from emp"), u"14");
}

}  // namespace tervak
