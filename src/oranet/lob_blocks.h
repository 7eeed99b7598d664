// LOBs made and written by blocks of the DBMS_LOB package. The protocol's own calls are quicker, but a server
// may refuse them, and they do not tell the character set of a text.
#pragma once

#include "tervak/oranet/ttc_session.h"

namespace tervak {

// As the operations of the same names of TTCSession.
Bytes CreateTemporaryByBlock(TTCSession& session, uint16_t type, uint8_t form);
void WriteByBlock(TTCSession& session, Bytes& locator, uint16_t type, uint8_t form, uint64_t offset,
                  std::span<const uint8_t> data);

}  // namespace tervak
