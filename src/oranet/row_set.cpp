#include "tervak/oranet/row_set.h"

#include <algorithm>
#include <cstring>

#include "tervak/oranet/lob_locator.h"
#include "tervak/oratypes/datetime_bytes.h"
#include "tervak/oratypes/zones.h"

namespace tervak {

TCursor::TCursor() = default;
TCursor::TCursor(TCursor&&) noexcept = default;
TCursor& TCursor::operator=(TCursor&&) noexcept = default;
TCursor::~TCursor() = default;

static bool IsPlain(const TColumn& column) {
  switch (column.Type) {
    case otLong:
    case otLongRaw:
    case otRowid:
    case otURowid:
    case otClob:
    case otBlob:
    case otBFile:
    case otCFile:
    case otCursor:
    case otObject:
    case otRef:
      return false;
  }
  return column.Size != 0;
}

static uint64_t LongestValue(const TColumn& column) {
  constexpr uint64_t kLob = 2 * kLobCharsWithRow + 200, kAnyLength = 16 << 20;
  switch (column.Type) {
    case otClob:
    case otBlob:
    case otBFile:
    case otCFile:
      return kLob;
    case otLong:
    case otLongRaw:
    case otOpaque:
    case otObject:
    case otRef:
    case otCursor:
      return kAnyLength;
  }
  return column.Size + 3;
}

void TRowSet::SetColumns(const std::vector<TColumn>& columns) {
  FColumns = columns;
  FLongestRow = 1;
  for (const TColumn& column : columns) FLongestRow += LongestValue(column);
  FPlainRun.assign(columns.size(), 0);
  for (size_t i = columns.size(), run = 0; i-- > 0;) {
    run = IsPlain(columns[i]) ? run + 1 : 0;
    FPlainRun[i] = run;
  }
  FDefines.clear();
  FDecoders.clear();
  FObjects.Clear();
  FCarriedLobs = FCarriedRowids = 0;
  FCells.assign(columns.size(), {});
  FRows = FNext = 0;
}

void TRowSet::Define(std::span<const TValueBuffer> defines) {
  if (defines.size() > FColumns.size()) ThrowOracleError(1007);
  FDefines.assign(defines.begin(), defines.end());
  FDecoders.clear();
  for (size_t i = 0; i < defines.size(); ++i)  // a define without a type skips its column
    FDecoders.push_back(defines[i].Type ? ChooseDecoder(FColumns[i], defines[i]) : nullptr);
}

TWireBuffer TRowSet::Begin() {
  TWireBuffer next = std::move(FSpare);
  next.Truncate(0);
  CarryLastRow(next);
  FSpare = std::move(FAnswer);
  FRows = FNext = 0;
  FBits.clear();
  return next;
}

void TRowSet::CarryLastRow(TWireBuffer& into) {
  const size_t width = FColumns.size();
  std::vector<TWireSlice> carried(width);
  TWireObjects objects;
  const auto copy = [&](TWireSlice slice) {
    const auto offset = static_cast<uint32_t>(into.Size());
    if (slice.Length) std::memcpy(into.Grow(slice.Length), FAnswer.Data() + slice.Offset, slice.Length);
    return TWireSlice{offset, slice.Length};
  };
  for (size_t i = 0; FRows > 0 && i < width; ++i) {
    const TWireSlice cell = FCells[FRows * width + i];
    if (!cell.Length) continue;
    switch (FColumns[i].Type) {
      case otCursor:
        break;
      case otRowid:
      case otURowid:
        objects.Rowids.push_back(FObjects.Rowids[cell.Offset]);
        carried[i] = {static_cast<uint32_t>(objects.Rowids.size() - 1), 1};
        break;
      case otClob:
      case otBlob:
      case otBFile:
      case otCFile: {
        TWireLob lob = FObjects.Lobs[cell.Offset];
        lob.Locator = copy(lob.Locator);
        lob.Data = copy(lob.Data);
        objects.Lobs.push_back(lob);
        carried[i] = {static_cast<uint32_t>(objects.Lobs.size() - 1), 1};
        break;
      }
      default:
        carried[i] = copy(cell);
        if (std::ranges::find(FObjects.Subtypes, cell.Offset) != FObjects.Subtypes.end())
          objects.Subtypes.push_back(carried[i].Offset);
    }
  }
  FObjects = std::move(objects);
  FCarriedLobs = FObjects.Lobs.size();
  FCarriedRowids = FObjects.Rowids.size();
  std::copy(carried.begin(), carried.end(), FCells.begin());
}

void TRowSet::Restart() {
  FObjects.Lobs.resize(FCarriedLobs);
  FObjects.Rowids.resize(FCarriedRowids);
  FObjects.Cursors.clear();
  FRows = 0;
  FBits.clear();
}

void TRowSet::SentColumns(std::span<const uint8_t> bits) {
  if (!bits.empty() && bits.size() < (FColumns.size() + 7) / 8)
    ThrowProtocolError(u"a bit vector that is too short");
  FBits.assign(bits.begin(), bits.end());
}

void TRowSet::ReadRow(TMessageReader& reader) {
  const size_t width = FColumns.size();
  if (width == 0) ThrowProtocolError(u"a row without columns");
  const size_t at = (size_t{FRows} + 1) * width;
  if (FCells.size() < at + width) FCells.resize(2 * at + width);
  TWireSlice* const cells = FCells.data() + at;
  const TWireSlice* const previous = cells - width;
  for (size_t i = 0; i < width;) {
    if (!FBits.empty()) {
      if (!(FBits[i / 8] >> (i % 8) & 1)) {
        cells[i] = previous[i];
        ++i;
        continue;
      }
    } else if (const size_t run = FPlainRun[i]) {
      if (const size_t done = reader.ShortValues(cells + i, run)) {
        i += done;
        continue;
      }
    }
    cells[i] = FPlainRun[i] ? reader.Value() : ReadCell(reader, FColumns[i], FObjects);
    ++i;
  }
  FBits.clear();
  ++FRows;
}

void TRowSet::End(TWireBuffer answer) {
  FAnswer = std::move(answer);
  if (FLocalShift.Minutes == 0 && FLocalShift.Region < 0) return;
  for (size_t i = 0; i < FColumns.size(); ++i)
    if (FColumns[i].Type == otTimestampLTZ) ShiftColumn(i);
}

std::vector<Bytes> TRowSet::TemporaryLobs() const {
  std::vector<Bytes> locators;
  for (size_t column = 0; column < FColumns.size(); ++column) {
    if (FColumns[column].Type != otClob && FColumns[column].Type != otBlob) continue;
    for (size_t row = 1; row <= FRows; ++row) {
      const TWireSlice cell = FCells[row * FColumns.size() + column];
      if (!cell.Length) continue;
      const TWireSlice locator = FObjects.Lobs[cell.Offset].Locator;
      const uint8_t* const first = FAnswer.Data() + locator.Offset;
      if (IsTemporaryLocator({first, locator.Length})) locators.emplace_back(first, first + locator.Length);
    }
  }
  return locators;
}

void TRowSet::ShiftLocalTimes(TLocalTimeShift shift) {
  FLocalShift = shift;
  End(std::move(FAnswer));
}

void TRowSet::ShiftColumn(size_t column) {
  const size_t width = FColumns.size();
  for (size_t row = 1; row <= FRows; ++row) {
    const TWireSlice cell = FCells[row * width + column];
    if (cell.Length < 7 || cell.Offset == FCells[(row - 1) * width + column].Offset) continue;  // moved above
    FLocalShift.ToSession({FAnswer.Data() + cell.Offset, 7});
  }
}

static void Shift(std::span<uint8_t> dateTime, int minutes) {
  TDateTimeFields fields = DecodeDateTime(dateTime);
  fields.Shift(minutes);
  EncodeDateTime(dateTime.first(7), fields);
}

void TLocalTimeShift::ToSession(std::span<uint8_t> dateTime) const {
  Shift(dateTime, Minutes);
  if (Region >= 0) Shift(dateTime, GetRegionOffset(dateTime, Region));
}

void TLocalTimeShift::FromSession(std::span<uint8_t> dateTime) const {
  if (Region >= 0) Shift(dateTime, -GetLocalRegionOffset(dateTime, Region));
  Shift(dateTime, -Minutes);
}

uint32_t TRowSet::NextRows(uint32_t bytes) const {
  if (FRows == 0) return 0;
  // The rows to come may be longer than those that have: even then the answer stays bearable.
  constexpr uint64_t kMostRows = 65535, kLongestAnswer = 16 << 20;
  const uint64_t fit = uint64_t{bytes} * FRows / std::max<uint64_t>(FAnswer.Size(), 1);
  return static_cast<uint32_t>(
      std::min({uint64_t{FRows} * 4, std::max<uint64_t>(fit, 1), kLongestAnswer / FLongestRow, kMostRows}));
}

void TRowSet::Deliver(uint32_t firstRow, uint32_t rows) {
  const size_t width = FColumns.size();
  const TWireSlice* cells = FCells.data() + (FNext + 1) * width;
  for (size_t i = 0; i < FDecoders.size(); ++i)
    if (FDecoders[i])
      FDecoders[i]({FAnswer.Data(), &FObjects, cells + i, width, firstRow, rows, &FDefines[i]});
  FNext += rows;
}

}  // namespace tervak
