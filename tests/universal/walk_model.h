// What a table should hold, and what a dataset on it should show, after whatever was done to either.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "tervak/runtime/text.h"

namespace tervak {

using TRow = std::map<String, String>;  // texts by column; a null is empty
using TTable = std::map<int, TRow>;     // by ID

struct TWalkRecord {
  std::optional<TRow> Known;  // the stored row, as far as the dataset knows; none: it is not stored yet
  std::optional<TRow> Shown;  // none: it is deleted
  // What a rollback makes of Known; none: the transaction has not touched the record.
  std::optional<std::optional<TRow>> KnownBefore = std::nullopt;
  int Turn = 0;  // records are applied in the order in which they were first changed; 0: not changed
  bool IsPending = false;  // posted, and not applied; perhaps without any change
  bool IsLocked = false;   // for others, from its edit on
};

constexpr const char16_t* kLargeColumns[] = {u"NOTE", u"PICTURE"};

class TWalkModel {
 public:
  static constexpr const char16_t* kForbidden = u"13";  // the table refuses it in column N

  // Which values the dataset takes over when it has written a row.
  enum TReadBack { kNone, kSmall, kAll };

  bool IsCached = false;
  size_t BatchSize = 1;      // changes that are applied, or refused, together
  std::vector<String> Keys;  // columns by which the dataset finds its rows, beside the ID
  TReadBack ReadBack = kNone;
  TTable Stored;
  std::map<int, TWalkRecord> Records;  // of the dataset
  TTable Lines;                        // of the second table

  // Null when the row is gone or has other keys by now.
  TRow* Find(const std::optional<TRow>& known);
  // Stores what differs between the two. False: the server refuses it, and nothing has happened.
  bool Write(const std::optional<TRow>& known, const std::optional<TRow>& wanted);

  void Open();                                          // the dataset reads all rows
  void Take(int id, const TRow& row);                   // it reads one
  bool Post(int id, const std::optional<TRow>& shown);  // none deletes
  void Revert(int id);
  bool ApplyAll();  // up to the first one that is refused
  bool HasPending() const;
  bool HasPendingWithoutChange() const;
  bool HasLocked() const;
  void Settle();  // the dataset forgets the order of what it has applied

  // The transaction that the user has begun.
  void Begin() { FBefore = std::pair(Stored, Lines); }
  void Commit();
  void Rollback();
  bool InTransaction() const { return FBefore.has_value(); }

 private:
  bool Apply(int id);

  std::optional<std::pair<TTable, TTable>> FBefore;
  int FTurns = 0;
};

}  // namespace tervak
