// How the network client speaks, one constant for each choice.
#pragma once

#include <cstdint>

namespace tervak {

constexpr int kClientLevel = 24;    // of the protocol; servers step down to their own
constexpr uint32_t kMaxSDU = 8192;  // the packet size asked for
constexpr uint32_t kMaxTDU = 2097152;
constexpr int kLongestSilence = 60;          // seconds, before the logon is done and within messages
constexpr uint32_t kLobCharsWithRow = 4000;  // what a row brings of each of its CLOBs

}  // namespace tervak
