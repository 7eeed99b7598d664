#include "walk_model.h"

#include <algorithm>
#include <set>

namespace tervak {

TRow* TWalkModel::Find(const std::optional<TRow>& known) {
  if (!known) return nullptr;
  const auto found = Stored.find(StrToInt(known->at(u"ID")));
  if (found == Stored.end()) return nullptr;
  TRow& row = found->second;
  const bool isSame =
      std::ranges::all_of(Keys, [&](const String& key) { return row.at(key) == known->at(key); });
  return isSame ? &row : nullptr;
}

bool TWalkModel::Write(const std::optional<TRow>& known, const std::optional<TRow>& wanted) {
  if (known == wanted) return true;
  if (wanted && wanted->at(u"N") == kForbidden) return false;
  if (!known) {
    TRow& row = Stored[StrToInt(wanted->at(u"ID"))] = *wanted;
    if (row[u"STATE"].empty()) row[u"STATE"] = u"open";  // the column's default
    return true;
  }
  TRow* const row = Find(known);
  if (!row) return false;
  if (!wanted) return Stored.erase(StrToInt(known->at(u"ID")));
  for (const auto& [column, value] : *wanted)
    if (value != known->at(column)) (*row)[column] = value;
  return true;
}

void TWalkModel::Open() {
  Records.clear();
  for (const auto& [id, row] : Stored) Records[id] = {row, row};
}

void TWalkModel::Take(int id, const TRow& row) { Records[id] = {row, row, Records[id].KnownBefore}; }

bool TWalkModel::Post(int id, const std::optional<TRow>& shown) {
  TWalkRecord& record = Records[id];
  const TWalkRecord before = record;
  record.Shown = shown;
  record.IsPending = true;
  if (!record.Turn) record.Turn = ++FTurns;
  if (!IsCached && !Apply(id)) {
    record = before;
    return false;
  }
  if (!record.Known && !record.Shown && !record.KnownBefore) Records.erase(id);
  return true;
}

void TWalkModel::Revert(int id) {
  if (!Records[id].IsPending) return;
  const std::optional<TRow> known = Records[id].Known;
  Records.erase(id);
  if (known) Take(id, *known);
}

bool TWalkModel::Apply(int id) {
  TWalkRecord& record = Records.at(id);
  if (!Write(record.Known, record.Shown)) return false;
  if (IsCached && InTransaction() && !record.KnownBefore) record.KnownBefore = record.Known;
  if (ReadBack != kNone && record.Shown && record.Shown != record.Known) {
    TRow row = Stored.at(id);
    if (ReadBack == kSmall)
      for (const auto* column : kLargeColumns) row[column] = record.Shown->at(column);
    record.Shown = row;
  }
  record.Known = record.Shown;
  record.IsPending = record.IsLocked = false;
  return true;
}

bool TWalkModel::ApplyAll() {
  std::set<std::pair<int, int>> turns;
  for (const auto& [id, record] : Records)
    if (record.IsPending) turns.emplace(record.Turn, id);
  auto before = std::pair(Stored, Records);
  size_t count = 0;
  for (const auto& [turn, id] : turns) {
    count += Records.at(id).Known != Records.at(id).Shown;
    if (!Apply(id)) {
      std::tie(Stored, Records) = before;
      return false;
    }
    if (BatchSize > 1 && count < BatchSize) continue;
    before = std::pair(Stored, Records);
    count = 0;
  }
  return true;
}

bool TWalkModel::HasPending() const {
  return std::ranges::any_of(Records, [](const auto& record) { return record.second.IsPending; });
}

bool TWalkModel::HasPendingWithoutChange() const {
  return std::ranges::any_of(Records, [](const auto& record) {
    return record.second.IsPending && record.second.Known == record.second.Shown;
  });
}

bool TWalkModel::HasLocked() const {
  return std::ranges::any_of(Records, [](const auto& record) { return record.second.IsLocked; });
}

void TWalkModel::Settle() {
  for (auto& [id, record] : Records)
    if (!record.IsPending) record.Turn = 0;
}

void TWalkModel::Commit() {
  FBefore.reset();
  for (auto& [id, record] : Records) {
    record.KnownBefore.reset();
    record.IsLocked = false;
  }
}

void TWalkModel::Rollback() {
  std::tie(Stored, Lines) = *FBefore;
  for (auto& [id, record] : Records) {
    if (!record.KnownBefore) continue;
    record.Known = *record.KnownBefore;
    record.IsPending = true;
  }
  Commit();
}

}  // namespace tervak
