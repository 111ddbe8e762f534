#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Library/VUtils/system/VTime.h"

// The folders that a walk through a tree has open, each within the one before, and the first within
// all that lead to it. While others rename things, it tells whether they still lie so.
class FolderChain {
 public:
  // Counts the renames, for a walk that is to miss none of them.
  using RenameCounter = uint32_t (*)();
  explicit FolderChain(RenameCounter countRenames = nullptr) : countRenames_(countRenames) {}
  ~FolderChain();
  FolderChain(const FolderChain&) = delete;
  FolderChain& operator=(const FolderChain&) = delete;

  void Enter(int folder);
  void Leave() { folders_.pop_back(); }
  size_t GetDepth() const { return folders_.size() - above_; }
  bool IsWhole();
  // The same, and at times whether the path still leads to the last folder: none of them has got
  // another name.
  bool IsWholeAt(const std::string& path);
  // The same for work that destroys nothing: renames that nobody counts show a millisecond later.
  bool IsWholeLately();

 private:
  struct Identity {
    dev_t device = 0;
    ino_t inode = 0;
    bool operator==(const Identity&) const = default;
  };
  // Most folders are left before anybody asks, so what is known of them is what was asked for.
  struct Folder {
    int descriptor;
    std::optional<Identity> identity;
    std::optional<bool> canLookUp;  // at the first look; if it can't later, something has changed
  };

  static const Identity& Identify(Folder& folder);
  static bool LookUpwards(int folder, Identity& above);
  bool IsLookDue();
  bool IsWholeFrom(size_t first);
  void EnterAbove(int folder);

  const RenameCounter countRenames_;
  std::vector<Folder> folders_;
  size_t above_ = 0;  // so many at the beginning lead to the first one, and are open here alone
  VFileTime nextWholeLook_ = 0;
  uint32_t renames_ = 0;  // when all of them were asked
};
