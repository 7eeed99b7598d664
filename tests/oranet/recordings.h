// Recorded traffic between servers and their own clients, and a channel that plays the server's side of it.
#pragma once

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <sstream>

#include "recording_file.h"
#include "tervak/runtime/hex.h"
#include "tervak/runtime/text.h"
#include "tervak/transport/io_handler.h"

namespace tervak {

struct TRecordedPacket {
  bool FromServer;
  Bytes Data;  // with the packet's header, unless the recording has none
};

// Lines with unknown bytes are left out.
inline std::vector<TRecordedPacket> ReadRecording(const std::string& name) {
  std::ifstream file = OpenRecording(name);
  std::vector<TRecordedPacket> packets;
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    std::string side, type, hex;
    words >> side >> type >> hex;
    if ((side != "S" && side != "C") || line.find('[') != std::string::npos) continue;
    packets.push_back({side == "S", HexToBin(FromUtf8(hex))});
  }
  return packets;
}

// Hands out each of the server's packets once the client has sent as many as stand before it.
class TScript {
 public:
  explicit TScript(std::vector<TRecordedPacket> packets) : FPackets(std::move(packets)) {}

  size_t Read(uint8_t* buffer, size_t count) {
    if (FRest.empty()) {
      size_t i = 0, fromClient = 0;
      for (size_t fromServer = 0; i < FPackets.size(); ++i) {
        if (!FPackets[i].FromServer)
          ++fromClient;
        else if (fromServer++ == FRead)
          break;
      }
      if (i == FPackets.size() || Sent.size() < fromClient) return 0;  // the connection ends
      ++FRead;
      FRest = FPackets[i].Data;
      if (FRest.size() > 10 && FRest[4] == 2) FLongLength = (FRest[8] << 8 | FRest[9]) >= 315;
    }
    count = std::min(count, FRest.size());
    std::memcpy(buffer, FRest.data(), count);
    FRest.erase(FRest.begin(), FRest.begin() + static_cast<ptrdiff_t>(count));
    return count;
  }
  void Write(const uint8_t* buffer, size_t count) {
    FWritten.insert(FWritten.end(), buffer, buffer + count);
    while (FWritten.size() >= 8) {
      const size_t high = FWritten[0] << 8 | FWritten[1];
      const size_t length = FLongLength ? high << 16 | FWritten[2] << 8 | FWritten[3] : high;
      if (length < 8 || FWritten.size() < length) break;
      Sent.emplace_back(FWritten.begin(), FWritten.begin() + static_cast<ptrdiff_t>(length));
      FWritten.erase(FWritten.begin(), FWritten.begin() + static_cast<ptrdiff_t>(length));
    }
  }
  size_t Size() const { return FPackets.size(); }
  bool AllRead() const {
    const auto fromServer = std::count_if(FPackets.begin(), FPackets.end(),
                                          [](const TRecordedPacket& packet) { return packet.FromServer; });
    return FRest.empty() && FRead == static_cast<size_t>(fromServer);
  }
  // What the recorded client sent where ours sent Sent[i].
  const Bytes& Recorded(size_t i) const {
    for (const TRecordedPacket& packet : FPackets)
      if (!packet.FromServer && i-- == 0) return packet.Data;
    throw std::out_of_range("the recorded client sent less");
  }

  std::vector<Bytes> Sent;  // packets

 private:
  std::vector<TRecordedPacket> FPackets;
  size_t FRead = 0;  // packets of the server
  Bytes FRest, FWritten;
  bool FLongLength = false;
};

class TScriptedStream : public TCRVio {
 public:
  explicit TScriptedStream(TScript& script) : FScript(script) {}
  void Connect() override {}
  void Close() noexcept override {}
  void Abort() noexcept override {}
  bool GetConnected() const override { return true; }
  size_t Read(uint8_t* buffer, size_t count) override { return FScript.Read(buffer, count); }

 protected:
  size_t DoWrite(const uint8_t* buffer, size_t count) override {
    FScript.Write(buffer, count);
    return count;
  }

 private:
  TScript& FScript;
};

class TScriptedHandler : public TCRIOHandler {
 public:
  explicit TScriptedHandler(TScript& script) : TCRIOHandler(nullptr), FScript(script) {}
  std::unique_ptr<TCRVio> Open(const String&, int, int) override {
    return std::make_unique<TScriptedStream>(FScript);
  }
  void NewHandshake(TCRVio&) override { ++Handshakes; }

  int Handshakes = 0;

 private:
  TScript& FScript;
};

}  // namespace tervak
