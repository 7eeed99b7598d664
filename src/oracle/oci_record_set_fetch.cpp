// From the server's rows to records, a block at a time.
//
// Most values are written into the records by the call itself. What has another form there goes through the
// fetch buffer: a row of slots for each record of a block, each slot for a column.
#include <algorithm>

#include "tervak/common/memory.h"
#include "tervak/oracle/oci_command.h"
#include "tervak/oracle/oci_record_set.h"
#include "tervak/oracle/ora_date.h"
#include "tervak/oracle/ora_lob.h"
#include "tervak/oracle/ora_number.h"
#include "tervak/oracle/ora_time.h"
#include "tervak/oracle/ora_value.h"
#include "tervak/oranet/charset_names.h"
#include "tervak/oranet/value_buffer.h"
#include "tervak/oratypes/datetime_format.h"
#include "tervak/recordstore/unpadded_text.h"
#include "tervak/runtime/timestamp_offset.h"

namespace tervak {

namespace {

// The server sends local times without their offset.
bool IsLocalWithOffset(const TOCIFieldDesc& field) {
  return (field.DataType() == dtSQLTimeStampOffset || field.TextHasZone) &&
         field.SubDataType() == dtTimeStampLTZ;
}

// Writes the text and its length into a record; `text` only lends its memory.
void WriteTimeText(const TOCIFieldDesc& field, const TOCIDateTime& time, const TSessionZone& zone,
                   String& text, uint8_t* value) {
  static const auto& formats = *new std::array<TDateTimeFormat[2], 2>{
      {{TDateTimeFormat(u"SYYYY-MM-DD HH24:MI:SS"), TDateTimeFormat(u"SYYYY-MM-DD HH24:MI:SS TZH:TZM")},
       {TDateTimeFormat(u"SYYYY-MM-DD HH24:MI:SS.FF"),
        TDateTimeFormat(u"SYYYY-MM-DD HH24:MI:SS.FF TZH:TZM")}}};
  text.clear();
  formats[field.DBScale > 0][field.SubDataType() == dtTimeStampTZ].AppendText(time, field.DBScale, text);
  if (text.starts_with(u' ')) text.erase(0, 1);  // in place of a sign
  if (IsLocalWithOffset(field)) (text += u' ') += UtcOffsetToStr(zone.OffsetAt(time));
  Assert(text.size() <= field.Length, "The text of a time stamp is longer than its column");
  Marshal::Write<uint16_t>(value, field.Offset - field.DataOffset, static_cast<uint16_t>(text.size()));
  CopyBuffer(text.c_str(), value, 2 * text.size() + 2);
}

}  // namespace

// --- Where values go

TOCIRecordSet::TFetchColumn::TAction TOCIRecordSet::ChooseAction(const TOCIFieldDesc& field) {
  using A = TFetchColumn;
  if (field.FetchType() == dtNumber) return field.DataType() == dtNumber ? A::Number : A::RoundedNumber;
  switch (field.DataType()) {
    case dtString:
      return A::Text;
    case dtWideString:
      return field.TimeAsText ? A::TimeText : A::WideText;
    case dtExtString:
      return A::HeapText;
    case dtExtWideString:
      return A::HeapWideText;
    case dtExtVarBytes:
      return A::HeapBytes;
    case dtInt64:
      return A::Int64;
    case dtUInt64:
      return A::UInt64;
    case dtBCD:
      return A::Bcd;
    case dtFMTBCD:
      return A::FmtBcd;
    case dtSQLTimeStamp:
    case dtSQLTimeStampOffset:
      return A::SQLTime;
    case dtBlob:
    case dtMemo:
    case dtWideMemo:
      if (field.SubDataType() == dtXML) return A::XmlText;
      return IsCharSubType(field.SubDataType()) ? A::MemoText : A::Pieces;
    default:
      return field.IsSharedObject() ? A::Handle : A::Plain;
  }
}

// Bytes in a row of the fetch buffer; 0: the value lies in the record at once.
int TOCIRecordSet::SlotSize(TFetchColumn::TAction action, const TOCIFieldDesc& field) {
  const int length = field.Length;
  switch (action) {
    case TFetchColumn::Text:
    case TFetchColumn::WideText:
    case TFetchColumn::Plain:
    case TFetchColumn::Pieces:
      return 0;
    case TFetchColumn::HeapText:
      return length + 1;
    case TFetchColumn::HeapWideText:
      return 2 * length + 2;
    case TFetchColumn::HeapBytes:
      return length;
    case TFetchColumn::MemoText:
      return 2 + (field.DataType() == dtWideMemo ? 2 * length + 2 : length + 1);
    case TFetchColumn::Int64:
    case TFetchColumn::UInt64:
    case TFetchColumn::Bcd:
    case TFetchColumn::FmtBcd:
    case TFetchColumn::Number:
    case TFetchColumn::RoundedNumber:
      return sizeof(TOCINumberValue);
    case TFetchColumn::SQLTime:
    case TFetchColumn::TimeText:
    case TFetchColumn::XmlText:
    case TFetchColumn::Handle:
      return sizeof(OCIHandle);
  }
  return 0;
}

void TOCIRecordSet::AllocFetchBuffer() {
  FFetchColumns.clear();
  FTimes.clear();
  FXmls.clear();
  FFetchBufferRowSize = 0;
  bool hasZone = false;  // one question to the server serves all columns
  const Ref<TOCISvcCtx>& svcCtx = Command().Connection().SvcCtx();
  for (TFieldDesc* desc : *FFields) {
    if (desc->FieldDescKind != fdkData || desc->HasParent() || desc->ActualFieldNo < 0) continue;
    auto& field = static_cast<TOCIFieldDesc&>(*desc);
    TFetchColumn column{&field, ChooseAction(field), IndicatorOffset(&field)};
    if (const int slot = SlotSize(column.Action, field)) {
      column.Slot = FFetchBufferRowSize;
      FFetchBufferRowSize += slot + (slot & 1);
    }
    if (column.Action == TFetchColumn::SQLTime || column.Action == TFetchColumn::TimeText) {
      if (IsLocalWithOffset(field) && !std::exchange(hasZone, true))
        FSessionZone = TSessionZone::Read(Command().Connection());
      column.Objects = static_cast<int>(FTimes.size());
      for (int i = 0; i < FFetchRows; ++i) {
        FTimes.push_back(NewShared<TOraTimeStamp>(field.SubDataType()));
        FTimes.back()->SetOCISvcCtx(svcCtx);
      }
    } else if (column.Action == TFetchColumn::XmlText) {
      column.Objects = static_cast<int>(FXmls.size());
      for (int i = 0; i < FFetchRows; ++i)
        FXmls.push_back(NewShared<TOraXML>(svcCtx, static_cast<TOraType*>(field.ObjectType())));
    }
    FFetchColumns.push_back(column);
  }
  // Without slots there is one byte, which tells that this has been done.
  FFetchBuffer.resize(std::max<size_t>(static_cast<size_t>(FFetchBufferRowSize) * FFetchRows, 1));

  // Defining the columns costs more than moving small records.
  constexpr int kMostMoved = 2000;
  if (FBlockManager.ItemSize() > kMostMoved) return;
  FMovedBlock = FBlockManager.AllocBlock(FFetchRows, true);
  for (int row = 0; row < FFetchRows; ++row)
    FillBuffer(FBlockManager.Item(FMovedBlock, row)->Record(), FBlockManager.RecordSize, 0);
}

void TOCIRecordSet::FreeFetchBuffer() {
  if (TBlockHeader* const block = std::exchange(FMovedBlock, nullptr)) {
    for (int row = 0; row < block->ItemCount; ++row)
      FreeComplexFields(FBlockManager.Item(block, row)->Record(), true);
    FBlockManager.FreeBlock(block, true);
  }
  FDefinedBlock = nullptr;
  TCRRecordSet::FreeFetchBuffer();
  FFetchColumns.clear();
  FTimes.clear();
  FXmls.clear();
}

// Puts the cells of the objects that are to be filled into their slots.
void TOCIRecordSet::CreateObjects(TBlockHeader* block) {
  for (const TFetchColumn& column : FFetchColumns) {
    const auto put = [&](int row, OCIHandle handle) {
      Marshal::Write<OCIHandle>(FFetchBuffer.data() + size_t{1} * row * FFetchBufferRowSize, column.Slot,
                                handle);
    };
    for (int row = 0; row < block->ItemCount; ++row) {
      if (column.Action == TFetchColumn::SQLTime || column.Action == TFetchColumn::TimeText) {
        put(row, *FTimes[static_cast<size_t>(column.Objects + row)]->OCIHandlePtr());
        continue;
      }
      if (column.Action < TFetchColumn::MemoText) break;
      if (column.Action == TFetchColumn::XmlText)
        put(row, *FXmls[static_cast<size_t>(column.Objects + row)]->OCIHandlePtr());
      uint8_t* const record = FBlockManager.Item(block, row)->Record();
      if (GetFieldObject(column.Field, record)) continue;  // the last block had no use for it
      CreateComplexField(record, column.Field);
      if (column.Action != TFetchColumn::Handle) continue;
      put(row, *OraValueForm(column.Field->DataType())
                    .Value(*GetFieldObject(column.Field, record))
                    .OCIHandlePtr());
    }
  }
}

void TOCIRecordSet::DefineColumns(TBlockHeader* block) {
  TOCICommand& command = Command();
  uint8_t* const record = FBlockManager.Item(block, 0)->Record();
  const int stride = FBlockManager.ItemSize();
  for (const TFetchColumn& column : FFetchColumns) {
    TOCIFieldDesc& field = *column.Field;
    if (column.Action == TFetchColumn::Pieces) {
      command.DefineDynamic(field, this, PieceCallback,
                            field.DataType() == dtWideMemo ? csUtf16 : SystemCharsetId());
      continue;
    }
    uint8_t* value = record + field.DataOffset;
    auto* length = field.HasValueLen() ? reinterpret_cast<uint16_t*>(record + field.Offset) : nullptr;
    int valueSkip = stride, lengthSkip = stride;
    if (column.Slot >= 0) {
      value = FFetchBuffer.data() + column.Slot;
      valueSkip = FFetchBufferRowSize;
      if (column.Action == TFetchColumn::MemoText) {
        length = reinterpret_cast<uint16_t*>(value);
        lengthSkip = valueSkip;
        value += 2;
      }
    }
    command.DefineData(field, value, reinterpret_cast<int16_t*>(record + column.Indicator), length, valueSkip,
                       stride, lengthSkip);
  }
}

int32_t TOCIRecordSet::PieceCallback(void* context, OCIHandle define, uint32_t iteration, void** buffer,
                                     uint32_t** length, uint8_t* piece, void** indicator,
                                     uint16_t** returnCode) {
  auto& self = *static_cast<TOCIRecordSet*>(context);
  const auto column = std::find_if(self.FFetchColumns.begin(), self.FFetchColumns.end(),
                                   [&](const TFetchColumn& c) { return c.Field->DefineHandle == define; });
  Assert(column != self.FFetchColumns.end(), "A piece of an unknown column");
  uint8_t* const record = self.FBlockManager.Item(self.FFetchedBlock, static_cast<int>(iteration))->Record();
  auto& blob = static_cast<TBlob&>(*self.GetFieldObject(column->Field, record));
  TPieceHeader* const made = blob.AllocPiece(blob.GetPieceSize());
  made->Used = made->Size;
  blob.AppendPiece(made);
  *buffer = made->Data();
  *length = &made->Used;
  *indicator = record + column->Indicator;
  *piece = OCI_NEXT_PIECE;
  *returnCode = nullptr;
  return OCI_CONTINUE;
}

// --- The call

void TOCIRecordSet::DefineBlock(TBlockHeader* block) {
  FFetchedBlock = FMovedBlock ? FMovedBlock : block;
  CreateObjects(FFetchedBlock);
  if (FDefinedBlock != FFetchedBlock) {
    DefineColumns(FFetchedBlock);
    FDefinedBlock = FMovedBlock;
  }
}

// Rows behind a block that failed must not look like those after the one before it.
int TOCIRecordSet::FetchBlock(TBlockHeader* block, bool fetchBack) {
  try {
    if (FFetchBreak.exchange(false)) throw EOraError(kCancelled, kCancelledText);
    return FillBlock(block, fetchBack);
  } catch (...) {
    Quietly([&] { Command().Close(); });
    throw;
  }
}

int TOCIRecordSet::FillBlock(TBlockHeader* block, bool fetchBack) {
  if (KeepsOneBlock()) {
    FExactNumbers.NextBlock();
    FExactTimes.NextBlock();
  }
  DefineBlock(block);
  const int rows =
      IsScrollable() ? FetchWindow(block->ItemCount, fetchBack) : Command().InternalFetch(block->ItemCount);
  for (const TFetchColumn& column : FFetchColumns) ConvertColumn(column, FFetchedBlock, rows);
  for (const TFetchColumn& column : FFetchColumns)
    if (column.Action == TFetchColumn::Handle && column.Field->IsBlob())
      ReadFetchedLobs(column, FFetchedBlock, rows);
  if (FMovedBlock) MoveRecords(block, rows);
  return rows;
}

void TOCIRecordSet::MoveRecords(TBlockHeader* block, int rows) {
  std::vector<int> pointers;  // what they point to goes along
  for (const TFetchColumn& column : FFetchColumns)
    if (column.Field->IsComplex()) pointers.push_back(column.Field->DataOffset);
  for (int row = 0; row < rows; ++row) {
    uint8_t* const from = FBlockManager.Item(FMovedBlock, row)->Record();
    CopyBuffer(from, FBlockManager.Item(block, row)->Record(), FBlockManager.RecordSize);
    for (const int pointer : pointers) Marshal::WritePtr(from, pointer, nullptr);
  }
}

// --- What comes after it

// A column of the rows that came.
struct TOCIRecordSet::TFetchedRows {
  const TFetchColumn& Column;
  const TOCIFieldDesc& Field;
  uint8_t *First, *Slots;
  ptrdiff_t Stride;
  int SlotStride, Count;

