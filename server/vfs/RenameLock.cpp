/*
 * Makes processes take turns by locking one byte of a common file, picked by the file system's
 * device number, and trying again until it is free or the time is up.
 */
#include "server/vfs/RenameLock.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <chrono>
#include <thread>

static int lockFile = -1;

bool RenameLock::OpenFile(const char* path) {
  lockFile = open(path, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, S_IRUSR | S_IWUSR);
  return lockFile != -1;
}

static bool SetLock(short type, off_t byte) {
  // Such locks belong to the process, not to the descriptor, so daemons that inherit the open file
  // from one parent still exclude each other.
  const struct flock lock = {
      .l_type = type, .l_whence = SEEK_SET, .l_start = byte, .l_len = 1, .l_pid = 0};
  return fcntl(lockFile, F_SETLK, &lock) == 0;
}

RenameLock::RenameLock(int folder, int longestWait) {
  using namespace std::chrono;
  struct stat status;
  if (fstat(folder, &status) != 0) return;
  byte_ = static_cast<off_t>(status.st_dev);
  const auto end = steady_clock::now() + seconds(longestWait);
  while (!(isLocked_ = lockFile == -1 || SetLock(F_WRLCK, byte_))) {
    if (errno != EAGAIN && errno != EACCES) return;
    // This is the last error if the time has run out.
    errno = EBUSY;
    if (steady_clock::now() > end) return;
    std::this_thread::sleep_for(milliseconds(5));
  }
}

RenameLock::~RenameLock() {
  const int error = errno;
  if (isLocked_ && lockFile != -1) SetLock(F_UNLCK, byte_);
  errno = error;
}
