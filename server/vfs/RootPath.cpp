#include "server/vfs/RootPath.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/system/FileOperations.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/PathWalk.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"

std::vector<const VirtualRoot*> FindGrantedRoots(const KovelConfig& config, const IUser& user) {
  std::vector<const VirtualRoot*> granted;
  for (const VirtualRoot& root : config.SFTPVirtualDirectories.GetValue()) {
    const bool needsLogin = root.protocol != VirtualRoot::Protocol::AnonymousFile;
    if (needsLogin && user.CheckAccess(root.accessList, root_right::kUse)) granted.push_back(&root);
  }
  return granted;
}

static bool HoldsFolder(const VirtualDirectory& root, const std::string& folder) {
  std::string native;
  VString real;
  VReportMessageParams ignored;
  return root.isLocal && ToSystemPath(root.directory, native) &&
         VGetRealPath(native.c_str(), real, ignored) && IsPathWithin(folder, real);
}

// Whether a user may have made the link.
static bool MayBePlanted(const IClientSession& session, const PathWalk& walk) {
  const uid_t administrator = getuid();  // the daemon's account, also while it works as the user
  const uid_t owner = walk.GetLinkOwner();
  if (owner != 0 && owner != administrator) return true;
  if (geteuid() != administrator) return false;
  // This user has the administrator's own account, so the owner doesn't tell who made the link. The
  // user may have, if the link's folder lies in a root where they may create files.
  const UserPointer user = session.GetUser();
  const auto config = session.GetConfig();
  return std::ranges::any_of(config->SFTPVirtualDirectories.GetValue(), [&](const auto& root) {
    return !root.IsUnrestricted() && user->CheckAccess(root.accessList, root_right::kCreateFile) &&
           HoldsFolder(MakeVirtualDirectory(root, *user), walk.GetFolder());
  });
}

// Returns false at a link that a user may have placed.
static bool FollowSafeLinks(const IClientSession& session, PathWalk& walk,
                            std::vector<VString>& followed) {
  while (walk.FindLink()) {
    followed.push_back(walk.GetLink());
    if (MayBePlanted(session, walk)) return false;
    walk.FollowLink();
  }
  return true;
}

Status ResolveRootPath(const IClientSession& session, VString& path) {
  PathWalk walk(path);
  std::vector<VString> followed;
  if (!FollowSafeLinks(session, walk, followed)) {
    return Status(VReportMessageParams(msg::RootBehindUsersLink).With(PathToText(followed.back())));
  }
  if (walk.GetError() != 0 && walk.GetError() != ENOENT) return Status(walk.GetError());
  path = walk.GetPath();
  return {};
}

std::vector<VString> ListRootPlaces(const IClientSession& session, const VString& path) {
  PathWalk walk(path);
  std::vector<VString> places;
  (void)FollowSafeLinks(session, walk, places);
  places.push_back(walk.GetPath());
  return places;
}
