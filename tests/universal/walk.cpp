#include "walk.h"

#include <algorithm>

#include "tervak/runtime/hex.h"

namespace tervak {

namespace {

struct {
  const char16_t* Constraint;
  const char16_t* Query;
  std::vector<String> Columns;
} const KeyTable[] = {
    {u", primary key (id)", u"select * from walk order by id", {}},
    {u", primary key (code, id)", u"select * from walk order by id", {u"CODE"}},
    {u", primary key (name)", u"select * from walk order by id", {u"NAME"}},
    {u"", u"select rowid, walk.* from walk order by id", {}},
};

struct {
  const char16_t* Text;
  bool (*Accepts)(const TRow& row);
} const FilterTable[] = {
    {u"STATE = 'open'", [](const TRow& row) { return row.at(u"STATE") == u"open"; }},
    {u"N > 100", [](const TRow& row) { return !row.at(u"N").empty() && StrToInt(row.at(u"N")) > 100; }},
    {u"NOTE IS NULL", [](const TRow& row) { return row.at(u"NOTE").empty(); }},
};

struct {
  const char16_t* Fields;
  bool (*IsBefore)(const TRow& a, const TRow& b);
} const OrderTable[] = {
    {u"", nullptr},
    {u"NAME DESC", [](const TRow& a, const TRow& b) { return a.at(u"NAME") > b.at(u"NAME"); }},
    {u"STATE; ID",
     [](const TRow& a, const TRow& b) {
       return std::pair(a.at(u"STATE"), StrToInt(a.at(u"ID"))) <
              std::pair(b.at(u"STATE"), StrToInt(b.at(u"ID")));
     }},
};

bool IsLarge(const String& column) {
  return std::ranges::find(kLargeColumns, column) != std::end(kLargeColumns);
}

String Literal(const String& column, const String& value) {
  const std::string bytes = ToUtf8(value);
  const String text =
      column == u"PICTURE" ? BinToHex({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}) : value;
  return u"'" + text + u"'";
}

void Check(bool condition, const std::string& otherwise) {
  if (!condition) throw TWalkFault(otherwise);
}

std::string Told(const String& value) {
  return ToUtf8(value.size() < 20 ? value : u"..." + value.substr(value.size() - 5));
}
std::string Told(const std::optional<TRow>& row) {
  if (!row) return "none";
  std::string text;
  for (const auto& [column, value] : *row) text += (text.empty() ? "" : ", ") + Told(value);
  return "(" + text + ")";
}

TRow RowOf(TDataSet& data) {
  TRow row;
  for (TField* field : data.Fields())
    if (field->FieldKind == fkData && field->FieldName() != u"ROWID")
      row[field->FieldName()] = field->AsString();
  return row;
}

TTable RowsOf(TUniQuery& data) {
  TTable rows;
  for (data.First(); !data.Eof(); data.Next()) rows[data.FieldByName(u"ID").AsInteger()] = RowOf(data);
  return rows;
}

void Compare(const TTable& present, const TTable& wanted) {
  const auto find = [](const TTable& table, int id) {
    const auto found = table.find(id);
    return found == table.end() ? std::nullopt : std::optional(found->second);
  };
  for (const TTable* table : {&wanted, &present})
    for (const auto& [id, row] : *table)
      if (const auto a = find(present, id), b = find(wanted, id); a != b)
        throw TWalkFault("there is " + Told(a) + " in place of " + Told(b));
}

constexpr int kBatchSize = 3;

// In a live block values come from the server at any time, so that all of them have to come at once.
TWalkSettings Possible(TWalkSettings settings) {
  if (settings.Key == 3) settings.Batches = false;  // which tell no ROWIDs of new rows
  if (settings.Smart == 2) settings.ReadAfter = true, settings.Returning = settings.Batches = false;
  return settings;
}

constexpr const char16_t* Columns[] = {u"ID", u"CODE", u"NAME", u"N", u"STATE", u"NOTE", u"PICTURE"};

}  // namespace

TWalk::TWalk(TUniConnection& connection, TUniConnection& other, const TWalkSettings& settings)
    : FConnection(connection), FOther(other), FSettings(Possible(settings)) {
  FModel.Keys = KeyTable[FSettings.Key].Columns;
  FModel.IsCached = FSettings.Cached;
  const bool batches = FSettings.Cached && FSettings.Batches;
  const bool reads = (FSettings.ReadAfter && !batches) && (!FSettings.Returning || FSettings.FullRefresh);
  FModel.ReadBack = reads ? TWalkModel::kAll : FSettings.Returning ? TWalkModel::kSmall : TWalkModel::kNone;
  if (batches) FModel.BatchSize = kBatchSize;
  FOther.ExecuteSQL(
      u"create table walk (id number(6), code char(3) not null, name varchar2(10) not null,"
      u" n number(6) check (n <> 13), state varchar2(5) default 'open', note clob, picture blob" +
      String(KeyTable[FSettings.Key].Constraint) + u")");
  FOther.ExecuteSQL(u"create table walk_lines (id number(6) primary key, walk number(6), text varchar2(10))");
  for (int id = 1; id <= 6; ++id) {
    const TRow& row = FModel.Stored[id] = {{u"ID", IntToStr(id)},
                                           {u"CODE", id % 2 ? u" " : u"a"},
                                           {u"NAME", Fresh()},
                                           {u"N", id % 3 ? Fresh() : String()},
                                           {u"STATE", u"open"},
                                           {u"NOTE", id % 3 ? u"text" : u""},
                                           {u"PICTURE", id % 2 ? u"1" : u""}};
    String values;
    for (const char16_t* column : Columns) Separated(values) += Literal(column, row.at(column));
    FOther.ExecuteSQL(u"insert into walk values (" + values + u")");
  }
  Open();
}

void TWalk::Open() {
  FLines = New<TUniQuery>();
  FData = New<TUniQuery>();
  FSource = New<TDataSource>();
  FData->SetConnection(&FConnection);
  FData->SetCachedUpdates(FSettings.Cached);
  FData->LockMode = static_cast<TLockMode>(FSettings.Lock);
  FData->CheckMode = static_cast<TCheckMode>(FSettings.Check);
  FData->RefreshOptions =
      (FSettings.ReadBefore ? roBeforeEdit : 0) | (FSettings.ReadAfter ? roAfterInsert | roAfterUpdate : 0);
  FData->DMLRefresh = FSettings.Returning;
  FData->CacheCalcFields = FSettings.KeepsCalculated;
  FData->Options.SetFullRefresh(FSettings.FullRefresh);
  FData->Options.UpdateBatchSize = FSettings.Batches ? kBatchSize : 1;
  FData->SmartFetch.SetLiveBlock(IsLive());
  FData->SmartFetch.SetEnabled(FSettings.Smart);
  FData->SetFetchRows(FSettings.FewAtOnce ? 2 : 25);
  FData->SetSQL(KeyTable[FSettings.Key].Query);
  FData->FieldDefs.Update();
  for (size_t i = 0; i < FData->FieldDefs.Count(); ++i)
    FData->Fields()
        .Add(DefaultFieldClass(FData->FieldDefs[i].DataType).Make())
        ->SetFieldName(FData->FieldDefs[i].Name);
  TField* const twice = FData->Fields().Add(New<TIntegerField>());
  twice->SetFieldName(u"TWICE");
  twice->FieldKind = fkCalculated;
  FData->OnCalcFields = [](TDataSet& data) {
    data.FieldByName(u"TWICE").SetValue(2 * data.FieldByName(u"N").AsInteger());
  };
  FSource->SetDataSet(FData.get());
  FLines->SetConnection(&FConnection);
  FLines->SetMasterSource(FSource.get());
  if (FSettings.LinkedByFields) {
    FLines->SetSQL(u"select * from walk_lines order by id");
    FLines->SetMasterFields(u"ID");
    FLines->SetDetailFields(u"WALK");
  } else {
    FLines->SetSQL(u"select * from walk_lines where walk = :id order by id");
  }
  FData->Open();
  FLines->Open();
  FFiltered = false;
  FOrder = 0;
  FPlace.clear();
  Opened();
}

void TWalk::Opened() {
  FModel.Open();
  FDraft.reset();
  FPlaceId = 0;
  if (FSettings.Smart) Look();  // what others do from now on is not read
}

// --- What the dataset shows

TRow TWalk::Row() {
  const TRow row = RowOf(*FData);
  Check(FData->FieldByName(u"TWICE").AsInteger() == 2 * FData->FieldByName(u"N").AsInteger(),
        "a calculated field is " + ToUtf8(FData->FieldByName(u"TWICE").AsString()));
  return row;
}

bool TWalk::IsShown(const TWalkRecord& record) const {
  return record.Shown && (!FFiltered || FilterTable[FFilter].Accepts(*record.Shown));
}

const TRow* TWalk::FindShown(int id) const {
  const auto found = FModel.Records.find(id);
  return found != FModel.Records.end() && IsShown(found->second) ? &*found->second.Shown : nullptr;
}

void TWalk::Look() {
  TTable shown;
  std::optional<TRow> before;
  const TBookmark place = FData->GetBookmark();
  for (FData->First(); !FData->Eof(); FData->Next()) {
    const TRow row = Row();
    const auto isBefore = OrderTable[FOrder].IsBefore;
    Check(!before || !isBefore || !isBefore(row, *before),
          "not in order: " + Told(before) + ", " + Told(row));
    before = shown[Id()] = row;
  }
  TTable wanted;
  for (const auto& [id, record] : FModel.Records)
    if (IsShown(record)) wanted[id] = *record.Shown;
  Compare(shown, wanted);
  if (FData->BookmarkValid(place)) FData->GotoBookmark(place);  // else a refresh has put it behind the filter
}

// --- Operations

void TWalk::Expect(bool accepted, const std::function<void()>& operation) {
  std::string error;
  try {
    operation();
  } catch (const EDatabaseError& e) {
    error = ToUtf8(e.Message());
    Tell("- " + error);
  }
  Check(accepted || !error.empty(), "it should have been refused");
  Check(!accepted || error.empty(), "refused: " + error);
}

// What the lock of a record does with the values that it reads. False: the lock is refused.
bool TWalk::TakeLocked(int id) {
  TWalkRecord& record = FModel.Records[id];
  const TRow* const stored = FModel.Find(record.Known);
  if (!stored) return false;
  if (FSettings.ReadBefore) return true;
  if (FSettings.Check == cmException) {
    TRow known = *record.Known;
    for (const auto* large : kLargeColumns) known[large] = stored->at(large);  // they are not compared
    return known == *stored;
  }
  return true;
}

// False: it is refused, and the edit goes on.
bool TWalk::PostDraft() {
  const TDraft draft = *FDraft;
  const bool locks = FSettings.Lock == lmOptimistic && !FSettings.Cached && !draft.IsNew;
  if ((locks && !TakeLocked(draft.Id)) || !FModel.Post(draft.Id, draft.Row)) {
    return false;
  }
  if (locks && FSettings.Check == cmRefresh && !FSettings.ReadBefore)
    FModel.Take(draft.Id, FModel.Stored.at(draft.Id));
  FDraft.reset();
  return true;
}

bool TWalk::Leave(const std::function<void()>& operation) {
  if (FDraft && !FData->Modified()) DropDraft();
  const bool accepted = !FDraft || PostDraft();
  Expect(accepted, operation);
  return accepted;
}

void TWalk::Post() {
  Expect(PostDraft(), [&] { FData->Post(); });
}

void TWalk::DropDraft() {
  if (!FDraft->IsNew && !FModel.Records[FDraft->Id].IsPending) FModel.Records[FDraft->Id].IsLocked = false;
  FDraft.reset();
}

void TWalk::Cancel() {
  FData->Cancel();
  DropDraft();
}

void TWalk::Edit() {
  const int id = Id();
  const TWalkRecord& record = FModel.Records[id];
  const bool isFree = !record.IsPending;
  const bool reads = FSettings.ReadBefore && isFree, locks = FSettings.Lock == lmPessimistic && isFree;
  const TRow* const stored = FModel.Find(record.Known);
  const bool accepted = (!reads || stored) && (!locks || TakeLocked(id));
  Tell(std::to_string(id));
  Expect(accepted, [&] { FData->Edit(); });
  if (!accepted) return;
  if (reads || (locks && FSettings.Check == cmRefresh)) FModel.Take(id, *stored);
  if (locks) FModel.Records[id].IsLocked = true;
  FDraft = {id, *FModel.Records[id].Shown, false};
}

void TWalk::Insert() {
  const bool append = Below(2);
  if (!Leave([&] { append ? FData->Append() : FData->Insert(); })) return;
  FDraft = {++FLast, {}, true};
  for (const String column : Columns) {
    const String value = column == u"ID" ? IntToStr(FDraft->Id) : column == u"STATE" ? u"" : NewValue(column);
    FDraft->Row[column] = value;
    if (!value.empty()) FData->FieldByName(column).SetAsString(value);
  }
  Tell(Told(FDraft->Row));
}

String TWalk::NewValue(const String& column) {
  if (column == u"CODE") return std::vector<String>{u"a", u"b", u" "}[static_cast<size_t>(Below(3))];
  if (column == u"NAME") return Fresh();
  if (column == u"N" && Below(5) == 0) return TWalkModel::kForbidden;
  if (Below(4) == 0) return {};
  return IsLarge(column) && Below(4) == 0 ? String(5000, u'.') + Fresh() : Fresh();
}

void TWalk::Set() {
  const String column =
      std::vector<String>{u"CODE", u"NAME", u"N", u"NOTE", u"PICTURE"}[static_cast<size_t>(Below(5))];
  String value = NewValue(column);
  if (IsLarge(column) && !FDraft->IsNew && value == FModel.Records[FDraft->Id].Shown->at(column))
    value = Fresh();  // a large value that was touched is sent
  Tell(ToUtf8(column) + "=" + Told(value));
  FDraft->Row[column] = value;
  value.empty() ? FData->FieldByName(column).Clear() : FData->FieldByName(column).SetAsString(value);
}

void TWalk::Delete() {
  if (FDraft) {
    const bool isNew = FDraft->IsNew;
    DropDraft();
    if (isNew) return FData->Delete();  // which only cancels it
  }
  if (FData->IsEmpty()) return;
  const int id = Id();
  Tell(std::to_string(id));
  const TWalkRecord& record = FModel.Records[id];
  const bool locks = FSettings.Lock == lmPessimistic ? !record.IsPending
                                                     : FSettings.Lock == lmOptimistic && !FSettings.Cached;
  const bool isFree = !locks || TakeLocked(id);
  if (isFree && locks && FSettings.Cached && FSettings.Check == cmRefresh && !FSettings.ReadBefore)
    FModel.Take(id, *FModel.Find(record.Known));
  const bool accepted = isFree && FModel.Post(id, {});
  Expect(accepted, [&] { FData->Delete(); });
  if (accepted && locks && FSettings.Cached) FModel.Records[id].IsLocked = true;
}

void TWalk::RefreshRecord() {
  const int id = Id();
  const TRow* const stored = FModel.Find(FModel.Records[id].Known);
  Expect(stored, [&] { FData->RefreshRecord(); });
  if (stored) FModel.Take(id, *stored);
}

void TWalk::Refresh() {
  const bool accepted = !FModel.HasPending();
  Expect(accepted, [&] { FData->Refresh(); });
  if (accepted) Opened();
}

// The dataset closes or goes as it stands, in the middle of an edit, too.
void TWalk::Reopen() {
  if (Below(2)) {
    FData->Close();
    FData->Open();
    return Opened();
  }
  FLines.reset();
  FData.reset();
  Open();
}

// --- Moving

void TWalk::Locate() {
  const int id = 1 + Below(8);
  const TRow* const row = FindShown(id);
  const bool found = Below(2)
                         ? FData->Locate(u"ID", id)
                         : FData->Locate(u"STATE; ID", Variant::Array{row ? row->at(u"STATE") : u"open", id});
  Check(found == (row != nullptr), found ? "it is found" : "it is not found");
  Check(!row || Id() == id, "it went to " + std::to_string(Id()));
}

void TWalk::Lookup() {
  const int id = 1 + Below(8);
  const TRow* const row = FindShown(id);
  const Variant name = FData->Lookup(u"ID", id, u"NAME");
  Check(name.IsClear() ? !row : row && name.ToString() == row->at(u"NAME"),
        "Lookup gives " + ToUtf8(name.ToString()));
}

void TWalk::TakeBookmark() {
  FPlace = FData->GetBookmark();
  FPlaceId = Id();
  FPlaceNumber = FData->GetRecNo();
}

void TWalk::GotoBookmark() {
  if (FPlace.empty()) return;
  if (!FPlaceId) {                                      // from before the dataset was filled again
    const bool isThere = FData->BookmarkValid(FPlace);  // which fetches as far as that
    Check(isThere == (FPlaceNumber <= FData->GetRecordCount()),
          "the old bookmark's validity is " + std::to_string(isThere));
    if (!isThere) return;
    FData->GotoBookmark(FPlace);
    return Check(FData->GetRecNo() == FPlaceNumber,
                 "the bookmark leads to number " + std::to_string(FData->GetRecNo()));
  }
  const bool exists = FindShown(FPlaceId);
  Check(FData->BookmarkValid(FPlace) == exists, "the bookmark's validity is " + std::to_string(!exists));
  if (!exists) return;
  FData->GotoBookmark(FPlace);
  Check(Id() == FPlaceId, "the bookmark leads to " + std::to_string(Id()));
}

void TWalk::Filter() {
  FFilter = Below(3);
  FFiltered = Below(2);
  const auto accepts = FilterTable[FFilter].Accepts;
  const bool byHandler = Below(2);
  FData->SetFilter(byHandler ? u"" : FilterTable[FFilter].Text);
  FData->SetOnFilterRecord(!byHandler ? nullptr
                                      : TDataSet::TFilterRecordEvent([accepts](TDataSet& data, bool& accept) {
                                          accept = accepts(RowOf(data));
                                        }));
  FData->SetFiltered(FFiltered);
}

void TWalk::Sort() {
  if (IsLive()) return;  // which cannot be sorted
  FOrder = Below(3);
  FData->SetIndexFieldNames(OrderTable[FOrder].Fields);
}

// --- Cached updates and transactions

void TWalk::ApplyUpdates() {
  if (!FSettings.Cached) return;
  if (!Leave([&] { FData->CheckBrowseMode(); })) return;
  // Whether a rollback makes such a record pending again depends on what else the transaction did.
  if (FModel.InTransaction() && FModel.HasPendingWithoutChange()) return;
  const bool accepted = FModel.ApplyAll();
  Expect(accepted, [&] { FData->ApplyUpdates(); });
  if (!accepted || FModel.InTransaction()) return;
  FData->CommitUpdates();
  FModel.Settle();
}

void TWalk::CancelUpdates() {
  if (!FSettings.Cached || FModel.InTransaction()) return;
  FData->CancelUpdates();
  if (FDraft) DropDraft();
  const auto records = FModel.Records;
  for (const auto& [id, record] : records) FModel.Revert(id);
}

void TWalk::RevertRecord() {
  if (!FSettings.Cached || FModel.InTransaction() || FData->IsEmpty()) return;
  const int id = Id();
  Tell(std::to_string(id));
  FData->RevertRecord();
  const bool isNew = FDraft && FDraft->IsNew;
  if (FDraft) DropDraft();
  if (!isNew) FModel.Revert(id);
}

void TWalk::BeginTransaction() {
  if (FModel.InTransaction() || FModel.HasLocked()) return;
  FConnection.StartTransaction();
  FModel.Begin();
}

void TWalk::Commit() {
  if (!FModel.InTransaction()) return;
  FConnection.Commit();
  FModel.Commit();
}

void TWalk::Rollback() {
  if (!FModel.InTransaction() || !FData->IsAllFetched() || HasRowIds() || IsLive()) return;
  FConnection.Rollback();
  FModel.Rollback();
  FLines->Refresh();
}

// --- Others

void TWalk::ChangeElsewhere() {
  const int id = 1 + Below(6);
  const bool updates = HasRowIds() || Below(5);
  if (!FModel.Stored.contains(id) || FModel.InTransaction() || IsLive()) return;
  if (!FData->IsAllFetched()) return;  // until then the stand-in server shows the session what it had
  TRow& row = FModel.Stored[id];
  const String column =
      std::vector<String>{u"STATE", u"N", u"NOTE", u"PICTURE"}[static_cast<size_t>(Below(4))];
  const String value = column == u"STATE" ? (Below(2) ? u"open" : u"done") : Below(3) ? Fresh() : String();
  const String text =
      updates ? u"update walk set " + column + u" = " + Literal(column, value) : u"delete from walk";
  const String where = u" where id = " + IntToStr(id);
  Tell(ToUtf8(text + where));
  std::string error;
  try {
    FOther.ExecuteSQL(u"begin for r in (select id from walk" + where + u" for update nowait) loop " + text +
                      where + u"; end loop; end;");
  } catch (const EDatabaseError& e) {
    error = ToUtf8(e.Message());
  }
  Check(error.empty() != FModel.HasLocked(),
        error.empty() ? "the lock is gone" : "another session gets " + error);
  if (!error.empty()) return;
  if (updates)
    row[column] = value;
  else
    FModel.Stored.erase(id);
}

void TWalk::AddLine() {
  if (FData->IsEmpty() || (FDraft && FDraft->IsNew)) return;
  const int master = Id(), id = ++FLast;
  const String text = Fresh();
  FLines->Append();
  const TRow line = {{u"ID", IntToStr(id)}, {u"WALK", IntToStr(master)}, {u"TEXT", text}};
  for (const auto& [column, value] : line) FLines->FieldByName(column).SetAsString(value);
  FLines->Post();
  FModel.Lines[id] = line;
}

void TWalk::ChangeLine() {
  if (FData->IsEmpty() || (FDraft && FDraft->IsNew)) return;
  TTable wanted;
  for (const auto& [id, line] : FModel.Lines)
    if (line.at(u"WALK") == IntToStr(Id())) wanted[id] = line;
  Compare(RowsOf(*FLines), wanted);
  if (FLines->IsEmpty()) return;
  const int id = FLines->FieldByName(u"ID").AsInteger();
  if (Below(4) == 0) {
    FLines->Delete();
    FModel.Lines.erase(id);
    return;
  }
  FLines->Edit();
  const String text = Fresh();
  FLines->FieldByName(u"TEXT").SetValue(text);
  FLines->Post();
  FModel.Lines[id][u"TEXT"] = text;
}

// --- The walk

std::span<const TWalk::TDeed> TWalk::Deeds() {
  static constexpr TDeed deeds[] = {
      {"first", 1, TDeed::kAlways, &TWalk::First},
      {"last", 1, TDeed::kAlways, &TWalk::Last},
      {"move", 4, TDeed::kAlways, &TWalk::Move},
      {"locate", 2, TDeed::kBrowsing, &TWalk::Locate},
      {"look up", 2, TDeed::kBrowsing, &TWalk::Lookup},
      {"take a bookmark", 1, TDeed::kOnRecord, &TWalk::TakeBookmark},
      {"go to the bookmark", 1, TDeed::kBrowsing, &TWalk::GotoBookmark},
      {"filter", 1, TDeed::kBrowsing, &TWalk::Filter},
      {"sort", 1, TDeed::kBrowsing, &TWalk::Sort},
      {"look", 4, TDeed::kBrowsing, &TWalk::Look},

      {"edit", 8, TDeed::kOnRecord, &TWalk::Edit},
      {"insert", 2, TDeed::kAlways, &TWalk::Insert},
      {"set", 8, TDeed::kEditing, &TWalk::Set},
      {"post", 5, TDeed::kEditing, &TWalk::Post},
      {"cancel", 2, TDeed::kEditing, &TWalk::Cancel},
      {"delete", 2, TDeed::kAlways, &TWalk::Delete},
      {"refresh the record", 1, TDeed::kOnRecord, &TWalk::RefreshRecord},
      {"refresh", 1, TDeed::kBrowsing, &TWalk::Refresh},
      {"reopen", 1, TDeed::kAlways, &TWalk::Reopen},

      {"apply", 3, TDeed::kAlways, &TWalk::ApplyUpdates},
      {"cancel updates", 1, TDeed::kAlways, &TWalk::CancelUpdates},
      {"revert", 1, TDeed::kAlways, &TWalk::RevertRecord},
      {"begin a transaction", 1, TDeed::kAlways, &TWalk::BeginTransaction},
      {"commit", 1, TDeed::kBrowsing, &TWalk::Commit},
      {"roll back", 2, TDeed::kBrowsing, &TWalk::Rollback},

      {"another session", 5, TDeed::kAlways, &TWalk::ChangeElsewhere},
      {"add a line", 2, TDeed::kAlways, &TWalk::AddLine},
      {"change a line", 2, TDeed::kAlways, &TWalk::ChangeLine},
  };
  return deeds;
}

void TWalk::Do(const TStep& step) {
  const TDeed& deed = Deeds()[step.Deed];
  if (deed.When == TDeed::kEditing ? !FDraft : deed.When != TDeed::kAlways && FDraft) return;
  if (deed.When == TDeed::kOnRecord && FData->IsEmpty()) return;
  FTrace += std::string("\n  ") + deed.Name;
  FRandom.seed(step.Seed);
  (this->*deed.Do)();
  if (FData->IsEmpty()) return;
  const int id = Id();
  const std::optional<TRow> wanted = FDraft ? FDraft->Row : FModel.Records[id].Shown;
  const TRow row = Row();
  Check(row == wanted, "it shows " + Told(row) + " in place of " + Told(wanted));
}

// What is stored is looked at by another session, when all is closed.
void TWalk::End() {
  FTrace += "\n  end";
  FLines.reset();
  FData.reset();
  if (FModel.InTransaction()) {
    FConnection.Commit();
    FModel.Commit();
  }
  FOther.ExecuteSQL(u"begin for r in (select id from walk for update nowait) loop null; end loop; end;");
  Made<TUniQuery> query;
  query.SetConnection(&FOther);
  query.SetSQL(u"select * from walk");
  query.Open();
  Compare(RowsOf(query), FModel.Stored);
  query.Close();
  query.SetSQL(u"select * from walk_lines");
  query.Open();
  Compare(RowsOf(query), FModel.Lines);
}

}  // namespace tervak
