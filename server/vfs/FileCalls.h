#pragma once

#include "server/vfs/VirtualFileSystem.h"

// The file system's operations for callers that wait for each answer. Paths are virtual ones. A
// failure leaves the arguments for results as they were, unless a function says otherwise.
namespace file_calls {

// For HTTPS: decodes a client's path (PathFromClient), and removes ".", ".." and doubled slashes.
// ToClient is the way back. The other protocols leave «link/..» to the file system.
std::string FromClient(std::string_view path);
std::string ToClient(std::string_view path);

// ---- By path. ----

Status Stat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes);
Status LStat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes);
Status SetStat(VirtualFileSystem& files, std::string_view path, const SSH2::SftpAttrib& attributes);
Status FindCanonicalPath(VirtualFileSystem& files, VString& path);
// Resolves the links in the system's path of a directory, such as /tmp. Fails if the user can't
// list the directory, and with ENOENT if the user has roots.
Status ResolveSystemDirectory(VirtualFileSystem& files, VString& path,
                              SSH2::SftpAttrib& attributes);
// Asks for the link's text, as some servers answer LStat with the attributes of the link's target.
bool IsLink(VirtualFileSystem& files, std::string_view path);
Status CreateDirectory(VirtualFileSystem& files, std::string_view path,
                       const SSH2::SftpAttrib& attributes);

// The handle is an IFileHandle; for "/" above the roots, an IDirectoryHandle.
Status CreateFile(VirtualFileSystem& files, std::string_view path, const OpenRequest& request,
                  HandlePointer& handle);
Status OpenDirectory(VirtualFileSystem& files, std::string_view path,
                     VUnknownPointer<IDirectoryHandle>& directory);
// Opens a file or a directory. `request` is for a file, which must exist. A failure may change
// `attributes`.
//
// `whenOpen` is called with a local file once its attributes are known, before the process changes
// back from the user to the daemon. HTTPS reads small files there, which saves two more changes.
using WhenOpen = std::function<void(IFileHandle&)>;
Status Open(VirtualFileSystem& files, std::string_view path, const OpenRequest& request,
            HandlePointer& handle, SSH2::SftpAttrib& attributes, const WhenOpen& whenOpen = {});

Status DeleteDirectory(VirtualFileSystem& files, std::string_view path);
Status Rename(VirtualFileSystem& files, std::string_view from, std::string_view to, uint32_t flags);
// For EACCES, `reason` says whether the virtual root's or the file system's permissions refused.
Status DeleteFile(VirtualFileSystem& files, std::string_view path, std::wstring& reason);

// The path with its links resolved. What can't be resolved stays as it is.
VString FindTarget(VirtualFileSystem& files, VirtualFileSystem::RealPath at);
// Whether the path is "/" or the top of a root.
bool IsVirtualRootPath(const VirtualFileSystem& files, std::string_view path);
bool IsOnOtherServer(const VirtualFileSystem& files, std::string_view path);
// Whether the path is the directory or lies below it, also by way of links and mounts. False for a
// path that can't be followed.
bool LiesWithin(VirtualFileSystem& files, std::string_view path, std::string_view directory);

// ---- By handle. ----

Status Stat(FileSystemHandle& handle, SSH2::SftpAttrib& attributes);
Status SetStat(FileSystemHandle& handle, const SSH2::SftpAttrib& attributes);

// `holder` owns the buffer. It is kept until the answer has come, even if this call has given up
// waiting by then.
Status Read(IFileHandle& file, std::span<uint8_t> buffer, IUnknown& holder, uint64_t offset,
            IFileHandle::Counting counting, size_t& count);
Status Write(IFileHandle& file, SSH2::SSHPacket::Bytes data, uint64_t offset);

// Up to `count` further entries. Some may come with a failure, and the last ones with
// msg::NoMoreFiles.
Status GetNextEntries(IDirectoryHandle& directory, size_t count,
                      std::vector<DirectoryEntry>& entries);

}  // namespace file_calls

inline bool IsDirectory(const SSH2::SftpAttrib& attributes) {
  return attributes.type == SSH2::SftpFileType::Directory;
}
