#include "Library/VUtils/system/Descriptors.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

void CloseAtExecFrom(int first) {
  if (close_range(first, ~0U, CLOSE_RANGE_CLOEXEC) == 0) return;
  // Kernels before 5.11 don't know the flag, and some containers forbid the call.
  rlimit limit = {};
  getrlimit(RLIMIT_NOFILE, &limit);
  for (int file = first; file < static_cast<int>(limit.rlim_cur); ++file) {
    fcntl(file, F_SETFD, FD_CLOEXEC);
  }
}
