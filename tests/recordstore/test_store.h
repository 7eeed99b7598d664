#pragma once

#include "tervak/common/memory.h"
#include "tervak/recordstore/mem_data.h"

namespace tervak {

struct Column {
  const char16_t* Name;
  TDataTypeCode Type;
  int Length = 0;
  int Scale = 0;
};

// A store whose columns are given, with the values of a record as Variants.
class TTestStore : public TMemData {
 public:
  explicit TTestStore(std::vector<Column> columns) : Columns(std::move(columns)) {}

  void CreateFieldDescs() override {
    for (const Column& column : Columns) AddField(column);
  }
  TFieldDesc* AddField(const Column& column, TFieldDescKind kind = fdkData) {
    Own<TFieldDesc> field = CreateFieldDesc();
    field->SetName(column.Name);
    field->SetActualName(column.Name);
    field->SetDataType(column.Type);
    field->Length = static_cast<uint16_t>(column.Length);
    field->Scale = static_cast<uint16_t>(column.Scale);
    field->Size = RecordSetClass().GetBufferSize(column.Type, column.Length);
    field->FieldNo = static_cast<uint16_t>(Fields().Count() + 1);
    field->FieldDescKind = kind;
    return Fields().Add(std::move(field));
  }
  void InternalOpen(bool) override { InitFields(); }

  // Hands the record's values over to the store.
  void Add(std::vector<Variant> values) {
    const RecBufHolder record(*this);
    Fill(record, std::move(values));
    AppendRecord(record);
  }
  void Fill(uint8_t* record, std::vector<Variant> values) {
    InitRecord(record);
    CreateComplexFields(record, true);
    for (size_t i = 0; i < values.size(); ++i)
      PutFieldAsVariant(Fields()[static_cast<int>(i)], record, values[i]);
  }
  Variant Get(int field) {
    return CurrentItem() ? GetFieldAsVariant(Fields()[field], CurrentItem()->Record()) : Variant();
  }
  // As a dataset's edit and post do it.
  void Edit(int field, const Variant& value) {
    const RecBufHolder record(*this);
    CopyCurrentRecord(record);
    EditRecord(record);
    PutFieldAsVariant(Fields()[field], record, value);
    PostRecord(record);
  }
  using TMemData::CopyCurrentRecord;

  std::vector<Column> Columns;
};

}  // namespace tervak
