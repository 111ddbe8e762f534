/*
 * Deletes or copies a run of files from one folder without resolving each path anew. DeleteFiles
 * and CopyFiles enter through WorkInFolder, then take the entries in order and stop at the first
 * one that can't be settled this way. The result is the number of leading entries that were
 * settled; the rest is left to the caller. So 0 may also mean that WorkInFolder has declined the
 * folder. Triggers and `done` run after WorkInFolder has returned.
 */
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// The short way for the many files of a tree: links are followed, and the user's identity is taken,
// once for the members of a folder that were read together. What each file needs is asked for each.

using SSH2::SftpFileType;

// Calls `work` within RunAsAccountOf, unless the folder lies on another server or can't be found.
// The name of a root in it would lead elsewhere.
void VirtualFileSystem::WorkInFolder(const VString& path,
                                     const std::function<void(const RealPath&)>& work) const {
  RealPath folder;
  VString absolute = path;
  if (!MapToRoot(path, folder) || !IsLocal(folder) ||
      !MakeVirtualPath(absolute, defaultDirectory_) ||
      std::ranges::any_of(roots_, [&](const VirtualDirectory& root) {
        // Finds roots strictly below the folder. For "/pub", a root "/pub/in" counts, but a root
        // "/pub" doesn't, as each then lies within the other.
        return IsPathWithinIgnoringCase(root.virtualPath, absolute) &&
               !IsPathWithinIgnoringCase(absolute, root.virtualPath);
      })) {
    return;
  }
  WorkOn(path, Place::Existing, 0, [&](const Status& found, const RealPath& at) {
    if (found) work(at);
  });
}

VirtualFileSystem::RealPath VirtualFileSystem::GetMember(const RealPath& folder,
                                                         const VString& name) {
  // An empty target means that the folder isn't resolved. It must stay empty for the member, as a
  // name joined to it would pass for a resolved path.
  const bool isResolved = !folder.target.IsEmpty();
  return {.path = VCombinePath(folder.path, name),
          .root = folder.root,
          .target = isResolved ? VCombinePath(folder.target, name) : VString()};
}

size_t VirtualFileSystem::DeleteFiles(const VString& folder,
                                      std::span<const DirectoryEntry> entries) {
  std::vector<RealPath> deleted;
  WorkInFolder(folder, [&](const RealPath& at) {
    // Held open, so that the deletions hit this very folder even if its path is renamed meanwhile.
    const HeldFile held(at.GetTarget(), GetLinkRule(*this), O_DIRECTORY);
    for (const DirectoryEntry& entry : entries) {
      RealPath file = GetMember(at, entry.name);
      std::string name;
      const bool isDeleted = held && entry.attributes.type != SftpFileType::Directory &&
                             !session_.IsEnding() && HasRights(file, root_right::kDeleteFile) &&
                             ToSystemPath(entry.name, name) &&
                             unlinkat(held.GetDescriptor(), name.c_str(), 0) == 0;
      // Leaves the whole loop, so that the count describes a prefix: if the second of three
      // entries is refused, the result is 1 and the third isn't tried.
      if (!isDeleted) return;
      deleted.push_back(std::move(file));
    }
  });
  // Only successes get a trigger here. The entry that ended the loop gets none, as it is left to
  // the caller.
  for (const RealPath& at : deleted) FireNamespaceTrigger(TriggerEvent::FileDelete, {}, at);
  return deleted.size();
}

SSH2::SftpAttrib VirtualFileSystem::GetCopiedAttributes(const SSH2::SftpAttrib& source) {
  using namespace SSH2::sftp_attr;
  SSH2::SftpAttrib kept(6);
  // Drops the set-user-ID, set-group-ID and sticky bits: 04755 becomes 0755.
  if (source.Has(kPermissions)) kept.SetPermissions(source.permissions & ACCESSPERMS);
  if (source.Has(kAccessTime)) kept.SetAccessTime(source.accessTime);
  if (source.Has(kModifyTime)) kept.SetModifyTime(source.modifyTime);
  return kept;
}

size_t VirtualFileSystem::CopyFiles(
    const VString& from, const VString& to, std::span<const DirectoryEntry> entries,
    const std::function<void(const DirectoryEntry&, const Status&)>& done) {
  constexpr uint32_t kCreating = root_right::kCreateFile | root_right::kWriteFile;
  std::vector<Status> results;
  // Returns false, without a result, for an entry that is left to the caller.
  const auto copy = [&](const DirectoryEntry& entry, const RealPath& source,
                        const RealPath& target) {
    const RealPath file = GetMember(source, entry.name);
    RealPath name = GetMember(target, entry.name);
    name.isNew = true;
    if (!HasRights(file, root_right::kReadFile) || !HasRights(name, kCreating)) return false;
    const Status status =
        CopyFoundFile(file, name, /*overwrite=*/false, GetCopiedAttributes(entry.attributes));
    // There is a file already, or a link has taken the place of the source.
    if (status.GetId() == EEXIST || status.GetId() == ELOOP) return false;
    // Any other failure counts as settled: `done` gets it, and the next entry is still copied.
    results.push_back(status);
    return true;
  };
  WorkInFolder(from, [&](const RealPath& source) {
    WorkInFolder(to, [&](const RealPath& target) {
      for (const DirectoryEntry& entry : entries) {
        const bool isFile = entry.attributes.type == SftpFileType::Regular;
        if (!isFile || session_.IsEnding() || !copy(entry, source, target)) return;
      }
    });
  });
  // results[i] belongs to entries[i] only because the loop above stops at an entry without a
  // result instead of skipping it.
  for (size_t i = 0; i < results.size(); ++i) done(entries[i], results[i]);
  return results.size();
}
