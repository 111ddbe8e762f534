#include "server/vfs/Deletion.h"

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/DirectoryReader.h"
#include "server/vfs/FileCalls.h"

static Deletion DeleteFile(VirtualFileSystem& files, const std::string& path) {
  Deletion deletion;
  deletion.status = file_calls::DeleteFile(files, path, deletion.refusedBy);
  return deletion;
}

// ---- On another server, where there are only paths. ----

static Deletion DeleteByPaths(VirtualFileSystem& files, const std::string& path, int depth);

static Deletion DeleteMembers(VirtualFileSystem& files, const std::string& path, int depth) {
  if (depth > kDeepestTree) return {Status(ELOOP), path};
  VUnknownPointer<IDirectoryHandle> directory;
  if (const Status opened = file_calls::OpenDirectory(files, path, directory); !opened) {
    return {opened, path};
  }
  DirectoryReader reader(files, directory);
  while (const DirectoryEntry* entry = reader.Next()) {
    const std::string member(VCombinePath(VString(path), entry->name));
    const Deletion deletion = IsDirectory(entry->attributes)
                                  ? DeleteByPaths(files, member, depth + 1)
                                  : Deletion{DeleteFile(files, member).status, member};
    // Another user may have deleted the member meanwhile.
    if (!deletion.status && deletion.status.GetId() != ENOENT) return deletion;
  }
  return {reader.GetEndStatus(), path};
}

// Some servers describe a link as the folder that it leads to, so each folder may be a link. A real
// folder is first deleted as if it were empty: if the user may not delete it, its members must
// stay, too.
static Deletion DeleteByPaths(VirtualFileSystem& files, const std::string& path, int depth) {
  if (file_calls::IsLink(files, path)) return {DeleteFile(files, path).status, path};
  const Status alone = file_calls::DeleteDirectory(files, path);
  if (alone || alone.GetId() == EACCES) return {alone, path};
  if (Deletion members = DeleteMembers(files, path, depth); !members.status) return members;
  return {file_calls::DeleteDirectory(files, path), path};
}

// ---- Anywhere. ----

static Deletion DeleteTree(VirtualFileSystem& files, const std::string& path) {
  if (file_calls::IsOnOtherServer(files, path)) return DeleteByPaths(files, path, 0);
  VString failed;
  const Status status = files.DeleteTree(VString(path), failed);
  return {status, path + std::string(failed)};
}

Deletion Deletion::Run(VirtualFileSystem& files, std::string_view path) {
  const std::string name(path.ends_with('/') && path != "/" ? path.substr(0, path.size() - 1)
                                                            : path);
  SSH2::SftpAttrib attributes;
  if (const Status found = file_calls::LStat(files, name, attributes); !found) return {found};
  if (IsDirectory(attributes)) return DeleteTree(files, name);
  // Clients may put a "/" behind a link to a directory.
  if (path.ends_with('/') &&
      !(file_calls::Stat(files, name, attributes) && IsDirectory(attributes))) {
    return {Status(ENOENT)};
  }
  return DeleteFile(files, name);
}
