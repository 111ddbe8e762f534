/*
 * Calls getrandom until the buffer is full, since one call may deliver less; an interrupted call
 * is simply repeated.
 */
#include "CommonCrypto/SystemRandom.h"

#include <sys/random.h>

#include <cerrno>

bool ReadSystemRandom(void* out, size_t length) {
  auto* next = static_cast<char*>(out);
  while (length > 0) {
    const ssize_t count = getrandom(next, length, 0);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    next += count;
    length -= static_cast<size_t>(count);
  }
  return true;
}
