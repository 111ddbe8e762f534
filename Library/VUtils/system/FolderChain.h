#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <vector>

#include "Library/VUtils/system/VTime.h"

// The folders that a walk through a tree has open, each within the one before, and the first within
// all that lead to it. While others rename things, it tells whether they still lie so.
class FolderChain {
 public:
  // Counts the renames, for a walk that is to miss none of them.
  using RenameCounter = uint32_t (*)();
  explicit FolderChain(RenameCounter countRenames = nullptr) : countRenames_(countRenames) {}

  void Enter(int folder);
  void Leave() { folders_.pop_back(); }
  size_t GetDepth() const { return folders_.size(); }
  bool IsWhole();

 private:
  struct Identity {
    dev_t device;
    ino_t inode;
    bool operator==(const Identity&) const = default;
  };
  struct Folder {
    int descriptor;
    Identity identity;
    bool canLookUp;  // when it was entered; if it can't later, something has changed
  };

  static std::vector<Identity> LookAbove(const Folder& folder);

  const RenameCounter countRenames_;
  std::vector<Folder> folders_;
  std::vector<Identity> above_;  // the first one, upwards
  VFileTime nextWholeLook_ = 0;
  uint32_t renames_ = 0;  // when all of them were asked
};
