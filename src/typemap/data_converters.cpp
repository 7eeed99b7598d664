#include "tervak/typemap/data_converters.h"

#include <algorithm>

#include "tervak/common/decimals.h"
#include "tervak/common/memory.h"
#include "tervak/recordstore/blob.h"
#include "tervak/recordstore/string_heap.h"
#include "tervak/typemap/converter_types.h"

namespace tervak {

TConvertProc TDataConverters::Find(TDataTypeCode source, TDataTypeCode dest) {
  switch (KindOf(source)) {
    case tkNumber:
      return FindNumberConverter(source, dest);
    case tkDate:
      return FindDateConverter(source, dest);
    case tkText:
      return FindTextConverter(source, dest);
    case tkBytes:
    case tkExtBytes:
    case tkMemo:
    case tkBlob:
      return FindBinaryConverter(source, dest);
    case tkVariant:
      return FindVariantConverter(dest);
    case tkGuid:
      return FindGuidConverter(dest);
  }
  return nullptr;
}

// --- Text and bytes

// As much of a text as there is room for, in whole characters.
static int CutText(const void* text, int length, int room) {
  if (room <= 0) return room;
  return static_cast<int>(
      AnsiCut({static_cast<const char*>(text), static_cast<size_t>(length)}, static_cast<size_t>(room)));
}

TConvertStatus TDataConverters::Write(TConvertInfo& info, TDataTypeCode dest, const void* source,
                                      int length) {
  const bool isText = KindOf(dest) == tkText;
  const bool inHeap =
      dest == dtExtString || dest == dtExtWideString || dest == dtExtBytes || dest == dtExtVarBytes;
  const int unit = IsWideText(dest) ? 2 : 1;
  const int prefix = dest == dtVarBytes || dest == dtExtVarBytes ? 2 : 0;  // the length, of 16 bits
  const int room = prefix ? std::min(info.DestLen, 65535) : info.DestLen;
  TConvertStatus status = csSuccess;
  if (length > room) {
    status = isText ? csStringTruncated : csBinaryTruncated;
    if (!info.IgnoreConvertErrors) return status;
    length = isText && unit == 1 ? CutText(source, length, room) : room;
  }
  if (length < 0) return status;

  auto* to = static_cast<uint8_t*>(info.Dest);
  uint8_t* old = nullptr;
  const int tail = isText ? unit : 0;  // a NUL
  if (inHeap) {
    old = Marshal::ReadPtr<uint8_t>(info.Dest);
    to = info.StringHeap->NewBuf(prefix + unit * length + tail);
    Marshal::WritePtr(info.Dest, 0, to);
  }
  if (prefix) Marshal::Write<uint16_t>(to, 0, static_cast<uint16_t>(length));
  CopyBuffer(source, to + prefix, ptrdiff_t{unit} * length);
  FillBuffer(to + prefix + ptrdiff_t{unit} * length, tail, 0);
  if (old) info.StringHeap->DisposeBuf(old);
  info.DestLen = length;
  return status;
}

TConvertStatus TDataConverters::WriteText(TConvertInfo& info, TDataTypeCode dest, StringView text) {
  text = text.substr(0, text.find(u'\0'));
  if (IsWideText(dest)) return Write(info, dest, text.data(), static_cast<int>(text.size()));
  const AnsiString ansi = WideToAnsi(text);
  return Write(info, dest, ansi.data(), static_cast<int>(ansi.size()));
}

TConvertStatus TDataConverters::WriteNumberText(TConvertInfo& info, TDataTypeCode dest, StringView text) {
  const int room = info.DestLen;
  const TConvertStatus status = WriteText(info, dest, text);
  if (status == csSuccess) return status;
  const size_t point = text.find(FormatSettings.DecimalSeparator);
  return point != StringView::npos && static_cast<int>(point) <= room ? csFractionTruncated : csValueOverflow;
}

// --- Blobs

TConvertStatus TDataConverters::WriteBlob(TConvertInfo& info, const void* source, int length, int unit,
                                          TConvertStatus truncated) {
  auto* const blob = static_cast<TBlob*>(Marshal::ReadPtr<TSharedObject>(info.Dest));
  Assert(blob != nullptr, "A blob field has no blob");
  TConvertStatus status = csSuccess;
  if (info.DestLen > 0 && length > info.DestLen) {
    status = truncated;
    if (!info.IgnoreConvertErrors) return status;
    length =
        unit == 1 && truncated == csStringTruncated ? CutText(source, length, info.DestLen) : info.DestLen;
  }
  blob->EnableRollback();
  blob->Clear();
  blob->Write(0, static_cast<uint32_t>(unit * length), source);
  info.DestLen = length;
  return status;
}

TConvertStatus TDataConverters::CopyBlobRef(TConvertInfo& info) {
  CopyBuffer(info.Source, info.Dest, sizeof(void*));
  return csSuccess;
}

// --- Decimals

TConvertStatus TDataConverters::WriteBCD(TConvertInfo& info, int64_t scaled) {
  TConvertStatus status = csSuccess;
  if ((info.DestLen > 0 || info.DestScale > 0) && info.DestScale >= 0 && info.DestScale < 4) {
    const auto unit = static_cast<int64_t>(Power10(static_cast<unsigned>(4 - info.DestScale)));
    if (scaled % unit) {
      status = csInvalidValueScale;
      if (!info.IgnoreConvertErrors) return status;
      scaled -= scaled % unit;
    }
  }
  Marshal::WriteInt64(info.Dest, 0, scaled);
  return status;
}

// The digits that a number column needs: up to the units, also when they are zeros.
static int NeededPrecision(const TBcd& value) {
  const int whole = value.Precision - value.Scale();
  int first = 0;
  while (first < value.Precision && value.Digit(first) == 0) ++first;
  return first == value.Precision ? 0 : std::max(whole + GetBcdScale(value) - first, 0);
}

static TBcd LargestBcd(int precision, int scale, bool negative) {
  String text = negative ? u"-" : u"";
  text += precision > scale ? String(static_cast<size_t>(precision - scale), u'9') : String(u"0");
  if (scale > 0) text += FormatSettings.DecimalSeparator + String(static_cast<size_t>(scale), u'9');
  return StrToBcd(text);
}

TConvertStatus TDataConverters::WriteFMTBCD(TConvertInfo& info, TBcd value) {
  TConvertStatus status = csSuccess;
  const int precision = info.DestLen, scale = info.DestScale;
  if (precision > 0 || scale > 0) {
    if (scale >= 0 && GetBcdScale(value) > scale) {
      status = csInvalidValueScale;
      if (!info.IgnoreConvertErrors) return status;
      const TBcd whole = value;
      NormalizeBcd(whole, value, std::max(whole.Precision - whole.Scale(), 1) + scale, scale);
    }
    if (precision >= 0 && NeededPrecision(value) > precision) {
      status = csValueOutOfRange;
      if (!info.IgnoreConvertErrors) return status;
      value = precision == 0 ? IntToBcd(0) : LargestBcd(precision, std::max(scale, 0), value.IsNegative());
    }
  }
  Marshal::Write<TBcd>(info.Dest, 0, value);
  return status;
}

// --- Dates

bool TDataConverters::IsValidSQLTimeStamp(const TSQLTimeStamp& value) {
  const bool hasDate = value.Year || value.Month || value.Day;
  return (!hasDate || TryEncodeDate(value.Year, value.Month, value.Day)) &&
         TryEncodeTime(value.Hour, value.Minute, value.Second, 0);
}

}  // namespace tervak
