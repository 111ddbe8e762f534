#pragma once

#include "server/vfs/VirtualFileSystem.h"

// The file system's operations for those who wait for the answer. Paths are virtual ones.
namespace file_calls {

// A client's path as the file system knows it: without dots and doubled slashes, and in the
// encoding that the user has chosen for his names. What he is shown goes the other way.
std::string FromClient(std::string_view path);
std::string ToClient(std::string_view path);

Status Stat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes);
// Of the name itself, also where a "/" follows it.
Status LStat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes);
Status Realpath(VirtualFileSystem& files, VString& path);
Status CreateFile(VirtualFileSystem& files, std::string_view path, uint32_t openFlags,
                  uint32_t access, HandlePointer& handle);
Status OpenDirectory(VirtualFileSystem& files, std::string_view path, HandlePointer& handle);
// Whichever it is; `access` is that of a file, which must exist. `begin` is called with a local
// file once the attributes are known, still in the identity that opened it.
using Beginning = std::function<void(IFileHandle&)>;
Status Open(VirtualFileSystem& files, std::string_view path, uint32_t access, HandlePointer& handle,
            SSH2::SftpAttrib& attributes, const Beginning& begin = {});
Status Read(IFileHandle& file, std::span<uint8_t> buffer, uint64_t offset, size_t& count);
// The next ones, which also come with a failure; the last ones with msg::NoMoreFiles.
Status GetNextEntries(IDirectoryHandle& directory, std::vector<DirectoryEntry>& entries);
Status CreateDirectory(VirtualFileSystem& files, std::string_view path);

// Where the links of a path lead, as far as the user may ask.
VString FindTarget(VirtualFileSystem& files, VirtualFileSystem::RealPath at);

// "/", or the top of a root.
bool IsVirtualRootPath(const VirtualFileSystem& files, std::string_view path);

}  // namespace file_calls

inline bool IsDirectory(const SSH2::SftpAttrib& attributes) {
  return attributes.type == SSH2::SftpFileType::Directory;
}
