/*
 * Turns the file system's operations, which answer through completions, into calls that block.
 * Many functions start one operation inside WaitFor and return its status. WaitFor passes a value
 * on after a success only, so DeleteFile and GetNextEntries, whose values matter after a failure,
 * too, use a CompletionWaiter themselves. Open and LiesWithin combine several of these calls and
 * try the cheapest or likeliest case first.
 */
#include "server/vfs/FileCalls.h"

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/MountTable.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/VfsMessages.h"

namespace file_calls {

static constexpr uint32_t kWantedAttributes =
    SSH2::sftp_attr::kSize | SSH2::sftp_attr::kPermissions | SSH2::sftp_attr::kAccessTime |
    SSH2::sftp_attr::kModifyTime;

std::string FromClient(std::string_view path) {
  // Decoding comes first, as normalizing works on the decoded names.
  return std::string(NormalizePath(PathFromClient(path)));
}

std::string ToClient(std::string_view path) {
  return std::string(PathToClient(VString(path)));
}

// ---- By path. ----

Status Stat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes) {
  return WaitFor(attributes,
                 [&](auto done) { files.Stat(VString(path), kWantedAttributes, done); });
}

Status LStat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes) {
  return WaitFor(attributes,
                 [&](auto done) { files.LStat(VString(path), kWantedAttributes, done); });
}

Status SetStat(VirtualFileSystem& files, std::string_view path,
               const SSH2::SftpAttrib& attributes) {
  return WaitFor([&](auto done) { files.SetStat(VString(path), attributes, done); });
}

Status FindCanonicalPath(VirtualFileSystem& files, VString& path) {
  VirtualFileSystem::CanonicalPath canonical;
  const Status status = WaitFor(canonical, [&](auto done) { files.FindCanonicalPath(path, done); });
  // WaitFor has left `canonical` empty after a failure, so the caller's path is replaced on
  // success only.
  if (status) path = canonical.path;
  return status;
}

Status ResolveSystemDirectory(VirtualFileSystem& files, VString& path,
                              SSH2::SftpAttrib& attributes) {
  if (!files.IsUnrestricted()) return Status(ENOENT);
  VirtualFileSystem::CanonicalPath canonical;
  VUnknownPointer<IDirectoryHandle> directory;
  Status status = WaitFor(canonical, [&](auto done) { files.FindCanonicalPath(path, done); });
  // Opening the directory is the test whether the user may list it. The handle isn't used further
  // and is released on return. Both results are set only after this test, so a failure leaves them
  // as they were.
  if (status) status = OpenDirectory(files, canonical.path, directory);
  if (!status) return status;
  path = canonical.path;
  attributes = *canonical.attributes;
  return {};
}

bool IsLink(VirtualFileSystem& files, std::string_view path) {
  VString target;
  // Any failure to read the link's text counts as «no link», also when the path doesn't exist or
  // the answer takes too long.
  return WaitFor(target, [&](auto done) { files.ReadLink(VString(path), done); }).Succeeded();
}

Status CreateDirectory(VirtualFileSystem& files, std::string_view path,
                       const SSH2::SftpAttrib& attributes) {
  return WaitFor([&](auto done) { files.CreateDirectory(VString(path), attributes, done); });
}

Status CreateFile(VirtualFileSystem& files, std::string_view path, const OpenRequest& request,
                  HandlePointer& handle) {
  return WaitFor(handle, [&](auto done) { files.CreateFile(VString(path), request, done); });
}

Status OpenDirectory(VirtualFileSystem& files, std::string_view path,
                     VUnknownPointer<IDirectoryHandle>& directory) {
  return WaitFor(directory, [&](auto done) { files.OpenDirectory(VString(path), done); });
}

// Asks the open file for its attributes, as the path may lead to another file by now.
static Status OpenAsFile(VirtualFileSystem& files, std::string_view path, OpenRequest request,
                         HandlePointer& handle, SSH2::SftpAttrib& attributes,
                         const WhenOpen& whenOpen) {
  // Stays empty until the attributes have been asked for, which tells below whether the callback
  // has run. `request` is a copy, so setting its callback doesn't touch the caller's request.
  std::optional<Status> known;
  request.whenOpen = [&](IFileHandle& file) {
    known = Stat(file, attributes);
    if (whenOpen && *known && !IsDirectory(attributes)) whenOpen(file);
  };
  HandlePointer file;
  if (const Status status = CreateFile(files, path, request, file); !status) return status;
  if (!known) known = Stat(*file, attributes);  // on another server, whenOpen isn't called
  // Some directories can be opened as a file. EISDIR makes this attempt fail, so that Open goes on
  // to open the path as a directory.
  if (*known && IsDirectory(attributes)) known = Status(EISDIR);
  if (*known) {
    handle = std::move(file);
  } else {
    // The caller gets no handle in this case, so the file must be closed here.
    file->SuppressReport();
    (void)file->Close(0);
  }
  return *known;
}

Status Open(VirtualFileSystem& files, std::string_view path, const OpenRequest& request,
            HandlePointer& handle, SSH2::SftpAttrib& attributes, const WhenOpen& whenOpen) {
  // Most paths lead to files, and each question about a path costs two changes of identity. So the
  // path is opened as a file first.
  const Status opened = OpenAsFile(files, path, request, handle, attributes, whenOpen);
  // For a file, this is all. A directory takes three steps: this failed attempt, Stat, and
  // OpenDirectory.
  if (opened) return opened;
  if (const Status status = Stat(files, path, attributes); !status) return status;
  // It is no directory, so the first failure, such as EACCES, is the one that tells the caller
  // what is wrong.
  if (!IsDirectory(attributes)) return opened;
  VUnknownPointer<IDirectoryHandle> directory;
  const Status status = OpenDirectory(files, path, directory);
  if (status) handle = std::move(directory);
  return status;
}

