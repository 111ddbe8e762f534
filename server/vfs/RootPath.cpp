#include "server/vfs/RootPath.h"

#include <fcntl.h>
#include <sys/stat.h>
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
    const bool isServed = root.protocol != VirtualRoot::Protocol::AnonymousFile;
    if (isServed && user.CheckAccess(root.accessList, root_right::kUse)) granted.push_back(&root);
  }
  return granted;
}

static bool HoldsFolder(const VirtualDirectory& root, const std::string& folder) {
  std::string native;
  VString real;
  VReportMessageParams missing;
  return root.isLocal && ToSystemPath(root.directory, native) &&
         VGetRealPath(native.c_str(), real, missing) && IsPathWithin(folder, real);
}

// There, or in a folder above it, whose place they could then give to another one.
static bool MayOthersWrite(std::string folder, uid_t user) {
  // From a folder such as /tmp nobody can take what isn't his, but he can put a link there.
  for (mode_t harmless = 0;; harmless = S_ISVTX) {
    struct stat status;
    if (stat(folder.c_str(), &status) != 0) return true;
    const uid_t owner = FindOwner(status);
    const bool isShared = status.st_mode & (S_IWGRP | S_IWOTH) && !(status.st_mode & harmless);
    if (isShared || (owner != 0 && owner != user)) return true;
    if (folder == "/") return false;
    folder.erase(folder.rfind('/', folder.size() - 2) + 1);
  }
}

static bool MayBePlanted(const IClientSession& session, const std::string& folder, uid_t owner) {
  const UserPointer user = session.GetUser();
  const bool isAdministrators = owner == 0 || owner == getuid();
  // All internal users are one account.
  if (!isAdministrators && (owner != user->GetUid() || user->IsInternalUser())) return true;
  // With his help, another user could have moved it there from within his home.
  if (!isAdministrators && MayOthersWrite(folder, owner)) return true;
  // Whoever owns the folder may just have closed it.
  struct stat status;
  const bool isWritable = faccessat(AT_FDCWD, folder.c_str(), W_OK, AT_EACCESS) == 0 ||
                          (stat(folder.c_str(), &status) == 0 && status.st_uid == geteuid());
  const auto config = session.GetConfig();
  return std::ranges::any_of(config->SFTPVirtualDirectories.GetValue(), [&](const auto& root) {
    const bool mayMove = isWritable && user->CheckAccess(root.accessList, root_right::kCreateFile);
    return (!isAdministrators || mayMove) && !root.IsUnrestricted() &&
           HoldsFolder(MakeVirtualDirectory(root, *user), folder);
  });
}

// False at a link that may be planted.
static bool FollowOwnLinks(const IClientSession& session, PathWalk& walk,
                           std::vector<VString>& followed) {
  while (walk.FindLink()) {
    followed.push_back(walk.GetLink());
    if (MayBePlanted(session, walk.GetFolder(), walk.GetLinkOwner())) return false;
    walk.FollowLink();
  }
  return true;
}

Status ResolveRootPath(const IClientSession& session, VString& path) {
  PathWalk walk(path);
  std::vector<VString> followed;
  if (!FollowOwnLinks(session, walk, followed)) {
    return Status(VReportMessageParams(msg::RootBehindUsersLink).With(PathToText(followed.back())));
  }
  if (walk.GetError() != 0 && walk.GetError() != ENOENT) return Status(walk.GetError());
  path = walk.GetPath();
  return {};
}

std::vector<VString> ListRootPlaces(const IClientSession& session, const VString& path) {
  PathWalk walk(path);
  std::vector<VString> places;
  (void)FollowOwnLinks(session, walk, places);
  places.push_back(walk.GetPath());
  return places;
}
