#pragma once

#include <cstdint>

#include "Library/VUtils/system/VTime.h"

// Measures one direction of a transfer against a rate.
//
// A window grants at most its rate times its age, but its first request in full. A pause longer
// than four times what the next request takes begins a new window, so that idle time isn't saved
// up.
class TransferRateMeter {
 public:
  // Milliseconds to wait before asking again, or 0: the bytes are granted and counted.
  int32_t Request(uint32_t bytesPerSecond, uint64_t bytes);
  void Count(uint64_t bytes) { counted_ += bytes; }

 private:
  bool BeginsWindow(VFileTime now, uint32_t bytesPerSecond, uint64_t bytes) const;

  uint32_t bytesPerSecond_ = 0;
  VFileTime windowStart_ = 0;
  VFileTime lastRequest_ = 0;
  VFileTime nextExpected_ = 0;  // a later request comes after a pause
  uint64_t counted_ = 0;        // in the window
};
