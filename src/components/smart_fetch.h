#pragma once

#include <vector>

#include "tervak/components/da_types.h"
#include "tervak/provider/record_set.h"
#include "tervak/runtime/fields.h"

namespace tervak {

class ESmartFetchError : public Raisable<ESmartFetchError, Exception> {
 public:
  using Raisable::Raisable;
};

// Opens a dataset with a large result quickly: at first only the keys of all records are fetched. The rest of
// a record comes when it is first read, together with that of its neighbours, FetchRows records at a time.
// Records that the database no longer has by then leave the dataset.
class TSmartFetch {
 public:
  explicit TSmartFetch(TCustomDADataSet& dataSet) : FDataSet(dataSet) {}
  TSmartFetch(const TSmartFetch&) = delete;
  TSmartFetch& operator=(const TSmartFetch& other);  // the settings, not the dataset

  // These change while the dataset is closed.
  bool Enabled() const { return FEnabled; }
  void SetEnabled(bool value);
  bool LiveBlock() const { return FLiveBlock; }  // only the records that came last stay whole
  void SetLiveBlock(bool value);
  const String& PrefetchedFields() const { return FPrefetchedFields; }  // come with the keys; ";" between
  void SetPrefetchedFields(const String& names);
  String SQLGetKeyValues;  // a query for the keys and those fields, in place of one that is made

  // --- For the dataset
  void Push();  // to a new record store
  void CheckNotEnabled(const char16_t* operation) const;
  void CompleteCurrent(const TField& field);  // before it is read
  void Closed() { FWhole.clear(); }

 private:
  void FetchKeys();
  void FetchRecords(TItemHeader& item);
  std::vector<TItemHeader*> PartialRecordsAt(TItemHeader& item) const;
  void DropWholeRecords();
  TCustomDADataSet& Statement(const String& sql);
  void RemoveGone();

  TCustomDADataSet& FDataSet;
  bool FEnabled = false, FLiveBlock = true;
  String FPrefetchedFields;
  std::vector<TItemHeader*> FWhole;  // that came last
  std::vector<TItemHeader*> FGone;   // that did not come
};

}  // namespace tervak
