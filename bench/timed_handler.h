// Connections that tell how long their reads wait for the server.
#pragma once

#include <chrono>

#include "tervak/transport/io_handler.h"

namespace tervak {

using Clock = std::chrono::steady_clock;
inline Clock::duration Waited{};

class TTimedTcp : public TCRVioTcp {
 public:
  using TCRVioTcp::TCRVioTcp;
  size_t Read(uint8_t* buffer, size_t count) override {
    const auto start = Clock::now();
    count = TCRVioTcp::Read(buffer, count);
    Waited += Clock::now() - start;
    return count;
  }
};

class TTimedHandler : public TCRIOHandler {
 public:
  using TCRIOHandler::TCRIOHandler;
  std::unique_ptr<TCRVio> Open(const String& host, int port, int) override {
    auto stream = std::make_unique<TTimedTcp>(host, port, TIPVersion::ivIPv4);
    stream->Connect();
    return stream;
  }
};

}  // namespace tervak
