#pragma once

#include <string>
#include <vector>

#include "Library/VUtils/text/VBasicString.h"

// The mounts that the process sees. A bind mount shows a directory in a second place, where neither
// the names nor the folders above it tell that it is the same one.
class MountTable {
 public:
  MountTable();

  // Whether a walk through `directory` reaches `path`, also by way of mounts. Both are local paths
  // with their links resolved.
  bool IsWithin(const VString& path, const VString& directory) const;

 private:
  static constexpr int kNone = -1;
  struct Mount {
    int id, parent;
    std::string source;  // the volume, and the path in it that is shown
    std::string point;
  };
  std::string Locate(std::string_view path) const;  // in the form of Mount::source
  const Mount* FindNext(int parent, std::string_view path) const;

  std::vector<Mount> mounts_;
};
