#include "server/vfs/RootPath.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "Library/VUtils/system/FileOwner.h"
#include "Library/VUtils/system/VFile.h"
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

// By a user, who could have moved an administrator's link there as well as his own.
static bool MayBePlanted(const PathWalk& walk) {
  const uid_t administrator = getuid(), owner = walk.GetLinkOwner();
  if (owner != 0 && owner != administrator) return true;
  VFile folder;
  folder.AttachDescriptor(open(walk.GetFolder().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  return !IsAdministratorsAlone(folder.GetDescriptor(), administrator);
}

// False at a link that may be planted.
static bool FollowSafeLinks(PathWalk& walk, std::vector<VString>& followed) {
  while (walk.FindLink()) {
    followed.push_back(walk.GetLink());
    if (MayBePlanted(walk)) return false;
    walk.FollowLink();
  }
  return true;
}

Status ResolveRootPath(VString& path) {
  PathWalk walk(path);
  std::vector<VString> followed;
  if (!FollowSafeLinks(walk, followed)) {
    return Status(VReportMessageParams(msg::RootBehindUsersLink).With(PathToText(followed.back())));
  }
  if (walk.GetError() != 0 && walk.GetError() != ENOENT) return Status(walk.GetError());
  path = walk.GetPath();
  return {};
}

std::vector<VString> ListRootPlaces(const VString& path) {
  PathWalk walk(path);
  std::vector<VString> places;
  (void)FollowSafeLinks(walk, places);
  places.push_back(walk.GetPath());
  return places;
}
