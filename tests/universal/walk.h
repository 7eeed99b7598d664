// A user at a dataset, another session, and a second dataset that shows the lines of the current row. They do
// what they are told; a model (walk_model.h) knows what must come of it, and the first difference is raised.
#pragma once

#include <functional>
#include <random>
#include <span>
#include <stdexcept>

#include "tervak/universal/connection.h"
#include "tervak/universal/dataset.h"
#include "walk_model.h"

namespace tervak {

// How the dataset is set up. Each value counts from 0, the plainest.
struct TWalkSettings {
  int Key, Cached, Lock, Check, ReadBefore, ReadAfter, Returning, FewAtOnce, KeepsCalculated, LinkedByFields,
      FullRefresh, Batches, Smart;
};
struct TWalkSetting {
  const char* Name;
  int TWalkSettings::*Value;
  int Count;
};
constexpr TWalkSetting WalkSettings[] = {
    {"key", &TWalkSettings::Key, 4},  // of KeyTable
    {"cached", &TWalkSettings::Cached, 2},
    {"lock", &TWalkSettings::Lock, 3},    // TLockMode
    {"check", &TWalkSettings::Check, 3},  // TCheckMode
    {"readBefore", &TWalkSettings::ReadBefore, 2},
    {"readAfter", &TWalkSettings::ReadAfter, 2},
    {"returning", &TWalkSettings::Returning, 2},
    {"fewAtOnce", &TWalkSettings::FewAtOnce, 2},  // rows that are fetched
    {"keepsCalculated", &TWalkSettings::KeepsCalculated, 2},
    {"linkedByFields", &TWalkSettings::LinkedByFields, 2},  // the lines; else by a parameter
    {"fullRefresh", &TWalkSettings::FullRefresh, 2},
    {"batches", &TWalkSettings::Batches, 2},
    {"smart", &TWalkSettings::Smart, 3},  // SmartFetch; 2: in its live block, which asks again and again
};

struct TWalkFault : std::runtime_error {
  using std::runtime_error::runtime_error;
};

class TWalk {
 public:
  struct TStep {
    size_t Deed;  // of Deeds
    unsigned Seed;
  };
  struct TDeed {
    const char* Name;
    int Weight;
    enum { kAlways, kEditing, kBrowsing, kOnRecord } When;  // the last two: no edit is open
    void (TWalk::*Do)();
  };
  static std::span<const TDeed> Deeds();

  TWalk(TUniConnection& connection, TUniConnection& other, const TWalkSettings& settings);
  void Do(const TStep& step);
  void End();
  const std::string& Trace() const { return FTrace; }

 private:
  // --- Deeds
  void First() {
    Leave([&] { FData->First(); });
  }
  void Last() {
    Leave([&] { FData->Last(); });
  }
  void Move() {
    const int distance = Below(7) - 3;
    Leave([&] { FData->MoveBy(distance); });
  }
  void Locate();
  void Lookup();
  void TakeBookmark();
  void GotoBookmark();
  void Filter();
  void Sort();
  void Edit();
  void Insert();
  void Set();
  void Post();
  void Cancel();
  void Delete();
  void RefreshRecord();
  void Refresh();
  void Reopen();
  void ApplyUpdates();
  void CancelUpdates();
  void RevertRecord();
  void BeginTransaction();
  void Commit();
  void Rollback();
  void ChangeElsewhere();
  void AddLine();
  void ChangeLine();
  void Look();

  // --- The random
  int Below(int limit) { return static_cast<int>(FRandom() % static_cast<unsigned>(limit)); }
  String Fresh() { return IntToStr(++FLast); }
  String NewValue(const String& column);
  void Tell(const std::string& what) { FTrace += " " + what; }

  // --- The dataset
  // Rows are found by their ROWIDs. That of a row which others took away may come back with another row.
  bool HasRowIds() const { return FSettings.Key == 3; }
  bool IsLive() const { return FSettings.Smart == 2; }
  int Id() { return FData->IsEmpty() ? 0 : FData->FieldByName(u"ID").AsInteger(); }
  TRow Row();
  bool IsShown(const TWalkRecord& record) const;
  const TRow* FindShown(int id) const;  // null when it is gone or hidden
  void Expect(bool accepted, const std::function<void()>& operation);
  bool Leave(const std::function<void()>& operation);  // it ends an edit first
  bool TakeLocked(int id);
  bool PostDraft();
  void DropDraft();
  void Open();
  void Opened();

  TUniConnection &FConnection, &FOther;  // the user's, and another session's
  const TWalkSettings FSettings;
  Own<TUniQuery> FData, FLines;
  Own<TDataSource> FSource;
  TWalkModel FModel;
  struct TDraft {
    int Id;
    TRow Row;
    bool IsNew;
  };
  std::optional<TDraft> FDraft;  // the edit that has begun
  std::mt19937 FRandom;
  TBookmark FPlace;
  int FPlaceId = 0, FPlaceNumber = 0;  // the ID is 0 when the number alone counts
  int FFilter = 0, FOrder = 0, FLast = 100;
  bool FFiltered = false;
  std::string FTrace;
};

}  // namespace tervak
