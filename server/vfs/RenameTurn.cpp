#include "server/vfs/RenameTurn.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <cerrno>

#include "Library/VUtils/system/Retry.h"

// A lock on one byte of it for each file system. The system takes it from a process that ends.
static int file = -1;

bool RenameTurn::OpenFile(int* error, const char* path) {
  file = open(path, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (file == -1) file = memfd_create("renames", MFD_CLOEXEC);
  *error = file == -1 ? errno : 0;
  return file != -1;
}

RenameTurn::RenameTurn(int folder) {
  struct stat status;
  if (fstat(folder, &status) != 0) return;
  place_ = static_cast<off_t>(major(status.st_dev)) << 32 | minor(status.st_dev);
  if (!Lock(F_WRLCK)) place_ = -1;
}

RenameTurn::~RenameTurn() {
  const int error = errno;
  if (*this) Lock(F_UNLCK);
  errno = error;
}

bool RenameTurn::Lock(short type) const {
  struct flock range = {};
  range.l_type = type;
  range.l_whence = SEEK_SET;
  range.l_start = place_;
  range.l_len = 1;
  return file == -1 || RetryInterrupted([&] { return fcntl(file, F_SETLKW, &range); }) == 0;
}
