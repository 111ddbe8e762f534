#pragma once

#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/VirtualFileSystem.h"

// The file system's operations for callers that wait for the answer, one after the other. Paths are
// virtual ones. After a failure, what is returned in an argument is as it was.
namespace file_calls {

inline constexpr uint32_t kWantedAttributes =
    SSH2::sftp_attr::kSize | SSH2::sftp_attr::kPermissions | SSH2::sftp_attr::kAccessTime |
    SSH2::sftp_attr::kModifyTime;

// ---- By their paths. ----

inline Status Stat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes) {
  return WaitFor(attributes,
                 [&](auto done) { files.Stat(VString(path), kWantedAttributes, done); });
}

inline Status SetStat(VirtualFileSystem& files, std::string_view path,
                      const SSH2::SftpAttrib& attributes) {
  return WaitFor([&](auto done) { files.SetStat(VString(path), attributes, done); });
}

inline Status Realpath(VirtualFileSystem& files, VString& path) {
  VirtualFileSystem::CanonicalPath canonical;
  const Status status = WaitFor(canonical, [&](auto done) { files.Realpath(path, done); });
  if (status) path = canonical.path;
  return status;
}

inline Status CreateDirectory(VirtualFileSystem& files, std::string_view path,
                              const SSH2::SftpAttrib& attributes) {
  return WaitFor([&](auto done) { files.CreateDirectory(VString(path), attributes, done); });
}

// The handle is an IFileHandle, but for "/" above the roots, which opens as a directory.
inline Status CreateFile(VirtualFileSystem& files, std::string_view path,
                         const OpenRequest& request, HandlePointer& handle) {
  return WaitFor(handle, [&](auto done) { files.CreateFile(VString(path), request, done); });
}

inline Status OpenDirectory(VirtualFileSystem& files, std::string_view path,
                            VUnknownPointer<IDirectoryHandle>& directory) {
  return WaitFor(directory, [&](auto done) { files.OpenDirectory(VString(path), done); });
}

// ---- What is open, whatever has its name by now. ----

inline Status Stat(SftpHandle& handle, SSH2::SftpAttrib& attributes) {
  return WaitFor(attributes, [&](auto done) { handle.Stat(kWantedAttributes, done); });
}

inline Status SetStat(SftpHandle& handle, const SSH2::SftpAttrib& attributes) {
  return WaitFor([&](auto done) { handle.SetStat(attributes, done); });
}

// `holder` keeps the buffer, in which an answer that comes too late still finds its room.
inline Status Read(IFileHandle& file, std::span<uint8_t> buffer, IUnknown& holder, uint64_t offset,
                   IFileHandle::Counting counting, size_t& count) {
  return WaitFor(count, [&](auto done) {
    file.Read(buffer, offset, counting,
              [done, kept = VUnknownPointer<IUnknown>::Retain(&holder)](
                  const Status& status, std::optional<size_t> bytes) { done(status, bytes); });
  });
}

inline Status Write(IFileHandle& file, SSH2::SSHPacket::Bytes data, IUnknown& holder,
                    uint64_t offset) {
  return WaitFor([&](auto done) { file.Write(data, &holder, offset, done); });
}

// The next ones, which also come with a failure; the last ones with msg::NoMoreFiles.
inline Status GetNextEntries(IDirectoryHandle& directory, std::vector<DirectoryEntry>& entries) {
  CompletionWaiter waiter;
  std::optional<std::vector<DirectoryEntry>> batch;
  directory.GetNextEntries(IDirectoryHandle::kUsualCount, waiter.GetCompletion(batch));
  const Status status = waiter.Wait();
  entries = std::move(batch).value_or(std::vector<DirectoryEntry>());
  return status;
}

}  // namespace file_calls
