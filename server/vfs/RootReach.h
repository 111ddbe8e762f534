#pragma once

#include "server/vfs/MountTable.h"
#include "server/vfs/VirtualDirectory.h"

// Tells what a new name for a file means for the user's roots. These may lie within each other, so
// the new name can bring the file into another root, where other rights hold. Mounts may show one
// folder in several roots. All roots that the configuration grants the user count: one that can't
// be opened now may be opened by the user's next session.
class RootReach {
 public:
  // `served` is the root in which the new name lies, one of the session's `opened` roots.
  RootReach(const IClientSession& session, const VirtualDirectory& served,
            const std::vector<VirtualDirectory>& opened);

  // Whether each root that will show the file shows it already, and the new name isn't on the way
  // to a root, that is: the root itself, a folder above it, or a link that leads there.
  bool EntersNoOtherRoot(const VString& from, const VString& to) const;
  // Whether the rename puts a link on the way to a root, which would then lead where the user
  // wants: the file is a link, or a folder that holds one.
  bool PutsLinkOnWayToRoot(const VString& from, const VString& to) const;
  // Whether a file with this name takes the place of a root, or of a folder above one. A
  // directory may take the place of a root itself: unlike a link, it leads nowhere else.
  bool IsOnWayToRoot(const VString& name, bool isDirectory) const;

 private:
  using Places = std::vector<VString>;  // links on the way to a root, and last its directory

  bool Shows(const VString& directory, const VString& path) const;

  bool isLocal_;
  std::optional<MountTable> mounts_;  // of local roots
  std::vector<Places> roots_;
};