Status DeleteDirectory(VirtualFileSystem& files, std::string_view path) {
  return WaitFor([&](auto done) { files.DeleteDirectory(VString(path), done); });
}

Status Rename(VirtualFileSystem& files, std::string_view from, std::string_view to,
              uint32_t flags) {
  return WaitFor([&](auto done) { files.Rename(VString(from), VString(to), flags, done); });
}

Status DeleteFile(VirtualFileSystem& files, std::string_view path, std::wstring& reason) {
  // WaitFor would drop the text, as it comes with a failure. `reason` is overwritten in any case,
  // and is empty if no text came.
  CompletionWaiter waiter;
  std::optional<std::wstring> given;
  files.DeleteFile(VString(path), waiter.GetCompletion(given));
  const Status status = waiter.Wait();
  reason = std::move(given).value_or(L"");
  return status;
}

VString FindTarget(VirtualFileSystem& files, VirtualFileSystem::RealPath at) {
  // `at` is the caller's copy, so following links on the other server may change it. If that
  // fails, the target is taken from `at` as it stands.
  if (files.IsRemoteRoot(at.root)) (void)files.FollowOnBackEnd(at);
  if (at.root) return at.GetTarget();
  // For an unrestricted user, the file system hasn't resolved the links yet.
  VString path = at.path;
  if (FindCanonicalPath(files, path)) return path;
  // The last name may be missing.
  VString name, folder = VSplitPath(at.path, name);
  // For a file that doesn't exist yet, the links in its folder still count. If /tmp leads to
  // /private/tmp, «/tmp/new.txt» gives «/private/tmp/new.txt». If the folder can't be resolved
  // either, the path is returned unchanged.
  return FindCanonicalPath(files, folder) ? VCombinePath(folder, name) : at.path;
}

bool IsVirtualRootPath(const VirtualFileSystem& files, std::string_view path) {
  // Only the file system knows all the ways to write a root's path: some other servers take a
  // backslash for "/".
  VirtualFileSystem::RealPath at;
  return path == "/" || (files.VirtualToRealPath(VString(path), at) && files.IsRootItself(at));
}

bool IsOnOtherServer(const VirtualFileSystem& files, std::string_view path) {
  VirtualFileSystem::RealPath at;
  // A path that can't be mapped to a root counts as local, so callers then use the local way and
  // get its error.
  return files.VirtualToRealPath(VString(path), at) && files.IsRemoteRoot(at.root);
}

bool LiesWithin(VirtualFileSystem& files, std::string_view path, std::string_view directory) {
  // Comparing the virtual paths as text needs no question to the file system, so it comes first. A
  // miss proves nothing yet, as links, mounts or overlapping roots may still connect the two.
  if (IsPathWithin(path, directory)) return true;
  VirtualFileSystem::RealPath inner, outer;
  if (!files.VirtualToRealPath(VString(path), inner) ||
      !files.VirtualToRealPath(VString(directory), outer)) {
    return false;
  }
  const bool areLocal = !files.IsRemoteRoot(inner.root) && !files.IsRemoteRoot(outer.root);
  // Two local roots can overlap on disk: if «docs» is /srv and «pics» is /srv/pics, then «/pics/a»
  // lies within «/docs». With another server involved, paths of different roots have no common
  // tree to compare them in.
  if (inner.root != outer.root && !areLocal) return false;
  const VString target = FindTarget(files, inner), tree = FindTarget(files, outer);
  // The mount table describes this machine, so it says nothing about paths on another server.
  return IsPathWithin(target, tree) || (areLocal && MountTable().IsWithin(target, tree));
}

// ---- By handle. ----

Status Stat(FileSystemHandle& handle, SSH2::SftpAttrib& attributes) {
  return WaitFor(attributes, [&](auto done) { handle.Stat(kWantedAttributes, done); });
}

Status SetStat(FileSystemHandle& handle, const SSH2::SftpAttrib& attributes) {
  return WaitFor([&](auto done) { handle.SetStat(attributes, done); });
}

Status Read(IFileHandle& file, std::span<uint8_t> buffer, IUnknown& holder, uint64_t offset,
            IFileHandle::Counting counting, size_t& count) {
  return WaitFor(count, [&](auto done) {
    // `done` holds the waiter's state only weakly and does nothing after a timeout, but the file
    // may still be writing into the buffer. The reference in `kept` goes away with the completion,
    // not with this call, so the buffer outlasts the wait.
    file.Read(buffer, offset, counting,
              [done, kept = VUnknownPointer<IUnknown>::Retain(&holder)](
                  const Status& status, std::optional<size_t> bytes) { done(status, bytes); });
  });
}

Status Write(IFileHandle& file, SSH2::SSHPacket::Bytes data, uint64_t offset) {
  return WaitFor([&](auto done) { file.Write(data, offset, done); });
}

Status GetNextEntries(IDirectoryHandle& directory, size_t count,
                      std::vector<DirectoryEntry>& entries) {
  // Entries can come together with a failure or with msg::NoMoreFiles, and WaitFor would drop
  // them. If none came, `entries` is emptied. DirectoryReader relies on that, or it would hand out
  // its previous batch again.
  CompletionWaiter waiter;
  std::optional<std::vector<DirectoryEntry>> batch;
  directory.GetNextEntries(count, waiter.GetCompletion(batch));
  const Status status = waiter.Wait();
  entries = std::move(batch).value_or(std::vector<DirectoryEntry>());
  return status;
}

}  // namespace file_calls
