// The exchange about authentication methods, encryption and checksums, before the protocol itself. Everything
// is big endian: DEADBEEF, length of everything (2), version (4), number of services (2), error (1); then
// each service: kind (2), number of fields (2), error (4); each field: length (2), type (2), data.
//
// The client offers nothing, so that nothing is agreed on: a server that requires encryption or checksums
// refuses the connection. A cipher would be offered in ServicesRequest, accepted in CheckServicesAnswer, and
// applied to the packets in TNetPacketStream.
#pragma once

#include <span>

#include "tervak/runtime/types.h"

namespace tervak {

Bytes ServicesRequest();
size_t ServicesLength(std::span<const uint8_t> begin);  // of the whole answer; needs its first 6 bytes
// Raises TNetError when the server insists on something.
void CheckServicesAnswer(std::span<const uint8_t> answer);

}  // namespace tervak
