#include "server/vfs/RootReach.h"

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/Paths.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/RootPath.h"

// Relative paths on another server begin in the account's home.
static VString GetRemotePlace(const VString& path) {
  const VString normal = NormalizePath(path);
  return std::string_view(normal).starts_with('/') ? normal : VString("~/") + normal;
}

RootReach::RootReach(const IClientSession& session, const VirtualDirectory& served,
                     const std::vector<VirtualDirectory>& opened)
    : isLocal_(served.isLocal) {
  if (isLocal_) mounts_.emplace();
  // `opened` includes the home of a user for whom the configuration has no roots.
  for (const VirtualDirectory& root : opened) {
    if (isLocal_ && root.isLocal) roots_.push_back({root.directory});
  }
  const auto config = session.GetConfig();
  const UserPointer user = session.GetUser();
  for (const VirtualRoot* granted : FindGrantedRoots(*config, *user)) {
    const VirtualDirectory root = MakeVirtualDirectory(*granted, *user);
    if (root.isLocal != isLocal_) continue;
    if (!isLocal_) {
      if (root.remote.IsOnServerOf(served.remote) &&
          root.remote.username == served.remote.username) {
        roots_.push_back({GetRemotePlace(root.directory)});
      }
    } else if (std::string_view(root.directory).starts_with('/')) {
      roots_.push_back(ListRootPlaces(session, root.directory));
    }
  }
}

bool RootReach::Shows(const VString& directory, const VString& path) const {
  return mounts_ ? mounts_->IsWithin(path, directory) : IsPathWithin(path, directory);
}

bool RootReach::EntersNoOtherRoot(const VString& from, const VString& to) const {
  if (IsOnWayToRoot(to, /*isDirectory=*/false)) return false;
  // Else a root that can't be compared (see below) would forbid all renames, even within a folder.
  if (!isLocal_ && VGetDirectoryPart(from) == VGetDirectoryPart(to)) return true;
  const VString source = isLocal_ ? from : GetRemotePlace(from);
  const VString target = isLocal_ ? to : GetRemotePlace(to);
  return std::ranges::all_of(roots_, [&](const Places& places) {
    const VString& directory = places.back();
    // "~/a" and "/b" can't be compared: only the other server knows where the home lies.
    const bool isComparable = directory[0] == target[0];
    return Shows(directory, source) || (isComparable && !Shows(directory, target));
  });
}

bool RootReach::PutsLinkOnWayToRoot(const VString& from, const VString& to) const {
  return std::ranges::any_of(roots_, [&](const Places& places) {
    return std::ranges::any_of(places, [&](const VString& place) {
      if (!IsPathWithin(place, to)) return false;
      // What would lie at this place after the rename still lies below the old name.
      const HeldFile moved(MovePath(place, to, from), Links::Refuse);
      return !moved && VGetLastError() == ELOOP;  // there is a link in it
    });
  });
}

bool RootReach::IsOnWayToRoot(const VString& name, bool isDirectory) const {
  const VString place = isLocal_ ? name : GetRemotePlace(name);
  return std::ranges::any_of(roots_, [&](const Places& places) {
    return std::ranges::any_of(places, [&](const VString& other) {
      return Shows(place, other) && !(isDirectory && Shows(other, place));
    });
  });
}
