#pragma once

#include <cerrno>

// Each thread's last error is its errno. It holds a POSIX error number or one of the platform
// layer's own codes (PlatformMessages.def); both are message identifiers.
inline int VGetLastError() {
  return errno;
}
inline void VSetLastError(int code) {
  errno = code;
}
inline void VSetLastError(unsigned code) {
  errno = static_cast<int>(code);
}
