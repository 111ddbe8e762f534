#include <algorithm>

#include "server/users/UserPaths.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/VirtualFileSystem.h"

// What the access lists of the roots let the user do.

bool VirtualFileSystem::HasRights(const RealPath& at, uint32_t rights) const {
  const VirtualDirectory* const root = GetRoot(at);
  if (!root || rights == 0) return true;
  const UserPointer user = session_.GetUser();
  if (!user || !user->CheckAccess(root->accessList, rights)) return false;
  if (isUnrestricted_ || !IsLocal(at) || IsPathWithin(at.target, root->directory)) return true;
  // A link has led into another root, which must grant these rights, too.
  return std::ranges::any_of(roots_, [&](const VirtualDirectory& other) {
    return other.isLocal && IsPathWithin(at.target, other.directory) &&
           user->CheckAccess(other.accessList, rights);
  });
}

bool VirtualFileSystem::MayChangeAttributes(const RealPath& at) const {
  return HasRights(at, root_right::kChangeAttributes) && !IsSharedRoot(at);
}

// Whether this is a root, or a folder above one, that other users reach with the same account:
// internal users share one, and so do all users of a remote root. By changing its mode, one of them
// could lock the others out.
bool VirtualFileSystem::IsSharedRoot(const RealPath& at) const {
  const UserPointer user = session_.GetUser();
  if (!user || (IsLocal(at) && !user->IsInternalUser())) return false;
  return std::ranges::any_of(roots_, [&](const VirtualDirectory& root) {
    return root.isLocal == IsLocal(at) && !IsPersonalPath(root.configuredDirectory) &&
           IsPathWithin(root.directory, at.GetTarget());
  });
}

// Whether the user may change the mode of folders. With it, users of a shared account could lock
// each other out of a folder, so it takes the right to delete folders. Links and open files lead
// from one root to the others, so the strictest root decides for all. Roots where the user can't
// set a mode anyway don't count.
bool VirtualFileSystem::MayChangeFolderAccess(bool areLocal) const {
  const UserPointer user = session_.GetUser();
  if (!user || (areLocal && !user->IsInternalUser())) return true;
  return std::ranges::none_of(roots_, [&](const VirtualDirectory& root) {
    const auto may = [&](uint32_t right) { return user->CheckAccess(root.accessList, right); };
    return root.isLocal == areLocal && !may(root_right::kDeleteDirectory) &&
           (may(root_right::kChangeAttributes) || may(root_right::kCreateDirectory));
  });
}
