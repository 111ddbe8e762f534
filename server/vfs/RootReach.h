#pragma once

#include "server/vfs/MountTable.h"
#include "server/vfs/VirtualDirectory.h"

// Roots may lie within each other, so a new name can bring a file into the reach of another root,
// and under the rights of that one. All roots count that the configuration grants the user: one
// that can't be opened now may be opened by his next session, with whatever lies there by then.
// Mounts may show one folder in several of them.
class RootReach {
 public:
  // For names within `served`, one of the session's `opened` roots.
  RootReach(const IClientSession& session, const VirtualDirectory& served,
            const std::vector<VirtualDirectory>& opened);

  // No root will show what it didn't show before.
  bool IsKept(const VString& from, const VString& to) const;
  // What is renamed puts a link on the way to a root: it is one, or holds one.
  bool GetsLink(const VString& from, const VString& to) const;
  // What gets this name stands in place of a root, or above one. A directory may be a root itself.
  bool IsOnWayToRoot(const VString& name, bool isDirectory) const;

 private:
  using Places = std::vector<VString>;  // as from ListRootPlaces

  bool Shows(const VString& directory, const VString& path) const;

  bool isLocal_;
  std::optional<MountTable> mounts_;  // of local roots
  std::vector<Places> roots_;
};
