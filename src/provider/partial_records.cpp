// Records of which only a part was fetched at first.
#include "tervak/common/variant_equal.h"
#include "tervak/provider/record_set.h"

namespace tervak {

void TCRRecordSet::OpenPartially() {
  if (!FPrepared && FFields->Empty()) InitFields();
  FCommand->CommandType = ctRows;
  InitUpdatingTable();
  try {
    OnFetchKeys();
  } catch (...) {
    if (OnAfterExecFetch) OnAfterExecFetch(false);
    throw;
  }
  if (OnAfterExecFetch) OnAfterExecFetch(true);
  DoAfterFetch();
}

uint8_t* TCRRecordSet::AddPartialRecord() {
  TItemHeader* const item = AppendItem();
  InitRecord(item->Record());
  SetPartial(*item, true);
  ++FRecordCount;
  ++FFetchedRows;
  return item->Record();
}

void TCRRecordSet::SetPartial(TItemHeader& item, bool isPartial) {
  if (FPartOffset >= 0) Marshal::Write<TPart>(item.Record(), FPartOffset, {isPartial, 0, &item});
}

TItemHeader* TCRRecordSet::ItemOf(const uint8_t* recBuf) const {
  TItemHeader* const item = PartOf(recBuf).Item;
  return HoldsItem(item) ? item : nullptr;
}

bool TCRRecordSet::HoldsItem(const TItemHeader* item) const {
  return FBlockManager.IsUsedItem(item) && PartOf(item->Record()).Item == item;  // copies name the original
}

void TCRRecordSet::DropFields(TItemHeader& item) {
  uint8_t* const record = item.Record();
  for (const TFieldDesc* field : *FFields) {
    if (field->FieldDescKind != fdkData || field->HasParent() ||
        static_cast<const TCRFieldDesc*>(field)->InFirstPart)
      continue;
    if (field->IsComplex()) {
      FreeComplexField(record, field);
      Marshal::WritePtr(record, field->DataOffset, nullptr);
    }
    SetNull(field, record, true);
  }
  SetPartial(item, true);
}

// A buffer takes up what its record has by then.
void TCRRecordSet::EnsureRecordFetched(uint8_t* recBuf, const TFieldDesc* field) {
  if (FPartOffset < 0 || !PartOf(recBuf).IsPartial) return;
  if (field && (field->FieldDescKind != fdkData || static_cast<const TCRFieldDesc*>(field)->InFirstPart))
    return;
  TItemHeader* const item = ItemOf(recBuf);
  if (!item) return;
  if (IsPartial(item->Record())) OnFetchRecord(*item);
  if (recBuf != item->Record()) FBlockManager.GetRecord(item, recBuf);
}

bool TCRRecordSet::TestNull(const TFieldDesc* field, uint8_t* recBuf) {
  if (IsPartial(recBuf)) EnsureRecordFetched(recBuf, field);
  return TMemData::TestNull(field, recBuf);
}

bool TCRRecordSet::SameValue(const TFieldDesc* field, uint8_t* recBuf, TCRRecordSet& other,
                             const TFieldDesc* otherField, uint8_t* otherBuf) {
  return VarEqual(GetFieldAsVariant(field, recBuf), other.GetFieldAsVariant(otherField, otherBuf)) &&
         GetExactValue(field, recBuf).Text == other.GetExactValue(otherField, otherBuf).Text;
}

void TCRRecordSet::TakeField(const TFieldDesc* field, uint8_t* recBuf, TCRRecordSet& source,
                             const TFieldDesc* column, uint8_t* row) {
  const bool isNull = source.GetNull(column, row);
  if (field->IsSharedObject() && field->DataType() == column->DataType()) {
    TSharedObject* const old = GetFieldObject(field, recBuf);
    Marshal::WritePtr(recBuf, field->DataOffset, Ref(source.GetFieldObject(column, row)).Detach());
    if (old) old->Release();
    SetNull(field, recBuf, isNull);
  } else {
    if (field->IsSharedObject() && !GetFieldObject(field, recBuf)) CreateComplexField(recBuf, field);
    PutFieldAsVariant(field, recBuf, isNull ? Variant::Null() : source.GetFieldAsVariant(column, row), true);
  }
  SetEncrypted(field, recBuf, source.IsEncrypted(column, row));
}

}  // namespace tervak
