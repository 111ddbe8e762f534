/*
 * Takes the place of the C library's renameat2, which a test can make fail with EINVAL; otherwise
 * the kernel is asked directly.
 */
#include "tests/server/vfs/RenameCalls.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
                         unsigned flags) noexcept {
  if (!rename_calls::isUnsupported) {
    return static_cast<int>(syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
  }
  errno = EINVAL;
  return -1;
}
