#pragma once

#include <cerrno>

// Each thread's last error is its errno. It holds a POSIX error number or an identifier of
// PlatformMessages.def; both are message identifiers.
inline int VGetLastError() {
  return errno;
}
inline void VSetLastError(int code) {
  errno = code;
}
inline void VSetLastError(unsigned code) {
  errno = static_cast<int>(code);
}
