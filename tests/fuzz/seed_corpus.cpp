// Makes inputs for the fuzz target out of recorded answers:
//   fuzz_seeds FOLDER
// fuzz_target.cpp tells what the first two bytes mean.
#include <iostream>

#include "../oranet/recordings.h"

namespace tervak {
namespace {

uint8_t KindOf(const Bytes& message) {
  const char logon[] = "AUTH_";
  switch (message[0]) {
    case 0x01:
      return 5;  // negotiation
    case 0xDE:
      return 6;  // services
    case 0x0E:
      return 4;  // LOB
    case 0x0B:
      return 1;  // binds
  }
  return std::search(message.begin(), message.end(), logon, logon + 5) != message.end() ? 2 : 0;
}

int WriteSeeds(const std::string& name, const std::string& folder) {
  constexpr uint8_t kOld = 6, kNew = 24, kLongPieces = 0x80;
  const uint8_t level = name.starts_with("23ai") ? uint8_t{kNew | kLongPieces} : kOld;
  Bytes accept(32);  // of a server with short packet lengths
  accept[1] = 32;
  accept[4] = 2;
  accept[8] = 1;
  accept[9] = 0x39;
  accept[12] = 0x20;
  int count = 0;
  for (const TRecordedPacket& packet : ReadRecording(name)) {
    const Bytes& data = packet.Data;
    const bool bare = name.find("thin") != std::string::npos;  // messages without a packet around them
    if (!packet.FromServer || data.size() < 12) continue;
    if (!bare && data[4] == 2) accept = data;
    if (!bare && data[4] != 6) continue;
    Bytes seed{KindOf(bare ? data : Bytes(data.begin() + 10, data.end())), level};
    seed.insert(seed.end(), accept.begin(), accept.end());
    if (bare) {
      const size_t length = data.size() + 10;
      seed.insert(seed.end(),
                  {static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length), 0, 0, 6, 0, 0, 0, 0, 0});
    }
    seed.insert(seed.end(), data.begin(), data.end());
    std::ofstream file(folder + "/" + name + "-" + std::to_string(count++), std::ios::binary);
    file.write(reinterpret_cast<const char*>(seed.data()), static_cast<std::streamsize>(seed.size()));
  }
  return count;
}

}  // namespace
}  // namespace tervak

int main(int argc, char** argv) {
  if (argc != 2) return 1;
  int count = 0;
  for (const char* name : {"23ai-dml-and-query.txt", "23ai-ddl-grants.txt", "23ai-logon-known-password-1.txt",
                           "11.2-thin-clob-with-data.txt", "end-of-call-3137.txt"})
    count += tervak::WriteSeeds(name, argv[1]);
  std::cout << count << " recorded answers\n";
}
