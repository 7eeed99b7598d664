// The binds of one execute: their values on the way to the server, and back.
#pragma once

#include <functional>

#include "tervak/oranet/answer.h"
#include "tervak/oranet/message_writer.h"
#include "tervak/oranet/ttc_session.h"

namespace tervak {

// What a request says of a bind or a define, before any values.
struct TValueDescription {
  uint16_t Type;
  uint8_t Flags = 1;
  uint32_t Size = 0;       // bytes
  uint32_t ArraySize = 0;  // elements of a PL/SQL table
  uint32_t MoreFlags = 0;
  std::span<const uint8_t> ObjectId{};
  uint8_t Form = 0;       // of text: 1 database, 2 national character set
  uint32_t LobChars = 0;  // that come with the row
};
void WriteDescription(TMessageWriter& writer, const TValueDescription& value);

class TBindList final : public TOutputBinds {
 public:
  // Reads the values of all rows at once: how long they are decides how they are described.
  // `longestString`: bytes that a text or raw value may have in SQL. `nationalCharset`: of the database.
  TBindList(const TExecuteRequest& request, uint32_t longestString, uint16_t nationalCharset = csUtf16BE);

  bool Empty() const { return FBinds.empty(); }
  size_t Count() const { return FBinds.size(); }
  // PL/SQL has no strings of more than 32767 bytes. What is longer goes as a temporary LOB, which `make` fills
  // with bytes, or with characters as UTF-16 in native order, and names by its locator.
  void MakeLobs(const std::function<Bytes(const TColumn&, std::span<const uint8_t>)>& make);
  std::vector<Bytes> TakeLobs(bool failed);  // those that nobody needs after the call
  void WriteDescriptions(TMessageWriter& writer) const;
  void WriteRows(TMessageWriter& writer) const;

  void SetDirections(std::vector<uint8_t> directions) override { FDirections = std::move(directions); }
  void ReadRow(TMessageReader& reader) override;
  void Restart() override { FRow = 0; }
  bool Received() const { return FRow > 0; }
  // A value that did not fit its buffer. It is raised only after the whole answer has been read.
  void RaiseFailure() const {
    if (FFailure) std::rethrow_exception(FFailure);
  }

 private:
  struct TItem {  // a bind, with what it is on the wire
    TBind* Bind;
    TColumn Column;
    uint32_t ArraySize = 0;
    uint32_t Count = 1;  // values a row: the elements of a table
    std::vector<Bytes> Lobs;
    bool Last = false;        // longer than a string may be: such values follow the others
    bool IsInPieces = false;  // then only their sizes are kept
    std::vector<size_t> Sizes;
    Bytes Data;
    std::vector<std::span<const uint8_t>> Values;  // row by row, in Data or in the caller's memory
  };

  uint32_t ReadValues(TItem& item);
  static void ReadPieces(const TItem& item, uint32_t row, const TCellObjects::TTakePiece& take);
  void Describe(TItem& item, uint32_t longestValue, uint32_t longestString) const;
  bool ComesBack(size_t bind) const;
  void ReceiveValues(TMessageReader& reader, const TItem& item, uint32_t firstRow, uint32_t count,
                     uint32_t room);

  const TExecuteRequest& FRequest;
  std::vector<TItem> FBinds;
  std::vector<uint8_t> FDirections;
  uint32_t FRow = 0;  // of the answer
  TWireObjects FObjects;
  std::exception_ptr FFailure;
};

}  // namespace tervak
