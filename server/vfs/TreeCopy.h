#pragma once

#include <optional>

#include "server/vfs/TreeWalk.h"

// Copies a directory to a new name. Links, pipes and devices are left out. Files are only put into
// the very directories that the copy has created, whatever other users rename meanwhile. So no old
// file is overwritten. CopyOptions::replaces lets the whole copy take the place of an old
// directory.
class VirtualFileSystem::TreeCopy : private TreeWalk {
 public:
  // `from` and `to` have been resolved, and the user may read `from`. All other rights are checked
  // here.
  static Status Run(VirtualFileSystem& files, const RealPath& from, const RealPath& to,
                    const CopyOptions& options);

 private:
  TreeCopy(VirtualFileSystem& files, const RealPath& from, const RealPath& to,
           const CopyOptions& options);
  ~TreeCopy();

  // Makes the copy, as `name` in the open `folder`. If some members fail, the others are copied all
  // the same. But the copy ends when another process moves one of its folders elsewhere, as other
  // rules may hold there.
  Status Make(int folder, const char* name, OpenFolder& source);
  Status Replace(const HeldName& old, OpenFolder& source);  // if all members can be copied

  // These work at the position that the walk has reached, in both trees.
  Status MakeDirectory(int folder, const char* name, mode_t sourceMode,
                       std::optional<OpenFolder>& made);
  Status CopyMembers(OpenFolder& source, int target);
  Status ReportFailure(const Status& status);
  Status CopySubdirectory(int folder, const char* name, int target);
  Status CopyFile(int folder, const char* name, int target);
  Status LeaveOut();

  const RealPath target_;
  const CopyOptions& options_;
  const UserPointer user_;
  const mode_t umask_;     // the user's; during the copy it is 0, so that files keep their modes
  mode_t folderMode_ = 0;  // the permissions that a new folder gets at most
  // The copy's own top directory, and its path as the system names it. If it lies in the source, it
  // isn't copied into itself.
  struct stat madeTop_ = {};
  std::string madePath_;
  Status firstFailure_;  // of a member
};
