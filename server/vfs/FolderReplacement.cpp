#include "server/vfs/FolderReplacement.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/RunAs.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/OpenFolder.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"

// Whether the permissions let the user delete all that a folder holds; if not, the last error says
// why. True also if `name` is missing or no folder.
static bool CanEmpty(int parent, const char* name) {
  OpenFolder folder(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!folder) return errno == ENOTDIR || errno == ENOENT;
  const int descriptor = folder.GetDescriptor();
  struct stat status, member;
  if (fstat(descriptor, &status) != 0) return false;
  while (const dirent* const entry = folder.Next()) {
    // An empty folder can be deleted without the permission to write in it.
    if (faccessat(descriptor, ".", W_OK | X_OK, AT_EACCESS) != 0 ||
        fstatat(descriptor, entry->d_name, &member, AT_SYMLINK_NOFOLLOW) != 0 ||
        !MayRemove(status, member)) {
      return false;
    }
    if (S_ISDIR(member.st_mode) && !CanEmpty(descriptor, entry->d_name)) return false;
  }
  return VGetLastError() == 0;
}

Status ReplaceFolder(const HeldName& from, const HeldName& to, bool mustBeEmpty,
                     const IClientSession& session) {
  struct stat replaced;
  const bool isLink = StatName(to, replaced) == 0 && S_ISLNK(replaced.st_mode);
  // The system's own rename replaces an empty folder, but no link.
  if (mustBeEmpty && !isLink) return Status::FromSystemResult(Rename(from, to) == 0);

  const int folder = to.GetFolder();
  const std::string aside = MakeFreeName("replaced");
  if (!CanEmpty(folder, to.GetBareName().c_str()) || RenameSettingAside(from, to, aside) != 0) {
    return Status::FromSystemResult(false);
  }

  if (Unlink(folder, aside.c_str()) == 0 || RemoveDirectoryTreeAt(folder, aside.c_str())) return {};
  const Status left = Status::FromSystemResult(false);
  if (left.GetId() == ENOENT) return {};  // nothing had the name
  RunAsSelf([&] {
    const VString path = to.GetPath();
    LogForSession(session, topic::kFiles, msg::ReplacedTreeLeft, PathToText(path),
                  PathToText(VCombinePath(VGetDirectoryPart(path), aside)),
                  left.GetReport().GetSingleLineTextTrimmed());
  });
  return {};
}
