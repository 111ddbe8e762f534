/*
 * Turns the file system's calls with completions into calls that return once the result is there.
 * Open builds on the others: it first tries the path as a file, and only if that fails does it
 * look with Stat and open the path again as what it is. FindTarget and IsVirtualRootPath answer
 * questions about paths and return no handle.
 */
#include "httpsd/methods/FileCalls.h"

#include "Library/VUtils/system/Paths.h"
#include "httpsd/text/UrlText.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/PathSyntax.h"

namespace file_calls {

static constexpr uint32_t kWantedAttributes =
    SSH2::sftp_attr::kSize | SSH2::sftp_attr::kAccessTime | SSH2::sftp_attr::kModifyTime;

std::string FromClient(std::string_view path) {
  return std::string(PathFromClient(NormalizePath(path)));
}

std::string ToClient(std::string_view path) {
  return std::string(PathToClient(VString(path)));
}

Status Stat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes) {
  return WaitFor(attributes,
                 [&](auto done) { files.Stat(VString(path), kWantedAttributes, done); });
}

Status LStat(VirtualFileSystem& files, std::string_view path, SSH2::SftpAttrib& attributes) {
  return WaitFor(attributes, [&](auto done) {
    // With a slash at the end, a link to a directory would be followed, and the attributes would
    // be those of its target.
    files.LStat(VString(StripTrailingSlashes(path)), kWantedAttributes, done);
  });
}

Status Realpath(VirtualFileSystem& files, VString& path) {
  VirtualFileSystem::CanonicalPath canonical;
  const Status status = WaitFor(canonical, [&](auto done) { files.Realpath(path, done); });
  if (status) path = canonical.path;
  return status;
}

static Status CreateFile(VirtualFileSystem& files, std::string_view path,
                         const OpenRequest& request, HandlePointer& handle) {
  return WaitFor(handle, [&](auto done) { files.CreateFile(VString(path), request, done); });
}

Status CreateFile(VirtualFileSystem& files, std::string_view path, uint32_t openFlags,
                  uint32_t access, HandlePointer& handle) {
  return CreateFile(files, path, {.flags = openFlags, .access = access}, handle);
}

Status OpenDirectory(VirtualFileSystem& files, std::string_view path, HandlePointer& handle) {
  VUnknownPointer<IDirectoryHandle> directory;
  const Status status =
      WaitFor(directory, [&](auto done) { files.OpenDirectory(VString(path), done); });
  if (status) handle = std::move(directory);
  return status;
}

// The attributes are those of the very file that is open, whatever has its name by now.
static bool TryAsFile(VirtualFileSystem& files, std::string_view path, uint32_t access,
                      HandlePointer& handle, SSH2::SftpAttrib& attributes, const Beginning& begin) {
  // Stays empty if whenOpen isn't called, which tells the code after CreateFile that the
  // attributes must still be fetched.
  std::optional<Status> known;
  const auto examine = [&](SftpHandle& file) {
    known = WaitFor(attributes, [&](auto done) { file.Stat(kWantedAttributes, done); });
  };
  const auto whenOpen = [&](IFileHandle& file) {
    examine(file);
    // Some systems let a directory be opened for reading like a file, so a successful open isn't
    // enough to call begin.
    if (begin && *known && !IsDirectory(attributes)) begin(file);
  };
  HandlePointer file;
  if (!CreateFile(files, path, {.access = access, .whenOpen = whenOpen}, file)) return false;
  if (!known) examine(*file);  // on another server
  if (*known && !IsDirectory(attributes)) {
    handle = std::move(file);
    return true;
  }
  file->SuppressAccessLog();
  (void)file->Close(0);
  return false;
}

Status Open(VirtualFileSystem& files, std::string_view path, uint32_t access, HandlePointer& handle,
            SSH2::SftpAttrib& attributes, const Beginning& begin) {
  // Most are files, and each look at a path costs two changes of identity.
  if (TryAsFile(files, path, access, handle, attributes, begin)) return {};
  // Fills the attributes anew, as the first try may have left none. begin isn't passed on from
  // here, so callers can't count on its having run.
  if (const Status status = Stat(files, path, attributes); !status) return status;
  if (IsDirectory(attributes)) return OpenDirectory(files, path, handle);
  return CreateFile(files, path, open_flag::kOpenExisting, access, handle);
}

Status Read(IFileHandle& file, std::span<uint8_t> buffer, uint64_t offset, size_t& count) {
  return WaitFor(
      count, [&](auto done) { file.Read(buffer, offset, IFileHandle::Counting::Transfer, done); });
}

Status GetNextEntries(IDirectoryHandle& directory, std::vector<DirectoryEntry>& entries) {
  constexpr size_t kCount = 200;  // each batch costs changes of identity
  CompletionWaiter waiter;
  std::optional<std::vector<DirectoryEntry>> batch;
  directory.GetNextEntries(kCount, waiter.GetCompletion(batch));
  const Status status = waiter.Wait();
  // Replaces the old entries even after a failure, by those that came with it or by none.
  // DirectoryReader starts again at index 0, so old ones left here would be handed out twice.
  entries = std::move(batch).value_or(std::vector<DirectoryEntry>());
  return status;
}

Status CreateDirectory(VirtualFileSystem& files, std::string_view path) {
  return WaitFor(
      [&](auto done) { files.CreateDirectory(VString(path), SSH2::SftpAttrib(6), done); });
}

VString FindTarget(VirtualFileSystem& files, VirtualFileSystem::RealPath at) {
  if (files.IsRemoteRoot(at.root)) (void)files.FindCanonicalPath(at);  // a missing name stays
  if (at.root) return at.GetTarget();
  // Outside the roots the file system hasn't looked. The last name may be missing.
  VString name, folder = at.path;
  if (Realpath(files, folder)) return folder;
  // If "/srv/new.txt" doesn't exist yet, folder becomes "/srv" and name "new.txt". Where "/srv"
  // leads to "/data", the result is "/data/new.txt". If the folder can't be resolved either, the
  // path comes back as it was.
  folder = VSplitPath(at.path, name);
  return Realpath(files, folder) ? VCombinePath(folder, name) : at.path;
}

bool IsVirtualRootPath(const VirtualFileSystem& files, std::string_view path) {
  // Only the file system knows all the ways to write one: other servers take a backslash for "/".
  VirtualFileSystem::RealPath at;
  // A path that can't be turned into a real one counts as no root. "/" is settled before the file
  // system is asked.
  return path == "/" || (files.VirtualToRealPath(VString(path), at) && files.IsRootItself(at));
}

}  // namespace file_calls
