// Each value goes from its record form through a converter into another record form.
#include <gtest/gtest.h>

#include <cmath>

#include "tervak/common/memory.h"
#include "tervak/recordstore/blob.h"
#include "tervak/recordstore/string_heap.h"
#include "tervak/typemap/converter_manager.h"
#include "tervak/typemap/data_converters.h"

namespace tervak {
namespace {

Bytes Of(const auto& value) { return BufferToBytes(&value, sizeof value); }
Bytes Of(const char* text) { return BufferToBytes(text, std::strlen(text)); }
Bytes Of(const char16_t* text) { return BufferToBytes(text, 2 * StringView(text).size()); }

struct TResult {
  TConvertStatus Status;
  Bytes Value;  // of what has a length, only that
  int DestLen;
};

bool IsWide(TDataTypeCode type) { return type == dtWideString || type == dtExtWideString; }
bool IsInHeap(TDataTypeCode type) {
  return type == dtExtString || type == dtExtWideString || type == dtExtBytes || type == dtExtVarBytes;
}
bool HasFixedSize(TDataTypeCode type) {
  return (type >= dtInt8 && type <= dtBoolean) || type == dtDate || type == dtTime;
}
bool IsBlobType(TDataTypeCode type) { return type == dtBlob || type == dtMemo || type == dtWideMemo; }

// What was in the destination before is 0xEE, so that a value that is not written is seen.
TResult Convert(TDataTypeCode source, const Bytes& value, TDataTypeCode dest, bool ignore = false,
                int room = 100, int scale = 0, StringView format = {}) {
  TStringHeap heap;
  Bytes from = value, to(4096, 0xEE);
  Ref<TBlob> sourceBlob, destBlob;
  Ref<TVariantObject> variant = NewShared<TVariantObject>();
  TSharedObject *sourceObject = nullptr, *destObject = nullptr;
  const void* sourceData = from.data();
  const void* heapValue = sourceData;
  void* destData = to.data();
  if (IsBlobType(source)) {
    sourceBlob = NewShared<TBlob>(source == dtWideMemo);
    if (!value.empty()) sourceBlob->Write(0, static_cast<uint32_t>(value.size()), value.data());
    sourceObject = sourceBlob.Get();
    sourceData = &sourceObject;
  } else if (IsInHeap(source)) {
    sourceData = &heapValue;
  }
  if (IsBlobType(dest)) {
    destBlob = NewShared<TBlob>(dest == dtWideMemo);
    destBlob->Write(0, 2, "??");
    if (dest != dtBlob) destBlob->Clear();
    destObject = destBlob.Get();
    destData = &destObject;
  } else if (dest == dtVariant) {
    destObject = variant.Get();
    destData = &destObject;
  } else if (IsInHeap(dest)) {
    Marshal::WritePtr(destData, 0, nullptr);
  }
  TConvertInfo info{&heap,    sourceData, static_cast<int>(value.size()) / (IsWide(source) ? 2 : 1),
                    destData, room,       scale,
                    ignore,   format};
  const TConvertProc convert = TDataConverters::Find(source, dest);
  if (!convert) return {csInvalidDataMapping, {}, -1};
  TResult result{convert(info), {}, info.DestLen};
  if (destBlob) {
    result.Value = destBlob->GetAsBytes();
  } else if (dest == dtVariant) {
    result.Value = Of(variant->Value.ToString().c_str());
  } else {
    const auto* data = static_cast<const uint8_t*>(destData);
    if (IsInHeap(dest)) data = Marshal::ReadPtr<const uint8_t>(data);
    const size_t length = HasFixedSize(dest) ? 40 : static_cast<size_t>(std::max(info.DestLen, 0));
    if (data) result.Value = BufferToBytes(data, length * (IsWide(dest) ? 2 : 1));
    if (IsInHeap(dest)) heap.DisposeBuf(Marshal::ReadPtr<void>(destData));
  }
  return result;
}

template <class T>
T As(const TResult& result) {
  return Marshal::Read<T>(result.Value.data());
}

struct TCase {
  const char* Text;
  TDataTypeCode Dest;
  TConvertStatus Status;
  double Written;  // when errors are ignored, or when there are none
};

double NumberIn(const TResult& result, TDataTypeCode type) {
  switch (type) {
    case dtInt8:
      return As<int8_t>(result);
    case dtUInt8:
      return As<uint8_t>(result);
    case dtInt16:
    case dtBoolean:
      return As<int16_t>(result);
    case dtUInt16:
      return As<uint16_t>(result);
    case dtInt32:
    case dtDate:
    case dtTime:
      return As<int32_t>(result);
    case dtUInt32:
      return As<uint32_t>(result);
    case dtInt64:
      return static_cast<double>(As<int64_t>(result));
    case dtUInt64:
      return static_cast<double>(As<uint64_t>(result));
    case dtSingle:
      return As<float>(result);
    case dtBCD:
      return As<Currency>(result).ToDouble();
    case dtFMTBCD:
      return BcdToDouble(As<TBcd>(result));
    default:
      return As<double>(result);
  }
}

// Not ignoring, nothing is written for a value that fails.
void Check(TDataTypeCode source, const Bytes& value, TDataTypeCode dest, TConvertStatus status,
           double written) {
  SCOPED_TRACE(std::to_string(source) + " to " + std::to_string(dest) + ": " + std::to_string(written));
  const TResult strict = Convert(source, value, dest, false, 0);
  const TResult ignoring = Convert(source, value, dest, true, 0);
  EXPECT_EQ(ignoring.Status, status);
  EXPECT_EQ(strict.Status, status);
  EXPECT_DOUBLE_EQ(NumberIn(ignoring, dest), written);
  EXPECT_EQ(strict.Value[0] == 0xEE, status != csSuccess);
}

TEST(Converters, NumbersToNumbers) {
  const int64_t most = INT64_MAX;
  Check(dtInt32, Of(200), dtInt8, csValueOutOfRange, 127);
  Check(dtInt32, Of(-200), dtInt8, csValueOutOfRange, -128);
  Check(dtInt8, Of(int8_t{-1}), dtUInt32, csValueOutOfRange, 0);
  Check(dtUInt64, Of(~uint64_t{0}), dtInt64, csValueOutOfRange, static_cast<double>(most));
  Check(dtUInt64, Of(~uint64_t{0}), dtFloat, csSuccess, 0x1p64);
  Check(dtInt64, Of(int64_t{922337203685478}), dtBCD, csValueOutOfRange, 922337203685477);
  Check(dtBoolean, Of(int16_t{-1}), dtInt32, csSuccess, 1);
  Check(dtInt32, Of(5), dtBoolean, csSuccess, -1);
  Check(dtFloat, Of(300.7), dtInt8, csFractionTruncated, 127);
  Check(dtFloat, Of(1e20), dtInt8, csValueOutOfRange, 0);
  Check(dtFloat, Of(1e19), dtUInt64, csSuccess, 1e19);
  Check(dtFloat, Of(3.41e38), dtSingle, csValueOutOfRange, double{3.4e38f});
  Check(dtFloat, Of(0.1 + 0.2), dtBCD, csSuccess, 0.3);
  Check(dtFloat, Of(1.000001), dtBCD, csFractionTruncated, 1);
  Check(dtCurrency, Of(1.000001), dtBCD, csSuccess, 1);
  Check(dtFloat, Of(std::nan("")), dtInt32, csValueOutOfRange, 0);
  Check(dtBCD, Of(int64_t{-5000}), dtUInt32, csFractionTruncated, 0);
  Check(dtBCD, Of(int64_t{9999}), dtBoolean, csFractionTruncated, 0);
  Check(dtBCD, Of(int64_t{5}), dtFMTBCD, csSuccess, 0.0005);
  Check(dtFMTBCD, Of(StrToBcd(u"-123456789012345678901234567890")), dtInt64, csValueOutOfRange, -0x1p63);
  Check(dtFMTBCD, Of(StrToBcd(u"18446744073709551615")), dtUInt64, csSuccess, 0x1p64);
  Check(dtFMTBCD, Of(StrToBcd(u"1.23456")), dtBCD, csFractionTruncated, 1.2345);
}

// Digits, and those behind the point, of the destination.
TEST(Converters, DecimalsFitTheirField) {
  const struct {
    const char16_t* Value;
    int Precision, Scale;
    TConvertStatus Strict, Ignoring;
    const char16_t* Written;
  } cases[] = {
      {u"1500", 3, 0, csValueOutOfRange, csValueOutOfRange, u"999"},
      {u"1500", 4, 0, csSuccess, csSuccess, u"1500"},
      {u"-7.5", 3, 0, csInvalidValueScale, csInvalidValueScale, u"-7"},
      {u"1500.256", 5, 2, csInvalidValueScale, csValueOutOfRange, u"999.99"},
      {u"0.0012", 5, 1, csInvalidValueScale, csInvalidValueScale, u"0"},
      {u"7", 0, 2, csValueOutOfRange, csValueOutOfRange, u"0"},
      {u"1.23456789", 0, 0, csSuccess, csSuccess, u"1.23456789"},
  };
  for (const auto& c : cases) {
    const Bytes value = Of(StrToBcd(c.Value));
    EXPECT_EQ(Convert(dtFMTBCD, value, dtFMTBCD, false, c.Precision, c.Scale).Status, c.Strict);
    TStringHeap heap;
    TBcd written;
    TConvertInfo info{&heap, value.data(), 0, &written, c.Precision, c.Scale, true, {}};
    EXPECT_EQ(TDataConverters::Find(dtFMTBCD, dtFMTBCD)(info), c.Ignoring);
    EXPECT_EQ(ToUtf8(BcdToStr(written)), ToUtf8(c.Written));
  }
  const TResult cut = Convert(dtFloat, Of(-1.2345), dtBCD, true, 10, 2);
  EXPECT_EQ(cut.Status, csInvalidValueScale);
  EXPECT_EQ(As<int64_t>(cut), -12300);
}

TEST(Converters, NumbersToText) {
  const struct {
    TDataTypeCode Type;
    Bytes Value;
    int Room;
    TConvertStatus Status;
    const char* Text;
  } cases[] = {
      {dtInt16, Of(int16_t{-32768}), 6, csSuccess, "-32768"},
      {dtInt16, Of(int16_t{-32768}), 5, csValueOverflow, "-3276"},
      {dtUInt64, Of(~uint64_t{0}), 20, csSuccess, "18446744073709551615"},
      {dtBoolean, Of(int16_t{1}), 10, csSuccess, "True"},
      {dtFloat, Of(123.456), 5, csFractionTruncated, "123.4"},
      {dtFloat, Of(1e15), 20, csSuccess, "1E15"},
      {dtSingle, Of(0.1f), 20, csSuccess, "0.100000001490116"},
      {dtBCD, Of(INT64_MIN), 30, csSuccess, "-922337203685477.5808"},
      {dtBCD, Of(int64_t{12345678}), 3, csValueOverflow, "123"},
      {dtFMTBCD, Of(StrToBcd(u"12.500")), 30, csSuccess, "12.5"},
  };
  for (const auto& c : cases)
    for (const TDataTypeCode dest : {dtString, dtExtString, dtWideString, dtExtWideString}) {
      const TResult result = Convert(c.Type, c.Value, dest, true, c.Room);
      EXPECT_EQ(result.Status, c.Status) << c.Text;
      EXPECT_EQ(result.Value, IsWide(dest) ? Of(FromUtf8(c.Text).c_str()) : Of(c.Text)) << c.Text;
      EXPECT_EQ(Convert(c.Type, c.Value, dest, false, c.Room).Status, c.Status);
    }
}

TEST(Converters, TextToNumbers) {
  const TCase cases[] = {
      {" 42\t", dtInt32, csSuccess, 42},
      {"$FF", dtInt32, csSuccess, 255},
      {"1e3", dtInt16, csSuccess, 1000},
      {"-12.7", dtInt32, csFractionTruncated, -12},
      {"300", dtInt8, csValueOutOfRange, 127},
      {"9223372036854775808", dtInt64, csValueOutOfRange, 0},
      {"18446744073709551615", dtUInt64, csSuccess, 0x1p64},
      {"-1", dtUInt64, csValueOutOfRange, 0},
      {"-0.5", dtUInt64, csValueOutOfRange, 0},
      {".", dtInt32, csSuccess, 0},
      {"1e", dtInt16, csSuccess, 1},
      {"12abc", dtInt32, csInvalidIntegerValue, 0},
      {"", dtInt32, csInvalidIntegerValue, 0},
      {"3.41e38", dtSingle, csValueOutOfRange, double{3.4e38f}},
      {"1e400", dtFloat, csInvalidNumericValue, 0},
      {"-1.5", dtFloat, csSuccess, -1.5},
      {"1.25", dtBCD, csSuccess, 1.25},
      {"x", dtBCD, csInvalidNumericValue, 0},
      {"x", dtFMTBCD, csInvalidNumericValue, 0},
      {"tRUE", dtBoolean, csSuccess, -1},
      {"0", dtBoolean, csSuccess, 0},
      {"yes", dtBoolean, csInvalidBooleanValue, 0},
  };
  for (const TCase& c : cases) {
    SCOPED_TRACE(c.Text);
    const Bytes ansi = Of(c.Text), wide = Of(FromUtf8(c.Text).c_str());
    for (const TDataTypeCode source : {dtString, dtExtString})
      Check(source, ansi, c.Dest, c.Status, c.Written);
    for (const TDataTypeCode source : {dtWideString, dtExtWideString})
      Check(source, wide, c.Dest, c.Status, c.Written);
  }
  // More digits than a double has
  EXPECT_EQ(As<int64_t>(Convert(dtString, Of("9007199254740993.0"), dtInt64)), 9007199254740993);
}

constexpr double kDay = 86400000, kTenOClock = 36000000;
constexpr int kDate = 738900;  // 2024-01-15

TEST(Converters, DatesToDates) {
  const double morning = kDate * kDay + kTenOClock;
  Check(dtDate, Of(kDate), dtDateTime, csSuccess, kDate * kDay);
  Check(dtDate, Of(0), dtDateTime, csInvalidDateTimeValue, DateDelta * kDay);
  Check(dtTime, Of(90000000), dtDateTime, csSuccess, DateDelta * kDay + 90000000);
  Check(dtDateTime, Of(morning), dtDate, csDataTruncated, kDate);
  Check(dtDateTime, Of(morning), dtTime, csDataTruncated, kTenOClock);
  Check(dtDateTime, Of(DateDelta * kDay + kTenOClock), dtTime, csSuccess, kTenOClock);
  for (const double bad : {0.0, -5.0, std::nan(""), 1e300})
    Check(dtDateTime, Of(bad), dtDate, csInvalidDateTimeValue, DateDelta);

  Check(dtSQLTimeStamp, Of(TSQLTimeStamp{2024, 1, 15}), dtDate, csSuccess, kDate);
  Check(dtSQLTimeStamp, Of(TSQLTimeStamp()), dtDate, csSuccess, DateDelta);
  Check(dtSQLTimeStamp, Of(TSQLTimeStamp{0, 0, 0, 10}), dtTime, csSuccess, kTenOClock);
  Check(dtSQLTimeStamp, Of(TSQLTimeStamp{2023, 2, 29}), dtDate, csInvalidSQLTimeStampValue, DateDelta);
  Check(dtSQLTimeStamp, Of(TSQLTimeStamp{2024, 1, 15, 24}), dtDateTime, csInvalidSQLTimeStampValue,
        DateDelta * kDay);

  SetLocalUtcOffset(60);
  Check(dtSQLTimeStampOffset, Of(TSQLTimeStampOffset{2024, 1, 15, 23, 30, 0, 0, 0, 0}), dtDateTime, csSuccess,
        (kDate + 1) * kDay + 1800000);
  Check(dtSQLTimeStampOffset, Of(TSQLTimeStampOffset{2024, 1, 15, 10, 0, 0, 0, -3, 30}), dtDateTime,
        csSuccess, kDate * kDay + kTenOClock + 4.5 * 3600000);
  SetLocalUtcOffset(-210);  // the sign is the hour's alone
  EXPECT_EQ(As<TSQLTimeStampOffset>(Convert(dtDate, Of(kDate), dtSQLTimeStampOffset, true)),
            (TSQLTimeStampOffset{2024, 1, 15, 0, 0, 0, 0, -3, 30}));
  EXPECT_EQ(As<TSQLTimeStampOffset>(Convert(dtString, Of("2024-01-15"), dtSQLTimeStampOffset)),
            (TSQLTimeStampOffset{2024, 1, 15, 0, 0, 0, 0, -3, 30}));
  SetLocalUtcOffset(std::nullopt);
}

// Both ways, when the text tells everything.
TEST(Converters, DatesAndText) {
  const struct {
    TDataTypeCode Type;
    Bytes Value;
    const char16_t* Format;
    int Room;
    TConvertStatus Status;
    const char* Text;
    bool Back;
  } cases[] = {
      {dtDate, Of(kDate), u"", 20, csSuccess, "2024-01-15", true},
      {dtDate, Of(kDate), u"dd.mm.yyyy", 20, csSuccess, "15.01.2024", true},
      {dtDate, Of(kDate), u"dd/mm/yyyy", 20, csSuccess, "15-01-2024", true},
      {dtDate, Of(kDate), u"yyyy-mm-dd", 8, csValueOverflow, "2024-01-", false},
      {dtDate, Of(0), u"", 20, csInvalidDateTimeValue, "", false},
      {dtTime, Of(37230000), u"", 20, csSuccess, "10:20:30", true},
      {dtTime, Of(37230000), u"hh:nn:ss.zzz", 8, csSuccess, "10:20:30", true},
      {dtTime, Of(37230000), u"hh:nn AM/PM", 5, csSuccess, "10:20", false},
      {dtDateTime, Of(kDate * kDay + kTenOClock), u"mm.dd.yyyy hh:nn", 20, csSuccess, "01.15.2024 10:00",
       true},
      {dtDateTime, Of(kDate * kDay + kTenOClock), u"", 20, csSuccess, "2024-01-15 10:00:00", true},
      {dtSQLTimeStamp, Of(TSQLTimeStamp{2024, 1, 15, 10, 20, 30, 125}), u"yyyy-mm-dd hh:nn:ss.zzz", 30,
       csSuccess, "2024-01-15 10:20:30.125", true},
      {dtSQLTimeStampOffset, Of(TSQLTimeStampOffset{2024, 1, 15, 10, 0, 0, 0, -8, 5}), u"", 30, csSuccess,
       "2024-01-15 10:00:00 -08:05", false},
      {dtSQLTimeStampOffset, Of(TSQLTimeStampOffset{2024, 1, 15, 10, 0, 0, 0, 0, -30}), u"", 30, csSuccess,
       "2024-01-15 10:00:00 -00:30", true},
  };
  for (const auto& c : cases) {
    const TResult result = Convert(c.Type, c.Value, dtString, true, c.Room, 0, c.Format);
    EXPECT_EQ(result.Status, c.Status) << c.Text;
    EXPECT_EQ(result.Value, Of(c.Text)) << c.Text;
    if (!c.Back) continue;
    TResult back = Convert(dtWideString, Of(FromUtf8(c.Text).c_str()), c.Type, false, 100, 0, c.Format);
    EXPECT_EQ(back.Status, csSuccess) << c.Text;
    back.Value.resize(c.Value.size());
    EXPECT_EQ(back.Value, c.Value) << c.Text;
  }
  Check(dtString, Of("2024-01-15 10:00"), dtDate, csDataTruncated, kDate);
  Check(dtString, Of("2024-13-15"), dtDateTime, csInvalidDateTimeValue, DateDelta * kDay);
}

TEST(Converters, TextBytesAndBlobs) {
  const Bytes german = Of("Größe"), wideGerman = Of(u"Größe");
  const struct {
    TDataTypeCode Source;
    Bytes Value;
    TDataTypeCode Dest;
    int Room;
    TConvertStatus Status;
    Bytes Written;
  } cases[] = {
      {dtString, german, dtWideString, 5, csSuccess, wideGerman},
      {dtExtWideString, wideGerman, dtString, 7, csSuccess, german},
      {dtString, german, dtExtString, 3, csStringTruncated, Of("Gr")},  // never half a character
      {dtWideString, wideGerman, dtExtWideString, 2, csStringTruncated, Of(u"Gr")},
      {dtWideString, Of(u"AB"), dtBytes, 3, csBinaryTruncated, {'A', 0, 'B'}},
      {dtString, german, dtWideMemo, 0, csSuccess, wideGerman},
      {dtWideString, wideGerman, dtMemo, 0, csSuccess, german},
      {dtWideString, wideGerman, dtBlob, 0, csSuccess, wideGerman},
      {dtMemo, german, dtWideString, 5, csSuccess, wideGerman},
      {dtMemo, german, dtWideString, 4, csStringTruncated, Of(u"Größ")},
      {dtMemo, german, dtString, 100, csSuccess, german},
      {dtWideMemo, wideGerman, dtString, 7, csSuccess, german},
      {dtWideMemo, wideGerman, dtString, 6, csStringTruncated, Of("Größ")},
      {dtBlob, {1, 2, 3, 4, 5, 6}, dtExtBytes, 4, csBinaryTruncated, {1, 2, 3, 4}},
      {dtBytes, {0x41, 0x42, 0, 0x43, 0, 0}, dtString, 10, csSuccess, {0x41, 0x42, 0, 0x43}},
      {dtBytes, {0x41, 0, 0x42}, dtWideString, 10, csSuccess, Of(u"AB")},
      {dtBytes, {1, 2, 3}, dtBlob, 0, csSuccess, {1, 2, 3}},
      {dtInt32, Of(0x01020304), dtBytes, 20, csSuccess, {4, 3, 2, 1}},
      {dtBoolean, Of(int16_t{-1}), dtExtBytes, 20, csSuccess, {1, 0}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.Source) + " to " + std::to_string(c.Dest));
    const TResult result = Convert(c.Source, c.Value, c.Dest, true, c.Room);
    EXPECT_EQ(result.Status, c.Status);
    EXPECT_EQ(result.Value, c.Written);
    EXPECT_EQ(Convert(c.Source, c.Value, c.Dest, false, c.Room).Status, c.Status);
  }
  // A length of 2 bytes in front has bounds.
  const Bytes large(70000, 7);
  EXPECT_EQ(Convert(dtBlob, large, dtExtVarBytes, false, 100000).Status, csBinaryTruncated);
  EXPECT_EQ(As<uint16_t>(Convert(dtBlob, large, dtExtVarBytes, true, 100000)), 65535);
  const Bytes half(40000, 7);
  EXPECT_EQ(As<uint16_t>(Convert(dtBlob, half, dtExtVarBytes, false, 65535)), 40000);
}

TEST(Converters, FixedValuesInBytes) {
  Check(dtBlob, Of(513), dtInt32, csSuccess, 513);
  Check(dtBlob, {}, dtInt32, csSuccess, 0);
  Check(dtBytes, {}, dtInt32, csInvalidBinaryValue, 0);
  Check(dtBytes, {1, 2, 3}, dtInt16, csInvalidBinaryValue, 513);
  Check(dtBlob, {1}, dtBoolean, csInvalidBlobValue, -1);
  Check(dtBlob, Of(-5), dtDate, csInvalidDateTimeValue, DateDelta);
  for (const double count : {0.0, -1.0})
    Check(dtBytes, Of(count), dtDateTime, csInvalidDateTimeValue, DateDelta * kDay);
  const Bytes leap = Of(TSQLTimeStampOffset{2023, 2, 29, 0, 0, 0, 0, 1, 75});
  const TResult repaired = Convert(dtBytes, leap, dtSQLTimeStampOffset, true);
  EXPECT_EQ(repaired.Status, csInvalidSQLTimeStampValue);
  EXPECT_EQ(As<TSQLTimeStampOffset>(repaired), (TSQLTimeStampOffset{1899, 12, 30, 0, 0, 0, 0, 1, 0}));
}

TEST(Converters, Guids) {
  const char* text = "{00112233-4455-6677-8899-AABBCCDDEEFF}";
  const Bytes bytes = {0,    0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                       0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  EXPECT_EQ(Convert(dtGuid, Of(text), dtBytes).Value, bytes);
  EXPECT_EQ(Convert(dtBytes, bytes, dtGuid).Value, Of(text));
  EXPECT_EQ(Convert(dtWideString, Of(u"00112233-4455-6677-8899-AABBCCDDEEFF"), dtGuid).Value, Of(text));
  EXPECT_EQ(Convert(dtString, Of("0011"), dtGuid).Status, csInvalidGUIDValue);
  EXPECT_EQ(Convert(dtString, Of("0011"), dtGuid, true).Value, Of("{00000000-0000-0000-0000-000000000000}"));
  EXPECT_EQ(Convert(dtGuid, Of(text), dtString, false, 37).Status, csStringTruncated);
}

TEST(Converters, Variants) {
  const struct {
    Variant Value;
    TDataTypeCode Dest;
    TConvertStatus Status;
    double Written;
  } cases[] = {
      {u"12", dtInt8, csSuccess, 12},
      {u"abc", dtInt8, csInvalidIntegerValue, 0},
      {int64_t{5000000000}, dtUInt32, csValueOutOfRange, 4294967295},
      {Variant::Null(), dtFloat, csInvalidNumericValue, 0},
      {0.12345, dtBCD, csFractionTruncated, 0.1234},
      {Variant::Date(kDate - DateDelta + 10 / 24.0), dtDate, csDataTruncated, kDate},
      {u"xyz", dtDateTime, csInvalidDateTimeValue, DateDelta * kDay},
      {true, dtBoolean, csSuccess, -1},
  };
  const auto object = NewShared<TVariantObject>();
  TSharedObject* slot = object.Get();
  for (const auto& c : cases) {
    object->Value = c.Value;
    Check(dtVariant, Of(slot), c.Dest, c.Status, c.Written);
  }
  object->Value = int16_t{513};
  EXPECT_EQ(Convert(dtVariant, Of(slot), dtBytes).Value, (Bytes{1, 2}));
  EXPECT_EQ(Convert(dtFloat, Of(2.5), dtVariant).Value, Of(u"2.5"));
  EXPECT_EQ(Convert(dtWideString, Of(u"Größe"), dtVariant).Value, Of(u"Größe"));
}

// A pair without a routine would be a null call at the first row.
TEST(Converters, EveryPairReadsAndWrites) {
  const TConverterManager manager;
  size_t count = 0;
  for (TDataTypeCode source = 0; source < 42; ++source)
    for (TDataTypeCode dest = 0; dest < 42; ++dest)
      if (const auto* converter = manager.FindOnDemandConverter(source, dest)) {
        ++count;
        EXPECT_TRUE(converter->GetData && converter->PutData) << source << " to " << dest;
      }
  EXPECT_EQ(count, 706u);
  EXPECT_EQ(manager.FindOnDemandConverter(dtDate, dtInt32), nullptr);
  EXPECT_EQ(manager.FindOnDemandConverter(dtInt32, dtExtBytes), nullptr);
  EXPECT_EQ(manager.FindOnDemandConverter(dtWideString, dtBytes)->LengthConverter(7), 14);
  EXPECT_EQ(manager.FindOnDemandConverter(dtBytes, dtWideString)->LengthConverter(7), 3);
  EXPECT_EQ(manager.FindOnDemandConverter(dtVariant, dtBCD)->LengthConverter, nullptr);
}

}  // namespace
}  // namespace tervak
