#pragma once

#include "tervak/recordstore/mem_data_set.h"
#include "test_store.h"

namespace tervak {

using Rows = std::vector<std::vector<Variant>>;

// Fills itself at each open, as a provider's record set does.
class TFilledStore : public TTestStore {
 public:
  TFilledStore(std::vector<Column> columns, Rows rows)
      : TTestStore(std::move(columns)), FRows(std::move(rows)) {}

 protected:
  void InternalOpen(bool) override {
    InitFields();
    const auto hook = std::exchange(OnPerformAppend, nullptr);
    const bool cached = std::exchange(FCachedUpdates, false);
    for (auto& row : FRows) Add(row);
    OnPerformAppend = hook;
    FCachedUpdates = cached;
    SetToBegin();
  }

 private:
  Rows FRows;
};

class TTestDataSet : public TMemDataSet {
 public:
  TTestDataSet(std::vector<Column> columns, Rows rows)
      : FStore(New<TFilledStore>(std::move(columns), std::move(rows))) {}
  String Text(StringView field) { return FieldByName(field).AsString(); }
  // The field's texts from the first record to the last, joined.
  String All(StringView field) {
    String text;
    for (First(); !Eof(); Next()) text += (text.empty() ? u"" : u" ") + Text(field);
    return text;
  }
  using TMemDataSet::GetFieldDesc;
  using TMemDataSet::LocateRecord;

 protected:
  void AfterConstruction() override {
    TMemDataSet::AfterConstruction();
    SetData(std::move(FStore));
  }

 private:
  Own<TData> FStore;
};

}  // namespace tervak
