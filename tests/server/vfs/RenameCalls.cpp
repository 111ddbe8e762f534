#include "tests/server/vfs/RenameCalls.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

// The others' work around the system's call, whose last error stays.
template <class Call>
static int RunAmongOthers(Call call) {
  if (const auto before = std::exchange(rename_calls::atNextCall, {})) before();
  const auto after = std::exchange(rename_calls::afterNextCall, {});
  const auto result = static_cast<int>(call());
  const int error = errno;
  if (after) after();
  errno = error;
  return result;
}

extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
                         unsigned flags) noexcept {
  return RunAmongOthers([&]() -> long {
    if (!rename_calls::isOld) {
      return syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags);
    }
    errno = EINVAL;
    return -1;
  });
}

extern "C" int linkat(int fromFolder, const char* from, int toFolder, const char* to,
                      int flags) noexcept {
  return RunAmongOthers([&] { return syscall(SYS_linkat, fromFolder, from, toFolder, to, flags); });
}
