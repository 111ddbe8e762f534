#pragma once

#include <cstdint>
#include <span>

namespace SSH1::Deattack {

// The CRC-32 compensation attack inserts copies of one encrypted block at places whose effects on
// the CRC cancel. True when the 8-byte blocks of a packet, as received, show such a pattern.
bool Detect(std::span<const uint8_t> encrypted);

}  // namespace SSH1::Deattack
