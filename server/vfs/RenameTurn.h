#pragma once

#include <sys/types.h>

// Renames on one file system wait for each other, whatever daemon they come from, as the system has
// it for those between folders. So no folder moves between the last look at what the rules say of a
// name and the change.
class RenameTurn {
 public:
  // For the master, before its first fork. Without the file there are no turns. False with an
  // errno.
  static bool OpenFile(int* error, const char* path = "/run/tervox-renames");

  explicit RenameTurn(int folder);
  ~RenameTurn();
  RenameTurn(const RenameTurn&) = delete;
  RenameTurn& operator=(const RenameTurn&) = delete;

  explicit operator bool() const { return place_ != -1; }  // false with the last error

 private:
  bool Lock(short type) const;

  off_t place_ = -1;
};
