// Binds and defines: the caller's buffers, and the values in them that are not plain memory.
#pragma once

#include "tervak/oranet/net_handle.h"
#include "tervak/oranet/temporal_text.h"
#include "tervak/oranet/value_buffer.h"

namespace tervak {

class TTCSession;

// Raises for the types that binds and defines cannot carry.
void CheckBufferType(uint16_t type);

// Fills and reads cells that hold handles (times, intervals, ROWIDs, LOB locators, statements), and values
// that callbacks carry in pieces.
class TNetCells : public TNetHandle, public TCellObjects {
 public:
  using TNetHandle::TNetHandle;
  int32_t AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;
  virtual TValueBuffer& Buffer() = 0;
  void SetArrayOfStruct(uint32_t valueSkip, uint32_t indicatorSkip, uint32_t lengthSkip);

  void StoreBytes(void* cell, uint32_t row, std::span<const uint8_t> data) override;
  void StoreObject(void* cell, uint32_t row, std::span<const uint8_t> image, bool isSubtype) override;
  void StoreLob(void* cell, uint32_t row, const TLobValue& lob) override;
  void StoreCursor(void* cell, uint32_t row, TCursor&& cursor) override;
  std::span<const uint8_t> Load(void* cell, uint32_t row) override;  // of those that callbacks do not carry

  void Complete(uint16_t sessionCharset);  // makes the buffer ready for the session

  // Around a call that may fill cells. End reads the LOBs that callbacks want in pieces, which is a call of
  // its own.
  void Begin(std::shared_ptr<TTCSession> connection);
  void End();

 protected:
  virtual bool Dynamic() const = 0;
  // Through a callback, whole values. `first` tells a new value from the next piece.
  virtual std::span<uint8_t> NextPiece(uint32_t row, bool first, uint32_t*& length, void*& indicator) = 0;

  Bytes FScratch;

 private:
  struct TPendingLob {
    uint32_t Row;
    uint16_t Type;
    int64_t Length;       // -1: not known
    Bytes Locator, Data;  // Data: what has come already
  };
  void Deliver(uint32_t row, std::span<const uint8_t> data, bool isNull = false);
  void DeliverText(uint32_t row, StringView text);

  std::shared_ptr<TTCSession> FConnection;
  std::vector<TPendingLob> FPendingLobs;
};

class TNetBind : public TNetCells {
 public:
  using TNetCells::TNetCells;
  TValueBuffer& Buffer() override { return Bind; }
  void LoadPieces(void* cell, uint32_t row, const TTakePiece& take) override;
  void SetDynamic(void* inContext, TOCIInBindCallback in, void* outContext, TOCIOutBindCallback out);

  TBind Bind;

 protected:
  bool Dynamic() const override { return FIn || FOut; }
  std::span<uint8_t> NextPiece(uint32_t row, bool first, uint32_t*& length, void*& indicator) override;

 private:
  void *FInContext = nullptr, *FOutContext = nullptr;
  TOCIInBindCallback FIn = nullptr;
  TOCIOutBindCallback FOut = nullptr;
};

class TNetDefine : public TNetCells {
 public:
  using TNetCells::TNetCells;
  TValueBuffer& Buffer() override { return Define; }
  void SetDynamic(void* context, TOCIDefineCallback callback) { FContext = context, FCallback = callback; }

  // Dates, times and intervals that are wanted as text are written here.
  bool WantsText(uint16_t columnType) const;
  void SetText(const TColumn& column, const TTimeFormats& formats) { FText.emplace(column, formats); }
  void ClearText() { FText.reset(); }
  TValueBuffer ForSession();
  void StoreBytes(void* cell, uint32_t row, std::span<const uint8_t> data) override;

  TValueBuffer Define;

 protected:
  bool Dynamic() const override { return FCallback; }
  std::span<uint8_t> NextPiece(uint32_t row, bool first, uint32_t*& length, void*& indicator) override;

 private:
  void* FContext = nullptr;
  TOCIDefineCallback FCallback = nullptr;
  std::optional<TTemporalText> FText;
  String FWritten;
};

}  // namespace tervak
