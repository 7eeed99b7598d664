// From the server's rows to records, a block at a time.
//
// Most values are written into the records by the call itself. What has another form there goes through the
// fetch buffer: a row of slots for each record of a block, each slot for a column.
#include <algorithm>

#include "common/memory.h"
#include "oracle/oci_command.h"
#include "oracle/oci_record_set.h"
#include "oracle/ora_date.h"
#include "oracle/ora_lob.h"
#include "oracle/ora_number.h"
#include "oracle/ora_time.h"
#include "oracle/ora_value.h"
#include "oranet/charset_names.h"
#include "oranet/value_buffer.h"
#include "oratypes/datetime_format.h"

namespace tervak {

namespace {

// Writes the text and its length into a record; `text` only lends its memory.
void WriteTimeText(const TOCIFieldDesc& field, const TOCIDateTime& time, String& text, uint8_t* value) {
  static const TDateTimeFormat formats[2][2] = {
      {TDateTimeFormat(u"SYYYY-MM-DD HH24:MI:SS"), TDateTimeFormat(u"SYYYY-MM-DD HH24:MI:SS TZH:TZM")},
      {TDateTimeFormat(u"SYYYY-MM-DD HH24:MI:SS.FF"), TDateTimeFormat(u"SYYYY-MM-DD HH24:MI:SS.FF TZH:TZM")}};
  text.clear();
  formats[field.DBScale > 0][field.SubDataType() == dtTimeStampTZ].AppendText(time, field.DBScale, text);
  if (text.starts_with(u' ')) text.erase(0, 1);  // in place of a sign
  Assert(text.size() <= field.Length, "The text of a time stamp is longer than its column");
  Marshal::Write<uint16_t>(value, field.Offset - field.DataOffset, static_cast<uint16_t>(text.size()));
  CopyBuffer(text.c_str(), value, 2 * text.size() + 2);
}

}  // namespace

// --- Where values go

void TOCIRecordSet::AllocFetchBuffer() {
  FFetchColumns.clear();
  FTimes.clear();
  FXmls.clear();
  FFetchBufferRowSize = 0;
  for (TFieldDesc* desc : *FFields) {
    if (desc->FieldDescKind != fdkData || desc->HasParent() || desc->ActualFieldNo < 0) continue;
    auto& field = static_cast<TOCIFieldDesc&>(*desc);
    TFetchColumn column{&field, TFetchColumn::Plain, IndicatorOffset(&field), -1, -1};
    int slot = 0;
    const auto bySlot = [&](TFetchColumn::TAction action, int size) {
      column.Action = action;
      slot = size;
    };
    const TDataTypeCode type = field.DataType(), subType = field.SubDataType();
    const int length = field.Length;
    switch (type) {
      case dtString:
        column.Action = TFetchColumn::Text;
        break;
      case dtWideString:
        if (field.TimeAsText)
          bySlot(TFetchColumn::TimeText, sizeof(OCIHandle));
        else
          column.Action = TFetchColumn::WideText;
        break;
      case dtExtString:
        bySlot(TFetchColumn::HeapText, length + 1);
        break;
      case dtExtWideString:
        bySlot(TFetchColumn::HeapWideText, 2 * length + 2);
        break;
      case dtExtVarBytes:
        bySlot(TFetchColumn::HeapBytes, length);
        break;
      case dtInt64:
        bySlot(TFetchColumn::Int64, sizeof(TOCINumberValue));
        break;
      case dtUInt64:
        bySlot(TFetchColumn::UInt64, sizeof(TOCINumberValue));
        break;
      case dtBCD:
        bySlot(TFetchColumn::Bcd, sizeof(TOCINumberValue));
        break;
      case dtFMTBCD:
        bySlot(TFetchColumn::FmtBcd, sizeof(TOCINumberValue));
        break;
      case dtNumber:
        bySlot(TFetchColumn::Number, sizeof(TOCINumberValue));
        break;
      case dtFloat:
        if (field.FetchType() == dtNumber) bySlot(TFetchColumn::RoundedNumber, sizeof(TOCINumberValue));
        break;
      case dtSQLTimeStamp:
      case dtSQLTimeStampOffset:
        bySlot(TFetchColumn::SQLTime, sizeof(OCIHandle));
        break;
      case dtBlob:
      case dtMemo:
      case dtWideMemo:
        if (subType == dtXML) {
          bySlot(TFetchColumn::XmlText, sizeof(OCIHandle));
          column.Times = static_cast<int>(FXmls.size());
          for (int i = 0; i < FFetchRows; ++i)
            FXmls.push_back(NewShared<TOraXML>(Command().Connection().SvcCtx(),
                                               static_cast<TOraType*>(field.ObjectType())));
        } else if (IsCharSubType(subType))
          bySlot(TFetchColumn::MemoText, 2 + (type == dtWideMemo ? 2 * length + 2 : length + 1));
        else
          column.Action = TFetchColumn::Pieces;
        break;
      default:
        if (field.IsSharedObject()) bySlot(TFetchColumn::Handle, sizeof(OCIHandle));
    }
    if (slot) {
      column.Slot = FFetchBufferRowSize;
      FFetchBufferRowSize += slot + (slot & 1);
    }
    if (column.Action == TFetchColumn::SQLTime || column.Action == TFetchColumn::TimeText) {
      column.Times = static_cast<int>(FTimes.size());
      for (int i = 0; i < FFetchRows; ++i) {
        FTimes.push_back(NewShared<TOraTimeStamp>(subType));
        FTimes.back()->SetOCISvcCtx(Command().Connection().SvcCtx());
      }
    }
    FFetchColumns.push_back(std::move(column));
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
        put(row, *FTimes[static_cast<size_t>(column.Times + row)]->OCIHandlePtr());
        continue;
      }
      if (column.Action < TFetchColumn::MemoText) break;
      if (column.Action == TFetchColumn::XmlText)
        put(row, *FXmls[static_cast<size_t>(column.Times + row)]->OCIHandlePtr());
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

int TOCIRecordSet::FetchBlock(TBlockHeader* block, bool fetchBack) {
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

void TOCIRecordSet::ConvertColumn(const TFetchColumn& column, TBlockHeader* block, int rows) {
  if (column.Action == TFetchColumn::Plain) return;
  const TFieldDesc& field = *column.Field;
  const ptrdiff_t stride = FBlockManager.ItemSize();
  uint8_t* const first = FBlockManager.Item(block, 0)->Record();
  uint8_t* const slots = FFetchBuffer.data() + std::max(column.Slot, 0);
  // each(record's value, its length or indicator, slot, row)
  const auto forRows = [&](auto each) {
    uint8_t *record = first, *slot = slots;
    for (int row = 0; row < rows; ++row, record += stride, slot += FFetchBufferRowSize)
      each(record, slot, row);
  };
  const auto forValues = [&](auto each) {  // without the nulls
    forRows([&](uint8_t* record, uint8_t* slot, int row) {
      if (Marshal::ReadInt16(record, column.Indicator) == 0) each(record + field.DataOffset, slot, row);
    });
  };
  const auto numberAt = [](const uint8_t* slot) {
    return std::span<const uint8_t>(slot + 1, std::min<size_t>(*slot, sizeof(TOCINumberValue) - 1));
  };
  if (const int exact = column.Field->ExactOffset; exact >= 0)
    forRows([&](uint8_t* record, uint8_t*, int) { Marshal::Write<uint32_t>(record, exact, 0); });
  const int lengthPlace = field.Offset - field.DataOffset;
  const bool trim = field.Fixed && FTrimFixedChar;

  switch (column.Action) {
    case TFetchColumn::Plain:
      break;
    case TFetchColumn::Text:
      forRows([&](uint8_t* record, uint8_t*, int) {
        record[field.DataOffset + Marshal::Read<uint16_t>(record, field.Offset)] = 0;
      });
      break;
    case TFetchColumn::WideText:
      forRows([&](uint8_t* record, uint8_t*, int) {
        Marshal::WriteInt16(record, field.DataOffset + 2 * Marshal::Read<uint16_t>(record, field.Offset), 0);
      });
      break;
    case TFetchColumn::HeapText:
    case TFetchColumn::HeapWideText:
      forValues([&](uint8_t* value, uint8_t* slot, int) {
        int length = Marshal::Read<uint16_t>(value, lengthPlace);
        const auto* text = reinterpret_cast<const char*>(slot);
        uint8_t* made;
        if (column.Action == TFetchColumn::HeapText)
          made = trim ? StringHeap.AllocTrimmedStr(text, length) : StringHeap.AllocStr(text, length);
        else
          made = trim ? StringHeap.AllocTrimmedWideStr(text, length) : StringHeap.AllocWideStr(text, length);
        Marshal::WritePtr(value, 0, made);
        if (trim) Marshal::Write<uint16_t>(value, lengthPlace, static_cast<uint16_t>(length));
      });
      break;
    case TFetchColumn::HeapBytes:
      forValues([&](uint8_t* value, uint8_t* slot, int) {
        const int length = Marshal::Read<uint16_t>(value, lengthPlace);
        uint8_t* const made = StringHeap.NewBuf(length);
        CopyBuffer(slot, made, length);
        Marshal::WritePtr(value, 0, made);
      });
      break;
    case TFetchColumn::Int64:
      forValues([&](uint8_t* value, uint8_t* slot, int) {
        Marshal::WriteInt64(value, 0, TOCINumber::ToInt(numberAt(slot)));
      });
      break;
    case TFetchColumn::UInt64:
      forValues([&](uint8_t* value, uint8_t* slot, int) {
        Marshal::Write<uint64_t>(value, 0, Variant(OraNumberToStr(numberAt(slot))).ToUInt64());
      });
      break;
    case TFetchColumn::Bcd:
      forValues([&](uint8_t* value, uint8_t* slot, int) {
        Marshal::WriteInt64(value, 0, StrToCurr(OraNumberToStr(numberAt(slot))).Scaled);
      });
      break;
    case TFetchColumn::FmtBcd:
      forValues([&](uint8_t* value, uint8_t* slot, int) {
        Marshal::Write<TBcd>(value, 0, TOCINumber::ToBCD(numberAt(slot)));
      });
      break;
    case TFetchColumn::Number:
      forRows([&](uint8_t* record, uint8_t* slot, int) {
        const bool isNull = Marshal::ReadInt16(record, column.Indicator) != 0;
        Marshal::WritePtr(
            record, field.DataOffset,
            static_cast<TSharedObject*>(
                NewShared<TOraNumber>(isNull ? TOCINumberValue() : Marshal::Read<TOCINumberValue>(slot))
                    .Detach()));
      });
      break;
    case TFetchColumn::RoundedNumber:
      forValues([&](uint8_t* value, uint8_t* slot, int) {
        Marshal::Write<double>(value, 0, TOCINumber::ToReal(numberAt(slot)));
        KeepExactValue(*column.Field, value - field.DataOffset, Marshal::Read<TOCINumberValue>(slot));
      });
      break;
    case TFetchColumn::SQLTime:
      forValues([&](uint8_t* value, uint8_t*, int row) {
        const TOCIDateTime& time = FetchedTime(column, row);
        if (field.DataType() == dtSQLTimeStampOffset)
          Marshal::Write<TSQLTimeStampOffset>(
              value, 0, FTimes[static_cast<size_t>(column.Times + row)]->GetAsSQLTimeStampOffset());
        else
          Marshal::Write<TSQLTimeStamp>(value, 0, ToSQLTimeStamp(time));
        if (column.Field->ExactOffset >= 0) KeepExactValue(*column.Field, value - field.DataOffset, time);
      });
      break;
    case TFetchColumn::TimeText: {
      String text;
      forValues([&](uint8_t* value, uint8_t*, int row) {
        WriteTimeText(*column.Field, FetchedTime(column, row), text, value);
      });
      break;
    }
    case TFetchColumn::MemoText:
      forValues([&](uint8_t* value, uint8_t* slot, int) {
        auto& blob = static_cast<TBlob&>(*Marshal::ReadPtr<TSharedObject>(value));
        const auto length = static_cast<uint32_t>(Marshal::Read<uint16_t>(slot) * (blob.IsUnicode() ? 2 : 1));
        blob.Data()->IsNull = false;
        if (length == 0) return;
        TPieceHeader* const piece = blob.AllocPiece(length);
        CopyBuffer(slot + 2, piece->Data(), length);
        piece->Used = length;
        blob.AppendPiece(piece);
      });
      break;
    case TFetchColumn::XmlText:
      forValues([&](uint8_t* value, uint8_t*, int row) {
        TOraXML& xml = *FXmls[static_cast<size_t>(column.Times + row)];
        xml.AfterFetch();
        static_cast<TBlob&>(*Marshal::ReadPtr<TSharedObject>(value)).SetAsWideString(xml.GetAsString());
      });
      break;
    case TFetchColumn::Handle:
      if (field.IsBlob()) break;  // see ReadFetchedLobs
      forRows([&, toValue = OraValueForm(field.DataType()).Value](uint8_t* record, uint8_t*, int) {
        TOraValue& value = toValue(*Marshal::ReadPtr<TSharedObject>(record, field.DataOffset));
        if (Marshal::ReadInt16(record, column.Indicator) == 0)
          value.AfterFetch();
        else
          value.AfterFetchOfNull();
      });
      break;
    case TFetchColumn::Pieces:
      forRows([&](uint8_t* record, uint8_t*, int) {
        auto& blob = static_cast<TBlob&>(*Marshal::ReadPtr<TSharedObject>(record, field.DataOffset));
        blob.ShrinkPieces();
        blob.Data()->IsNull = Marshal::ReadInt16(record, column.Indicator) != 0;
      });
      break;
  }
}

const TOCIDateTime& TOCIRecordSet::FetchedTime(const TFetchColumn& column, int row) {
  TOraTimeStamp& time = *FTimes[static_cast<size_t>(column.Times + row)];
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
