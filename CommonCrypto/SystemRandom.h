#pragma once

#include <cstddef>

// Fills `out` with bytes of the system's own generator. False when it gave none or too few.
[[nodiscard]] bool ReadSystemRandom(void* out, size_t length);
