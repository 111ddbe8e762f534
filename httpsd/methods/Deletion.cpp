/*
 * Deletes a file or a whole tree. Run looks at the name itself, so a link goes and not what it
 * leads to. DeleteTree and DeleteMembers call each other level by level, and a directory is
 * deleted only after its members. A failure within a tree is handed up with the path it concerns,
 * and nothing further is deleted.
 */
#include "httpsd/methods/Deletion.h"

#include <cerrno>

#include "httpsd/methods/DirectoryReader.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/FileCalls.h"

static Deletion DeleteFile(VirtualFileSystem& files, const std::string& path) {
  Deletion deletion;
  deletion.status = file_calls::DeleteFile(files, path, deletion.reason);
  return deletion;
}

static Deletion DeleteTree(VirtualFileSystem& files, const std::string& path, int depth);

static Deletion DeleteMembers(VirtualFileSystem& files, const std::string& path, int depth) {
  // The directory of the request has depth 0, so 257 nested levels pass and the next one ends the
  // walk.
  if (depth > kDeepestTree) return {Status(ELOOP), path};
  VUnknownPointer<IDirectoryHandle> directory;
  if (const Status opened = file_calls::OpenDirectory(files, path, directory); !opened) {
    return {opened, path};
  }
  DirectoryReader reader(files, directory, path);
  // Offers the file system the rest of a batch in one call. The count it returns moves the reader
  // past that many entries, and the loop gets the one after them.
  const auto deleteFiles = [&](auto entries) { return files.DeleteFiles(VString(path), entries); };
  while (const DirectoryEntry* entry = reader.Next(deleteFiles)) {
    const std::string member = JoinPath(path, entry->name);
    const Deletion deletion = IsDirectory(entry->attributes)
                                  ? DeleteTree(files, member, depth + 1)
                                  : Deletion{DeleteFile(files, member).status, member};
    if (!deletion.status) return deletion;
  }
  return {reader.GetEndStatus(), path};
}

static Deletion DeleteTree(VirtualFileSystem& files, const std::string& path, int depth) {
  if (Deletion members = DeleteMembers(files, path, depth); !members.status) return members;
  return {file_calls::DeleteDirectory(files, path), path};
}

Deletion Deletion::Run(VirtualFileSystem& files, std::string_view path) {
  const std::string name(StripTrailingSlashes(path));
  SSH2::SftpAttrib attributes(6);
  if (const Status found = file_calls::LStat(files, name, attributes); !found) return {found};
  return IsDirectory(attributes) ? DeleteTree(files, name, 0) : DeleteFile(files, name);
}
