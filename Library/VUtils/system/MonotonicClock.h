#pragma once

#include "Library/VUtils/system/VTime.h"

// The clock for delays and time-outs: it starts out as the time of day, and goes on evenly when
// that is set.
VFileTime VGetMonotonicTime();
time_t VGetMonotonicSeconds();
uint64_t VGetElapsedSince(VFileTime start);  // since a VGetMonotonicTime

// For tests: the clock that answers instead of the system's; null restores it.
void SetMonotonicClockForTests(VFileTime (*clock)());
