#pragma once

#include "server/vfs/MountTable.h"
#include "server/vfs/VirtualDirectory.h"

// Roots may lie within each other, so a new name can bring a file into another root, where other
// rights hold. All roots that the configuration grants the user count: one that can't be opened now
// may be opened by the user's next session. Mounts may show one folder in several of them.
class RootReach {
 public:
  // `served` is the root in which the new name lies, one of the session's `opened` roots.
  RootReach(const IClientSession& session, const VirtualDirectory& served,
            const std::vector<VirtualDirectory>& opened);

  // Whether the rename brings the file into no further root.
  bool StaysInItsRoots(const VString& from, const VString& to) const;
  // Whether the rename puts a link on the way to a root, which would then lead where the user
  // wants: the file is a link, or a folder that holds one.
  bool PutsLinkOnWayToRoot(const VString& from, const VString& to) const;
  // Whether a file with this name takes the place of a root, or of a folder above one. A directory
  // may take the place of the root itself.
  bool IsOnWayToRoot(const VString& name, bool isDirectory) const;

 private:
  using Places = std::vector<VString>;  // links on the way to a root, and last its directory

  bool Shows(const VString& directory, const VString& path) const;

  bool isLocal_;
  std::optional<MountTable> mounts_;  // of local roots
  std::vector<Places> roots_;
};
