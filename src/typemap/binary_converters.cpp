// From bytes and from large values. Numbers and dates come in the form that they have in a record.
#include "tervak/common/guid.h"
#include "tervak/recordstore/blob.h"
#include "tervak/runtime/hex.h"
#include "tervak/typemap/converter_types.h"
#include "tervak/typemap/put_date.h"

namespace tervak {

namespace {

using TByteView = std::span<const uint8_t>;

// A value of a fixed size. `mismatch` is the answer when there are more or fewer bytes.
TConvertStatus PutFixed(TConvertInfo& info, TDataTypeCode dest, TByteView bytes, TConvertStatus mismatch) {
  const int size = FixedSize(dest);
  uint8_t value[sizeof(TBcd)] = {};
  CopyBuffer(bytes.data(), value, std::min<ptrdiff_t>(std::ssize(bytes), size));
  TConvertStatus status = std::ssize(bytes) == size ? csSuccess : mismatch;
  const auto repair = [&](bool valid, const auto& replacement, TConvertStatus invalid) {
    if (valid) return;
    Marshal::Write<std::decay_t<decltype(replacement)>>(value, 0, replacement);
    if (status == csSuccess) status = invalid;
  };
  switch (dest) {
    case dtBoolean:
      Marshal::WriteInt16(value, 0, Marshal::ReadInt16(value) ? -1 : 0);
      break;
    case dtDate:
      repair(Marshal::ReadInt32(value) == 0 || IsDayNumber(Marshal::ReadInt32(value)), DateDelta,
             csInvalidDateTimeValue);
      break;
    case dtTime:
      repair(Marshal::ReadInt32(value) >= 0, 0, csInvalidDateTimeValue);
      break;
    case dtDateTime: {
      const auto ms = Marshal::Read<double>(value);
      repair((ms >= 0.5 && ms < 86400000) || TryMSecsToTimeStamp(ms), TimeStampToMSecs({0, DateDelta}),
             csInvalidDateTimeValue);
      break;
    }
    case dtSQLTimeStamp:
    case dtSQLTimeStampOffset:
      repair(TDataConverters::IsValidSQLTimeStamp(Marshal::Read<TSQLTimeStamp>(value)),
             DateTimeToSQLTimeStamp(0), csInvalidSQLTimeStampValue);
      if (dest == dtSQLTimeStampOffset && static_cast<uint16_t>(Marshal::ReadInt16(value, 18)) > 59) {
        Marshal::WriteInt16(value, 18, 0);
        if (status == csSuccess) status = csInvalidSQLTimeStampValue;
      }
      break;
    default:
      break;
  }
  if (status == csSuccess || info.IgnoreConvertErrors) CopyBuffer(value, info.Dest, size);
  return status;
}

void PutByteArray(TConvertInfo& info, TByteView bytes) {
  static_cast<TVariantObject*>(Marshal::ReadPtr<TSharedObject>(info.Dest))->Value =
      Bytes(bytes.begin(), bytes.end());
}

// --- Bytes

template <TDataTypeCode S>
TByteView BytesAt(const TConvertInfo& info) {
  const auto* bytes = static_cast<const uint8_t*>(info.Source);
  if constexpr (S == dtExtBytes || S == dtExtVarBytes) bytes = Marshal::ReadPtr<const uint8_t>(bytes);
  if (!bytes) return {};
  if constexpr (S == dtVarBytes || S == dtExtVarBytes) return {bytes + 2, Marshal::Read<uint16_t>(bytes)};
  return {bytes, static_cast<size_t>(std::max(info.SourceLen, 0))};
}

// The bytes are the characters. Those that know no length of their own may be filled up with zeros.
TConvertStatus BytesToText(TConvertInfo& info, TDataTypeCode dest, TByteView bytes, bool trim) {
  if (!IsWideText(dest)) {
    while (trim && !bytes.empty() && bytes.back() == 0) bytes = bytes.first(bytes.size() - 1);
    return TDataConverters::Write(info, dest, bytes.data(), static_cast<int>(bytes.size()));
  }
  String text((bytes.size() + 1) / 2, u'\0');
  CopyBuffer(bytes.data(), text.data(), std::ssize(bytes));
  while (trim && text.ends_with(u'\0')) text.pop_back();
  return TDataConverters::Write(info, dest, text.data(), static_cast<int>(text.size()));
}

TConvertStatus BytesToGuid(TConvertInfo& info, TByteView bytes) {
  if (bytes.size() != 16 && !info.IgnoreConvertErrors) return csInvalidGUIDValue;
  String text = BinToHex(bytes.size() == 16 ? bytes : TByteView(Bytes(16)));
  for (const size_t place : {20, 16, 12, 8}) text.insert(place, 1, u'-');
  info.DestLen = 38;
  TDataConverters::WriteText(info, dtString, u"{" + text + u"}");
  return bytes.size() == 16 ? csSuccess : csInvalidGUIDValue;
}

template <TDataTypeCode S, TDataTypeCode D>
TConvertStatus BytesTo(TConvertInfo& info) {
  constexpr TTypeKind to = KindOf(D);
  const TByteView bytes = BytesAt<S>(info);
  if constexpr (to & (tkNumber | tkDate)) {
    return PutFixed(info, D, bytes, csInvalidBinaryValue);
  } else if constexpr (to == tkText) {
    return BytesToText(info, D, bytes, S == dtBytes || S == dtExtBytes);
  } else if constexpr (to & (tkBytes | tkExtBytes)) {
    return TDataConverters::Write(info, D, bytes.data(), static_cast<int>(bytes.size()));
  } else if constexpr (to & (tkBlob | tkMemo)) {
    return TDataConverters::WriteBlob(info, bytes.data(), static_cast<int>(bytes.size()));
  } else if constexpr (to == tkGuid) {
    return BytesToGuid(info, bytes);
  } else {
    PutByteArray(info, bytes);
    return csSuccess;
  }
}

// --- Large values

// Up to `most` bytes: what a destination has no room for stays on the server.
Bytes ReadBlob(TBlob& blob, int64_t most) {
  const int64_t count = std::min<int64_t>(blob.GetSize(), most);
  if (count <= 0) return {};
  Bytes bytes(static_cast<size_t>(count));
  bytes.resize(blob.Read(0, static_cast<uint32_t>(count), bytes.data()));
  return bytes;
}

TConvertStatus BlobToText(TConvertInfo& info, TDataTypeCode dest, TBlob& blob, bool isWide) {
  // More than there is room for, whatever the code page: no character takes more than 4 bytes.
  const int64_t characters = std::max(info.DestLen, 0) + int64_t{1};
  const Bytes bytes = ReadBlob(blob, (isWide ? 2 : 4) * characters);
  const auto* const ansi = reinterpret_cast<const char*>(bytes.data());
  if (isWide) {
    String text(bytes.size() / 2, u'\0');
    CopyBuffer(bytes.data(), text.data(), 2 * std::ssize(text));
    if (IsWideText(dest))
      return TDataConverters::Write(info, dest, text.data(), static_cast<int>(text.size()));
    const AnsiString converted = WideToAnsi(text);
    return TDataConverters::Write(info, dest, converted.data(), static_cast<int>(converted.size()));
  }
  if (!IsWideText(dest)) return TDataConverters::Write(info, dest, ansi, static_cast<int>(bytes.size()));
  const String converted = AnsiToWide({ansi, bytes.size()});
  return TDataConverters::Write(info, dest, converted.data(), static_cast<int>(converted.size()));
}

template <TDataTypeCode S, TDataTypeCode D>
TConvertStatus BlobTo(TConvertInfo& info) {
  constexpr TTypeKind to = KindOf(D);
  if constexpr (to & (tkBlob | tkMemo)) return TDataConverters::CopyBlobRef(info);
  auto* const blob = static_cast<TBlob*>(Marshal::ReadPtr<TSharedObject>(info.Source));
  Assert(blob != nullptr, "A blob field has no blob");
  Assert(S == dtBlob || blob->IsUnicode() == (S == dtWideMemo), "A memo holds text of another kind");
  if constexpr (to & (tkNumber | tkDate)) {
    const Bytes bytes = ReadBlob(*blob, FixedSize(D) + 1);
    return PutFixed(info, D, bytes, bytes.empty() && D != dtDateTime ? csSuccess : csInvalidBlobValue);
  } else if constexpr (to == tkText) {
    return BlobToText(info, D, *blob, S == dtWideMemo || (S == dtBlob && IsWideText(D)));
  } else if constexpr (to & (tkBytes | tkExtBytes)) {
    const int64_t room = std::max(info.DestLen, 0);
    const Bytes bytes = ReadBlob(*blob, room + 1);
    return TDataConverters::Write(info, D, bytes.data(), static_cast<int>(bytes.size()));
  } else {
    PutByteArray(info, ReadBlob(*blob, UINT32_MAX));
    return csSuccess;
  }
}

// --- GUIDs, whose bytes stand in the order of their digits

template <TDataTypeCode D>
TConvertStatus GuidTo(TConvertInfo& info) {
  const auto* const chars = static_cast<const char*>(info.Source);
  const AnsiView text(chars, info.SourceLen < 0 ? std::strlen(chars) : static_cast<size_t>(info.SourceLen));
  if constexpr (KindOf(D) == tkText) {
    return TDataConverters::WriteText(info, D, AnsiToWide(text));
  } else {
    const bool isGuid = TryStrToGuid(InBraces(AnsiToWide(text))).has_value();
    if (!isGuid && !info.IgnoreConvertErrors) return csInvalidGUIDValue;
    AnsiString digits;
    for (const char c : text)
      if (isGuid && c != '{' && c != '-') digits += c;
    uint8_t bytes[16] = {};
    HexToBin(AnsiView(digits), bytes, sizeof bytes);
    const TConvertStatus status = TDataConverters::Write(info, D, bytes, sizeof bytes);
    return isGuid ? status : csInvalidGUIDValue;
  }
}

}  // namespace

TConvertProc FindBinaryConverter(TDataTypeCode source, TDataTypeCode dest) {
  return ForType(source, [dest](auto s) {
    return ForType(dest, [](auto d) -> TConvertProc {
      constexpr TDataTypeCode S = decltype(s)::value, D = decltype(d)::value;
      if constexpr (!CanConvert(S, D))
        return nullptr;
      else if constexpr (KindOf(S) & (tkBytes | tkExtBytes))
        return BytesTo<S, D>;
      else if constexpr (KindOf(S) & (tkBlob | tkMemo))
        return BlobTo<S, D>;
      else
        return nullptr;
    });
  });
}

TConvertProc FindGuidConverter(TDataTypeCode dest) {
  return ForType(dest, [](auto d) -> TConvertProc {
    if constexpr (CanConvert(dtGuid, d))
      return GuidTo<d>;
    else
      return nullptr;
  });
}

}  // namespace tervak
