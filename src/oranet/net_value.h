// Binds and defines: the caller's buffers, and the values in them that are not plain memory.
#pragma once

#include "oranet/net_handle.h"
#include "oranet/value_buffer.h"

namespace tervak {

class TTCSession;

// Fills and reads cells that hold handles (times, intervals, ROWIDs, LOB locators, statements), and values
// that callbacks carry in pieces.
class TNetCells : public TNetHandle, public TCellObjects {
 public:
  using TNetHandle::TNetHandle;
  int32_t AttrSet(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

  void StoreBytes(void* cell, uint32_t row, std::span<const uint8_t> data) override;
  void StoreLob(void* cell, uint32_t row, const TLobValue& lob) override;
  void StoreCursor(void* cell, uint32_t row, TCursor&& cursor) override;
  std::span<const uint8_t> Load(void* cell, uint32_t row) override;

  // Before a call that may fill cells. LOBs that were asked for in pieces are read by DeliverLobs after it.
  void Begin(const std::shared_ptr<TTCSession>& connection) { FConnection = connection; }
  void DeliverLobs();

 protected:
  virtual TValueBuffer& Buffer() = 0;
  virtual void Deliver(uint32_t row, std::span<const uint8_t> data, bool isNull) = 0;  // through a callback
  virtual std::span<const uint8_t> Collect(uint32_t row) = 0;                          // through a callback
  virtual bool Dynamic() const = 0;
  void DeliverPieces(uint32_t row, std::span<const uint8_t> data, bool isNull, bool output);

  std::shared_ptr<TTCSession> FConnection;
  Bytes FScratch;

 private:
  struct TPendingLob {
    uint32_t Row;
    uint16_t Type;
    Bytes Locator;
  };
  std::vector<TPendingLob> FPendingLobs;
};

class TNetBind : public TNetCells {
 public:
  using TNetCells::TNetCells;
  void SetArrayOfStruct(uint32_t valueSkip, uint32_t indicatorSkip, uint32_t lengthSkip);
  void SetDynamic(void* inContext, TOCIInBindCallback in, void* outContext, TOCIOutBindCallback out);
  TBind Bind;

 protected:
  TValueBuffer& Buffer() override { return Bind; }
  void Deliver(uint32_t row, std::span<const uint8_t> data, bool isNull) override;
  std::span<const uint8_t> Collect(uint32_t row) override;
  bool Dynamic() const override { return FIn || FOut; }

 private:
  void *FInContext = nullptr, *FOutContext = nullptr;
  TOCIInBindCallback FIn = nullptr;
  TOCIOutBindCallback FOut = nullptr;
};

class TNetDefine : public TNetCells {
 public:
  using TNetCells::TNetCells;
  void SetArrayOfStruct(uint32_t valueSkip, uint32_t indicatorSkip, uint32_t lengthSkip);
  void SetDynamic(void* context, TOCIDefineCallback callback);
  TValueBuffer Define;

 protected:
  TValueBuffer& Buffer() override { return Define; }
  void Deliver(uint32_t row, std::span<const uint8_t> data, bool isNull) override;
  std::span<const uint8_t> Collect(uint32_t) override { return {}; }
  bool Dynamic() const override { return FCallback; }

 private:
  void* FContext = nullptr;
  TOCIDefineCallback FCallback = nullptr;
};

}  // namespace tervak
