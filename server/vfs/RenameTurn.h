#pragma once

#include <cstdint>

// Renames on one file system wait for each other, whatever daemon they come from, as the system has
// it for those between folders. So no folder moves between the last look at what the rules say of a
// name and the change.
//
// Whoever has the turn may hang with his disk, or because a program of another user holds his
// folder in the system. Nobody can end that.
class RenameTurn {
 public:
  // For the master, before its first fork. The turns lie in a file that the daemons have in common;
  // where there can be none, each daemon has its own. False with an errno: then there are no turns.
  static bool OpenTable(int* error, const char* path = "/run/tervox-rename-turns");

  explicit RenameTurn(int folder, int longestWait = 20);  // in seconds, for all that come meanwhile
  ~RenameTurn();
  RenameTurn(const RenameTurn&) = delete;
  RenameTurn& operator=(const RenameTurn&) = delete;

  explicit operator bool() const { return isMine_; }  // false with EBUSY, or another last error

  // How many there were. As long as this is the same, no session has moved a folder.
  static uint32_t Count();

 private:
  struct Table;
  struct Turn;

  static Table* table_;
  Turn* held_ = nullptr;
  bool isMine_ = false;
};
