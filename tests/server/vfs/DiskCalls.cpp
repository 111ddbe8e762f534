#include "tests/server/vfs/DiskCalls.h"

#include <dirent.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

// Whether the path leads to the open file.
static bool IsAt(const std::string& path, const struct stat& opened) {
  struct stat found;
  return !path.empty() && lstat(path.c_str(), &found) == 0 && found.st_dev == opened.st_dev &&
         found.st_ino == opened.st_ino;
}

extern "C" int fstat(int descriptor, struct stat* status) noexcept {
  if (fstatat(descriptor, "", status, AT_EMPTY_PATH) != 0) return -1;
  EXPECT_FALSE(IsAt(disk_calls::silent, *status)) << "this would hang";
  struct stat other;
  if (IsAt(disk_calls::numbered, *status) && lstat(disk_calls::alike.c_str(), &other) == 0) {
    status->st_ino = other.st_ino;
  }
  return 0;
}

extern "C" ssize_t getdents64(int descriptor, void* buffer, size_t size) noexcept {
  struct stat status;
  if (fstatat(descriptor, "", &status, AT_EMPTY_PATH) == 0) {
    while (IsAt(disk_calls::silent, status)) pause();
  }
  return syscall(SYS_getdents64, descriptor, buffer, size);
}