  template <class F>  // each(record, slot, row)
  void ForRows(F each) const {
    uint8_t *record = First, *slot = Slots;
    for (int row = 0; row < Count; ++row, record += Stride, slot += SlotStride) each(record, slot, row);
  }
  template <class F>  // each(the record's value, slot, row), without the nulls
  void ForValues(F each) const {
    ForRows([&](uint8_t* record, uint8_t* slot, int row) {
      if (Marshal::ReadInt16(record, Column.Indicator) == 0) each(record + Field.DataOffset, slot, row);
    });
  }
  template <class F>  // each(the record's value, the bytes of a NUMBER)
  void ForNumbers(F each) const {
    ForValues(
        [&](uint8_t* value, uint8_t* slot, int) { each(value, std::span<const uint8_t>(slot + 1, *slot)); });
  }
};

void TOCIRecordSet::ConvertColumn(const TFetchColumn& column, TBlockHeader* block, int rows) {
  if (column.Action == TFetchColumn::Plain) return;
  const TFetchedRows fetched{.Column = column,
                             .Field = *column.Field,
                             .First = FBlockManager.Item(block, 0)->Record(),
                             .Slots = FFetchBuffer.data() + std::max(column.Slot, 0),
                             .Stride = FBlockManager.ItemSize(),
                             .SlotStride = FFetchBufferRowSize,
                             .Count = rows};
  if (const int exact = column.Field->ExactOffset; exact >= 0)
    fetched.ForRows([&](uint8_t* record, uint8_t*, int) { Marshal::Write<uint32_t>(record, exact, 0); });
  if (column.Action <= TFetchColumn::HeapBytes)
    ConvertTexts(fetched);
  else if (column.Action <= TFetchColumn::RoundedNumber)
    ConvertNumbers(fetched);
  else
    ConvertObjects(fetched);
}

void TOCIRecordSet::ConvertTexts(const TFetchedRows& rows) {
  const TOCIFieldDesc& field = rows.Field;
  const int lengthPlace = field.Offset - field.DataOffset;
  const bool trim = field.Fixed && FTrimFixedChar;
  switch (rows.Column.Action) {
    case TFetchColumn::Text:
      return rows.ForRows([&](uint8_t* record, uint8_t*, int) {
        record[field.DataOffset + Marshal::Read<uint16_t>(record, field.Offset)] = 0;
      });
    case TFetchColumn::WideText:
      return rows.ForRows([&](uint8_t* record, uint8_t*, int) {
        Marshal::WriteInt16(record, field.DataOffset + 2 * Marshal::Read<uint16_t>(record, field.Offset), 0);
      });
    case TFetchColumn::HeapBytes:
      return rows.ForValues([&](uint8_t* value, uint8_t* slot, int) {
        const int length = Marshal::Read<uint16_t>(value, lengthPlace);
        uint8_t* const made = StringHeap.NewBuf(length);
        CopyBuffer(slot, made, length);
        Marshal::WritePtr(value, 0, made);
      });
    default:
      return rows.ForValues(
          [&, isWide = rows.Column.Action == TFetchColumn::HeapWideText](uint8_t* value, uint8_t* slot, int) {
            int length = Marshal::Read<uint16_t>(value, lengthPlace);
            if (trim) {
              const auto whole = static_cast<size_t>(length);
              length = static_cast<int>(isWide ? UnpaddedLength<char16_t>(slot, whole, EmptyStrIsNull)
                                               : UnpaddedLength<char>(slot, whole, EmptyStrIsNull));
              Marshal::Write<uint16_t>(value, lengthPlace, static_cast<uint16_t>(length));
            }
            const auto* text = reinterpret_cast<const char*>(slot);
            Marshal::WritePtr(
                value, 0, isWide ? StringHeap.AllocWideStr(text, length) : StringHeap.AllocStr(text, length));
          });
  }
}

void TOCIRecordSet::ConvertNumbers(const TFetchedRows& rows) {
  using TBytes = std::span<const uint8_t>;
  const TOCIFieldDesc& field = rows.Field;
  switch (rows.Column.Action) {
    case TFetchColumn::Int64:
      return rows.ForNumbers(
          [](uint8_t* value, TBytes number) { Marshal::WriteInt64(value, 0, TOCINumber::ToInt(number)); });
    case TFetchColumn::UInt64:
      return rows.ForNumbers([](uint8_t* value, TBytes number) {
        Marshal::Write<uint64_t>(value, 0, Variant(OraNumberToStr(number)).ToUInt64());
      });
    case TFetchColumn::Bcd:
      return rows.ForNumbers([](uint8_t* value, TBytes number) {
        Marshal::WriteInt64(value, 0, StrToCurr(OraNumberToStr(number)).Scaled);
      });
    case TFetchColumn::FmtBcd:
      return rows.ForNumbers(
          [](uint8_t* value, TBytes number) { Marshal::Write<TBcd>(value, 0, TOCINumber::ToBCD(number)); });
    case TFetchColumn::Number:
      return rows.ForRows([&](uint8_t* record, uint8_t* slot, int) {
        const bool isNull = Marshal::ReadInt16(record, rows.Column.Indicator) != 0;
        Ref<TSharedObject> number =
            NewShared<TOraNumber>(isNull ? TOCINumberValue() : Marshal::Read<TOCINumberValue>(slot));
        Marshal::WritePtr(record, field.DataOffset, number.Detach());
      });
    default:
      return rows.ForValues([&](uint8_t* value, uint8_t* slot, int) {
        const auto number = Marshal::Read<TOCINumberValue>(slot);
        Marshal::Write<double>(value, 0, TOCINumber::ToReal(number.Bytes()));
        KeepExactValue(field, value - field.DataOffset, number);
      });
  }
}

void TOCIRecordSet::ConvertObjects(const TFetchedRows& rows) {
  const TOCIFieldDesc& field = rows.Field;
  const TFetchColumn& column = rows.Column;
  switch (column.Action) {
    case TFetchColumn::SQLTime:
      return rows.ForValues([&](uint8_t* value, uint8_t*, int row) {
        const TOCIDateTime& time = FetchedTime(column, row);
        if (IsLocalWithOffset(field))
          Marshal::Write<TSQLTimeStampOffset>(value, 0,
                                              WithOffset(ToSQLTimeStamp(time), FSessionZone.OffsetAt(time)));
        else if (field.DataType() == dtSQLTimeStampOffset)
          Marshal::Write<TSQLTimeStampOffset>(
              value, 0, FTimes[static_cast<size_t>(column.Objects + row)]->GetAsSQLTimeStampOffset());
        else
          Marshal::Write<TSQLTimeStamp>(value, 0, ToSQLTimeStamp(time));
        if (field.ExactOffset >= 0) KeepExactValue(field, value - field.DataOffset, time);
      });
    case TFetchColumn::TimeText:
      return rows.ForValues([&, text = String()](uint8_t* value, uint8_t*, int row) mutable {
        WriteTimeText(field, FetchedTime(column, row), FSessionZone, text, value);
      });
    case TFetchColumn::MemoText:
      return rows.ForValues([&](uint8_t* value, uint8_t* slot, int) {
        auto& blob = static_cast<TBlob&>(*Marshal::ReadPtr<TSharedObject>(value));
        const auto length = static_cast<uint32_t>(Marshal::Read<uint16_t>(slot) * (blob.IsUnicode() ? 2 : 1));
        blob.Data()->IsNull = false;
        if (length == 0) return;
        TPieceHeader* const piece = blob.AllocPiece(length);
        CopyBuffer(slot + 2, piece->Data(), length);
        piece->Used = length;
        blob.AppendPiece(piece);
      });
    case TFetchColumn::XmlText:
      return rows.ForValues([&](uint8_t* value, uint8_t*, int row) {
        TOraXML& xml = *FXmls[static_cast<size_t>(column.Objects + row)];
        xml.AfterFetch();
        auto& memo = static_cast<TBlob&>(*Marshal::ReadPtr<TSharedObject>(value));
        const RollbackPause pause(memo);  // it is no change
        memo.SetAsWideString(xml.GetAsString());
      });
    case TFetchColumn::Pieces:
      return rows.ForRows([&](uint8_t* record, uint8_t*, int) {
        auto& blob = static_cast<TBlob&>(*Marshal::ReadPtr<TSharedObject>(record, field.DataOffset));
        blob.ShrinkPieces();
        blob.Data()->IsNull = Marshal::ReadInt16(record, column.Indicator) != 0;
      });
    default:
      if (field.IsBlob()) return;  // see ReadFetchedLobs
      return rows.ForRows(
          [&, toValue = OraValueForm(field.DataType()).Value,
           isLast = IsObjectType(field.DataType()) && Command().Connection().GetDisconnectedMode()](
              uint8_t* record, uint8_t*, int) {
            TSharedObject& object = *Marshal::ReadPtr<TSharedObject>(record, field.DataOffset);
            if (Marshal::ReadInt16(record, column.Indicator) == 0)
              toValue(object).AfterFetch();
            else
              toValue(object).AfterFetchOfNull();
            if (isLast) static_cast<TOraObject&>(object).ReadWhatNeedsTheSession();
          });
  }
}

const TOCIDateTime& TOCIRecordSet::FetchedTime(const TFetchColumn& column, int row) {
  TOraTimeStamp& time = *FTimes[static_cast<size_t>(column.Objects + row)];
  time.TOraTimeStamp::AfterFetch();
  return time.Value();
}

void TOCIRecordSet::ReadFetchedLobs(const TFetchColumn& column, TBlockHeader* block, int rows) {
  const bool readNow = !FDeferredLobRead && Command().Options().CacheLobs;
  const uint8_t mode = Command().GetCompressBlobMode();
  const bool compress = column.Field->DataType() == dtOraBlob && (mode == cbClient || mode == cbClientServer);
  for (int row = 0; row < rows; ++row) {
    uint8_t* const record = FBlockManager.Item(block, row)->Record();
    auto& lob = static_cast<TOraLob&>(*GetFieldObject(column.Field, record));
    if (Marshal::ReadInt16(record, column.Indicator) == 0)
      lob.AfterFetch();
    else
      lob.AfterFetchOfNull();
    if (!readNow || !lob.NeedsRead()) continue;
    lob.CheckValue();
    lob.SetCompressed(compress);
  }
}

}  // namespace tervak
