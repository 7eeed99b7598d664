#include "server/ages.h"

#include <cstdio>
#include <stdexcept>

namespace tervak::standin {

StandInServer::Options OfAge(StandInServer::Options options) {
  static constexpr struct {
    int level;
    const char* version;
    int packetVersion;
  } kAges[] = {{4, "10.2.0.1.0", 313},  {6, "11.2.0.4.0", 314},  {7, "12.1.0.2.0", 315},
               {8, "12.2.0.1.0", 317},  {11, "18.0.0.0.0", 318}, {12, "19.3.0.0.0", 318},
               {24, "23.26.1.2.0", 319}};
  for (auto& age : kAges) {
    if (age.level != options.level) continue;
    if (options.version.empty()) options.version = age.version;
    if (!options.packetVersion) options.packetVersion = age.packetVersion;
    return options;
  }
  throw std::runtime_error("no server has level " + std::to_string(options.level));
}

uint32_t VersionNumber(const std::string& text) {
  int v[5] = {};
  sscanf(text.c_str(), "%d.%d.%d.%d.%d", &v[0], &v[1], &v[2], &v[3], &v[4]);
  if (v[0] >= 18) return v[0] << 24 | v[1] << 16 | v[2] << 12 | v[3] << 4 | v[4];
  return v[0] << 24 | v[1] << 20 | v[2] << 12 | v[3] << 8 | v[4];
}

}  // namespace tervak::standin
