#pragma once

#include <cstdint>

#include "Library/VUtils/system/VTime.h"

// Holds one direction of a transfer to a rate: a token bucket. The budget grows with time and
// requests draw on it. An idle transfer saves up a fifth of a second at most.
class TransferRateMeter {
 public:
  // Milliseconds to wait before asking again, or 0: the bytes are granted and counted.
  int32_t Request(uint32_t bytesPerSecond, uint64_t bytes);
  void Count(uint64_t bytes) { budget_ -= static_cast<double>(bytes); }

 private:
  double budget_ = 0;  // in bytes
  VFileTime lastRequest_ = 0;
  uint64_t refused_ = 0;  // the size of the last request, if it was told to wait
};
