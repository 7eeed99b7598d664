// Handlers that close, reopen or free the dataset that calls them.
#include <gtest/gtest.h>

#include "tervak/runtime/threads.h"
#include "test_data_set.h"

namespace tervak {
namespace {

using Handler = std::function<void()>;

struct EventCase {
  const char* Name;
  void (*Set)(TTestDataSet& data, Handler handler);
  bool Ends;  // an operation is under way, which cannot go on
};

template <TDataSet::TNotifyEvent TDataSet::*Event>
void SetEvent(TTestDataSet& data, Handler handler) {
  data.*Event = [=](TDataSet&) { handler(); };
}

const EventCase Events[] = {
    {"BeforeClose", SetEvent<&TDataSet::BeforeClose>, false},
    {"AfterClose", SetEvent<&TDataSet::AfterClose>, false},
    {"BeforeInsert", SetEvent<&TDataSet::BeforeInsert>, true},
    {"AfterInsert", SetEvent<&TDataSet::AfterInsert>, false},
    {"BeforeEdit", SetEvent<&TDataSet::BeforeEdit>, true},
    {"AfterEdit", SetEvent<&TDataSet::AfterEdit>, false},
    {"BeforePost", SetEvent<&TDataSet::BeforePost>, true},
    {"AfterPost", SetEvent<&TDataSet::AfterPost>, false},
    {"BeforeCancel", SetEvent<&TDataSet::BeforeCancel>, true},
    {"AfterCancel", SetEvent<&TDataSet::AfterCancel>, false},
    {"BeforeDelete", SetEvent<&TDataSet::BeforeDelete>, true},
    {"AfterDelete", SetEvent<&TDataSet::AfterDelete>, false},
    {"BeforeScroll", SetEvent<&TDataSet::BeforeScroll>, true},
    {"AfterScroll", SetEvent<&TDataSet::AfterScroll>, false},
    {"BeforeRefresh", SetEvent<&TDataSet::BeforeRefresh>, true},
    {"AfterRefresh", SetEvent<&TDataSet::AfterRefresh>, false},
    {"OnNewRecord", SetEvent<&TDataSet::OnNewRecord>, true},
    {"OnCalcFields", SetEvent<&TDataSet::OnCalcFields>, true},
    {"OnFilterRecord",
     [](TTestDataSet& data, Handler handler) {
       data.SetOnFilterRecord([=](TDataSet&, bool&) { handler(); });
       data.SetFiltered(true);
     },
     true},
    {"OnChange",
     [](TTestDataSet& data, Handler handler) {
       data.FieldByName(u"NAME").OnChange = [=](TField&) { handler(); };
     },
     false},
    {"OnValidate",
     [](TTestDataSet& data, Handler handler) {
       data.FieldByName(u"NAME").OnValidate = [=](TField&) { handler(); };
     },
     true},
    {"OnUpdateRecord",
     [](TTestDataSet& data, Handler handler) {
       data.OnUpdateRecord = [=](TMemDataSet&, TUpdateKind, TUpdateAction& action) {
         handler();
         action = uaApplied;
       };
     },
     true},
};

Own<TTestDataSet> NewDataSet() {
  auto data = New<TTestDataSet>(
      std::vector<Column>{{u"ID", dtInt32}, {u"NAME", dtExtString, 10}, {u"ANY", dtVariant}},
      Rows{{1, u"a", u"x"}, {2, u"b", 2.5}, {3, u"c", Variant::Null()}});
  data->SetCachedUpdates(true);
  return data;
}

// Fields of the user's, one of them calculated.
void AddFields(TTestDataSet& data) {
  for (const StringView name : {u"ID", u"NAME", u"SUM"}) {
    const bool text = name == u"NAME";
    Own<TField> field = DefaultFieldClass(text ? ftString : ftInteger).Make();
    field->SetFieldName(String(name));
    field->SetSize(text ? 10 : 0);
    if (name == u"SUM") field->FieldKind = fkCalculated;
    data.Fields().Add(std::move(field));
  }
}

const std::function<void(TTestDataSet&)> Steps[] = {
    [](auto& data) { data.Next(); },
    [](auto& data) { data.Edit(); },
    [](auto& data) { data.FieldByName(u"NAME").SetAsString(u"new"); },
    [](auto& data) { data.Post(); },
    [](auto& data) { data.Append(); },
    [](auto& data) { data.Cancel(); },
    [](auto& data) { data.Delete(); },
    [](auto& data) { data.ApplyUpdates(); },
    [](auto& data) { data.Refresh(); },
    [](auto& data) { data.Last(); },
    [](auto& data) { data.Close(); },
};

TEST(Handlers, MayCloseReopenAndFreeTheirDataSet) {
  enum { CloseIt, ReopenIt, FreeIt };
  for (const EventCase& event : Events) {
    for (const int action : {CloseIt, ReopenIt, FreeIt}) {
      SCOPED_TRACE(std::string(event.Name) + (action == CloseIt    ? " closes"
                                              : action == ReopenIt ? " closes and opens"
                                                                   : " frees"));
      Own<TTestDataSet> data = NewDataSet();
      if (event.Name == std::string("OnCalcFields")) AddFields(*data);
      data->Open();
      int calls = 0;
      const auto run = [&] {
        if (++calls > 1) return;
        if (action == FreeIt) return data.reset();
        data->Close();
        if (action == ReopenIt) data->Open();
      };
      bool failed = false;
      const auto attempt = [&](const auto& step) {
        try {
          step();
        } catch (const Exception& error) {
          if (calls > 0) failed = true;
          const bool refused = error.Message().ends_with(u"while fields are calculated");
          EXPECT_TRUE(refused || error.Message().find(u"closed") != String::npos) << ToUtf8(error.Message());
        }
      };
      attempt([&] { event.Set(*data, run); });
      for (const auto& step : Steps)
        if (data && calls == 0) attempt([&] { step(*data); });
      EXPECT_GT(calls, 0);
      EXPECT_EQ(failed, event.Ends);
      ProcessMainQueue();
      if (!data) continue;
      data->Close();
      data->Open();
      EXPECT_EQ(data->All(u"ID"), u"1 2 3");
    }
  }
}

TEST(Handlers, DoNotApplyWhatIsBeingApplied) {
  Made<TTestDataSet> data(std::vector<Column>{{u"ID", dtInt32}}, Rows{{1}});
  data.SetCachedUpdates(true);
  data.Open();
  data.Delete();
  data.OnUpdateRecord = [](TMemDataSet& d, TUpdateKind, TUpdateAction& action) {
    EXPECT_THROW(d.ApplyUpdates(), EDatabaseError);
    action = uaApplied;
  };
  data.CommitUpdates();
  EXPECT_FALSE(data.UpdatesPending());
}

TEST(DataSet, CommitUpdatesPostsTheEdit) {
  Own<TTestDataSet> data = NewDataSet();
  data->OnUpdateRecord = [](TMemDataSet&, TUpdateKind, TUpdateAction& action) { action = uaApplied; };
  data->Open();
  data->Edit();
  data->FieldByName(u"NAME").SetAsString(u"new");
  data->FieldByName(u"ANY").SetValue(7);
  data->CommitUpdates();
  EXPECT_EQ(data->State(), dsBrowse);
  data->Append();
  data->FieldByName(u"NAME").SetAsString(u"d");
  data->CommitUpdates();
  EXPECT_FALSE(data->UpdatesPending());
  EXPECT_EQ(data->All(u"NAME"), u"new b c d");
  data->First();
  EXPECT_EQ(data->Text(u"ANY"), u"7");
}

}  // namespace
}  // namespace tervak
