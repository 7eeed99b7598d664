// Handlers of a query that close it, disconnect or free it while the operation is under way.
#include "runtime/threads.h"
#include "universal_fixture.h"

namespace tervak {

using TAct = std::function<void()>;
using TSetHandler = std::function<void(TUniQuery&, const TAct&)>;

static TSetHandler On(TDataSet::TNotifyEvent TDataSet::*event) {
  return [event](TUniQuery& query, const TAct& act) { query.*event = [act](TDataSet&) { act(); }; };
}
// An event of a query's own; `skip`: how often it may come before.
template <class E>
static TSetHandler On(E TCustomDADataSet::*event, int skip = 0) {
  return [=](TUniQuery& query, const TAct& act) {
    query.*event = [act, skip](auto&&...) mutable {
      if (skip-- == 0) act();
    };
  };
}

TEST_F(TUniversalTest, HandlersMayCloseDisconnectAndFreeTheirQuery) {
  const std::pair<const char*, TSetHandler> events[] = {
      {"BeforeOpen", On(&TDataSet::BeforeOpen)},
      {"AfterOpen", On(&TDataSet::AfterOpen)},
      {"BeforeScroll", On(&TDataSet::BeforeScroll)},
      {"AfterScroll", On(&TDataSet::AfterScroll)},
      {"BeforeEdit", On(&TDataSet::BeforeEdit)},
      {"BeforePost", On(&TDataSet::BeforePost)},
      {"AfterPost", On(&TDataSet::AfterPost)},
      {"BeforeInsert", On(&TDataSet::BeforeInsert)},
      {"OnNewRecord", On(&TDataSet::OnNewRecord)},
      {"BeforeCancel", On(&TDataSet::BeforeCancel)},
      {"BeforeRefresh", On(&TDataSet::BeforeRefresh)},
      {"BeforeClose", On(&TDataSet::BeforeClose)},
      {"BeforeExecute", On(&TCustomDADataSet::BeforeExecute)},
      {"AfterExecute", On(&TCustomDADataSet::AfterExecute)},
      {"BeforeFetch", On(&TCustomDADataSet::BeforeFetch)},
      {"the second BeforeFetch", On(&TCustomDADataSet::BeforeFetch, 1)},
      {"AfterFetch", On(&TCustomDADataSet::AfterFetch)},
      {"the second AfterFetch", On(&TCustomDADataSet::AfterFetch, 1)},
      {"BeforeUpdateExecute", On(&TCustomDADataSet::BeforeUpdateExecute)},
      {"AfterUpdateExecute", On(&TCustomDADataSet::AfterUpdateExecute)},
  };
  int posts = 0;
  for (const auto& [name, setHandler] : events) {
    for (const char* action : {"closes", "disconnects", "frees"}) {
      SCOPED_TRACE(std::string(name) + " " + action);
      Connection.Connect();
      auto query = New<TUniQuery>();
      query->SetConnection(&Connection);
      query->SetFetchRows(3);
      query->SetSQL(u"select e.*, e.rowid from emp e");
      bool called = false;
      setHandler(*query, [&, action = std::string(action)] {
        if (std::exchange(called, true)) return;
        if (action == "closes") query->Close();
        if (action == "disconnects") Connection.Disconnect();
        if (action == "frees") query.reset();
      });
      const std::function<void()> steps[] = {
          [&] { query->Open(); },
          [&] { query->Next(); },
          [&] { query->Edit(); },
          [&] { query->FieldByName(u"ENAME").SetAsString(u"X" + IntToStr(++posts)); },
          [&] { query->Post(); },
          [&] { query->Last(); },
          [&] { query->Append(); },
          [&] { query->Cancel(); },
          [&] { query->Refresh(); },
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
