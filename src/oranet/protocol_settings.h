// How the network client speaks, one constant for each choice.
#pragma once

#include <cstdint>

namespace tervak {

constexpr bool kRequestNetServices = true;  // take part in the exchange about encryption and checksums
constexpr bool kEnablePiggyback = true;     // closed cursors and freed LOBs travel with the next call
constexpr uint32_t kConfiguredSDU = 0;      // the packet size asked for; 0 or too large: the largest
constexpr uint32_t kMaxSDU = 8192;
constexpr uint32_t kDefaultTDU = 32767;

}  // namespace tervak
