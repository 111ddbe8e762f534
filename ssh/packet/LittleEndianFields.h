#pragma once

#include "ssh/packet/SSHPacket.h"

// Fields of 16 bits with the low byte first, for formats that are not SSH's own.
// No program uses this yet, only its tests.
namespace SSH2 {

inline void PutLittleUInt16(SSHPacket& packet, uint16_t value) {
  packet.PutUInt16(__builtin_bswap16(value));
}

inline bool GetLittleUInt16(SSHPacket& packet, uint16_t* out) {
  if (!packet.GetUInt16(out)) return false;
  *out = __builtin_bswap16(*out);
  return true;
}

}  // namespace SSH2
