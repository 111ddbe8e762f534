/*
 * Gives a local folder the name of another one and deletes what had that name. If only an empty
 * folder may be replaced, the system's rename does it, except over a link. Otherwise CanEmpty
 * checks the old tree before any name changes, the rename gets a free name in the same parent for
 * setting it aside, and what lies there is deleted last.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/OpenFolder.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// A local folder takes the name of another one.

// Whether the permissions let the user delete all that a folder holds. The last error says why not.
// There may also be a link, or nothing.
static bool CanEmpty(int parent, const char* name) {
  OpenFolder folder(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  // O_NOFOLLOW with O_DIRECTORY gives ENOTDIR for a link as for a plain file; neither has members
  // to check.
  if (!folder) return errno == ENOTDIR || errno == ENOENT;
  const int descriptor = folder.GetDescriptor();
  struct stat status, member;
  if (fstat(descriptor, &status) != 0) return false;
  while (const dirent64* const entry = folder.Next()) {
    // Asked only when there is a member: removing an empty folder changes just its parent.
    // AT_EACCESS asks for the effective user, not the real one.
    if (faccessat(descriptor, ".", W_OK | X_OK, AT_EACCESS) != 0 ||
        fstatat(descriptor, entry->d_name, &member, AT_SYMLINK_NOFOLLOW) != 0 ||
        !MayRemove(status, member)) {
      return false;
    }
    if (S_ISDIR(member.st_mode) && !CanEmpty(descriptor, entry->d_name)) return false;
  }
  // Next also returns null on an error, and a listing that broke off must not count as checked.
  return VGetLastError() == 0;
}

Status VirtualFileSystem::ReplaceFolder(const VString& source, const RealPath& to, bool mustBeEmpty,
                                        const PlaceRule& isAllowed) const {
  const VString& destination = to.GetTarget();
  // The system itself replaces an empty folder, but no link.
  if (mustBeEmpty && !IsLink(destination)) {
    return localFiles_->Rename(source, destination, rename_flag::kNative, isAllowed);
  }

  const HeldName from(source, GetLinkRule(*this));
  if (!from) return Status::FromSystemResult(false);
  const HeldName name(destination, GetLinkRule(*this));
  if (!name) return Status::FromSystemResult(false);
  const int folder = name.GetFolder();
  const std::string aside = MakeFreeName("replaced");
  const auto rename = [&] { return RenameSettingAside(from, name, aside); };
  if (!CanEmpty(folder, name.GetBareName().c_str()) ||
      ChangeAsAllowed(from, name, isAllowed, rename) != 0) {
    return Status::FromSystemResult(false);
  }

  // Unlink comes first for a link, which must go without its target; a directory makes it fail and
  // is then removed as a tree.
  if (Unlink(folder, aside.c_str()) == 0 || RemoveDirectoryTreeAt(folder, aside.c_str())) return {};
  const Status left = Status::FromSystemResult(false);
  if (left.GetId() == ENOENT) return {};  // nothing had the name
  // The new folder already has the name, so the leftover is only logged and the call succeeds.
  RunAsSelf([&] {
    LogForSession(session_, topic::kFiles, msg::ReplacedTreeLeft, PathToText(destination),
                  PathToText(VCombinePath(VGetDirectoryPart(destination), aside)),
                  left.GetReport().GetSingleLineTextTrimmed());
  });
  return {};
}
