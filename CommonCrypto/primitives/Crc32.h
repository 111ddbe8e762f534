// The CRC-32 of SSH protocol version 1: the usual polynomial, but no bits inverted at either end.

#pragma once

#include <cstddef>
#include <cstdint>

// Starts from `crc` 0; a message in pieces passes on each result.
uint32_t Crc32Update(const uint8_t* data, size_t length, uint32_t crc);
