#pragma once

#include "Library/VUtils/system/FolderPlace.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/OpenFolder.h"
#include "server/vfs/VirtualFileSystem.h"

// A walk through a local tree, in the user's identity. It goes from one open folder to the next by
// their names alone, and follows no link. So it stays in the tree that was checked, whatever other
// users rename meanwhile. What they move elsewhere is left alone, as other rules may hold there.
class VirtualFileSystem::TreeWalk {
 protected:
  // `whenMoved` is how the walk through a folder ends when another process moves it.
  TreeWalk(VirtualFileSystem& files, const RealPath& top, const Status& whenMoved)
      : files_(files), top_(top), whenMoved_(whenMoved) {}

  // Opens a directory in another. A failure leaves the last error: ENOTDIR for a link or a file.
  static OpenFolder Open(int folder, const char* name, struct stat& status);
  // Calls `work` for each member. Ends at the first failure, when the session ends, and when
  // another process moves the folder, or one above it.
  using Work = std::function<Status(const char* name, mode_t type)>;
  Status ForEach(OpenFolder& folder, const Work& work);

  // The place that the walk has reached, or at which it has failed, as a path below the top:
  // «/a/b».
  const std::string& GetPosition() const { return position_; }
  RealPath GetPlace() const { return GetPlaceIn(top_); }
  RealPath GetPlaceIn(const RealPath& top) const;  // the same position in another tree
  // The system's own path of that place. Empty until the walk has begun.
  std::string GetPath() const { return path_.empty() ? path_ : path_ + position_; }
  void FireTrigger(TriggerEvent event, const Status& status, const RealPath& place) const;

  VirtualFileSystem& files_;
  const RealPath top_;

 private:
  const Status whenMoved_;
  std::string path_;      // of the top
  std::string position_;  // in the system's encoding
  int depth_ = 0;
  unsigned members_ = 0;
};
