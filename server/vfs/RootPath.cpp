#include "server/vfs/RootPath.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "Library/VUtils/system/FileOperations.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualDirectory.h"

static bool HoldsFolder(const VirtualDirectory& root, const std::string& folder) {
  std::string native;
  VString real;
  VReportMessageParams missing;
  return root.isLocal && ToSystemPath(root.directory, native) &&
         VGetRealPath(native.c_str(), real, missing) && IsPathWithin(folder, real);
}

static bool MayBePlanted(const IClientSession& session, const std::string& folder, uid_t owner) {
  const UserPointer user = session.GetUser();
  const bool isAdministrators = owner == 0 || owner == getuid();
  // All internal users are one account.
  if (!isAdministrators && (owner != user->GetUid() || user->IsInternalUser())) return true;
  const bool isWritable = faccessat(AT_FDCWD, folder.c_str(), W_OK, AT_EACCESS) == 0;
  const auto config = session.GetConfig();
  return std::ranges::any_of(config->SFTPVirtualDirectories.GetValue(), [&](const auto& root) {
    const bool mayMove = isWritable && user->CheckAccess(root.accessList, root_right::kCreateFile);
    return (!isAdministrators || mayMove) && !root.IsUnrestricted() &&
           HoldsFolder(MakeVirtualDirectory(root, *user), folder);
  });
}

Status ResolveRootPath(const IClientSession& session, VString& path) {
  std::string rest, folder = "/";  // the folder has no links, and ends in "/"
  if (!ToSystemPath(path, rest)) return Status::FromSystemResult(false);
  for (int links = 0; !rest.empty();) {
    const std::string name = rest.substr(0, rest.find('/'));
    rest.erase(0, name.size() + 1);
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      if (folder != "/") folder.erase(folder.rfind('/', folder.size() - 2) + 1);
      continue;
    }

    // Held, so that the owner and the target are those of one link.
    const HeldFile file(FromSystemPath(folder + name), Links::Refuse, O_NOFOLLOW);
    if (!file && errno != ENOENT) return Status::FromSystemResult(false);
    char target[PATH_MAX];
    struct stat status;
    const ssize_t length = file ? readlinkat(file.GetDescriptor(), "", target, sizeof target) : -1;
    if (length <= 0) {
      folder += name + "/";
      continue;
    }
    if (++links > kMostLinks) return Status(ELOOP);
    if (fstat(file.GetDescriptor(), &status) != 0 || MayBePlanted(session, folder, status.st_uid)) {
      return Status(VReportMessageParams(msg::RootBehindUsersLink)
                        .With(PathToText(FromSystemPath(folder + name))));
    }
    rest = std::string(target, static_cast<size_t>(length)) + "/" + rest;
    if (target[0] == '/') folder.resize(1);
  }
  if (folder != "/") folder.pop_back();
  path = FromSystemPath(folder);
  return {};
}
