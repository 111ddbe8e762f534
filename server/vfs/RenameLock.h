#pragma once

#include <sys/types.h>

// Held while a file or folder is moved to another folder, or a file gets a hard link in one. Such
// moves and links within one file system wait for each other, whatever daemon they come from. So no
// other session with virtual roots moves a folder between a session's last check of the rules and
// its system call.
class RenameLock {
 public:
  // Called by the master before its first fork. All daemons open the same file. If it can't be
  // opened, moves don't wait for each other, and each lock counts as held.
  static bool OpenFile(const char* path = "/run/tervox-renames");

  // `folder` is any open folder of the file system. Waits up to `longestWait` seconds.
  explicit RenameLock(int folder, int longestWait = 20);
  ~RenameLock();
  RenameLock(const RenameLock&) = delete;
  RenameLock& operator=(const RenameLock&) = delete;

  explicit operator bool() const { return isLocked_; }  // false with the last error, such as EBUSY

 private:
  off_t byte_ = -1;  // the byte of the lock file that stands for this file system
  bool isLocked_ = false;
};
