// The rows of one answer, as they came. Reading an answer only notes where each value lies; the values are
// converted when the caller fetches them, column by column.
#pragma once

#include "tervak/oranet/value_decoder.h"

namespace tervak {

// From the zone in which the server sends values WITH LOCAL TIME ZONE to the session's, and back.
struct TLocalTimeShift {
  int Minutes = 0;
  int Region = -1;  // in ZoneRegions; then the minutes lead to UTC, and the region's own offset is added

  void ToSession(std::span<uint8_t> dateTime) const;
  void FromSession(std::span<uint8_t> dateTime) const;
};

class TRowSet {
 public:
  void SetColumns(const std::vector<TColumn>& columns);
  void Define(std::span<const TValueBuffer> defines);  // the buffers stay the caller's
  const std::vector<TValueBuffer>& Defines() const { return FDefines; }

  // An answer with rows goes Begin, ReadRow..., End; all earlier rows are gone with Begin. The buffer that
  // Begin gives starts with the last of them, because the server leaves out values that repeat.
  TWireBuffer Begin();
  void Restart();                                   // what came since Begin is void
  void SentColumns(std::span<const uint8_t> bits);  // for the next row only; none: all columns
  void ReadRow(TMessageReader& reader);
  void End(TWireBuffer answer);

  std::vector<Bytes> TemporaryLobs() const;  // the locators of all rows that came

  // Moves values WITH LOCAL TIME ZONE, those that have come too.
  void ShiftLocalTimes(TLocalTimeShift shift);

  // Rows for the next answer: four times as many as the last one had, while they fit into so many bytes.
  uint32_t NextRows(uint32_t bytes) const;

  uint32_t Available() const { return FRows - FNext; }
  void Deliver(uint32_t firstRow, uint32_t rows);  // rows <= Available()

 private:
  void CarryLastRow(TWireBuffer& into);
  void ShiftColumn(size_t column);

  std::vector<TColumn> FColumns;
  std::vector<size_t> FPlainRun;  // from that column on, so many values are nothing but bytes
  std::vector<TValueBuffer> FDefines;
  std::vector<TDecoder> FDecoders;
  TWireBuffer FAnswer, FSpare;
  TWireObjects FObjects;
  std::vector<TWireSlice> FCells;  // row by row; the first row is the carried one; grows ahead of the rows
  std::vector<uint8_t> FBits;
  uint64_t FLongestRow = 0;  // in bytes, as the columns allow it
  size_t FCarriedLobs = 0, FCarriedRowids = 0;
  uint32_t FRows = 0, FNext = 0;
  TLocalTimeShift FLocalShift;
};

}  // namespace tervak
