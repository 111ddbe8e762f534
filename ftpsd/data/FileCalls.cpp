/*
 * Turns calls of the file system that answer through a callback into calls that return a Status,
 * by waiting for each answer with WaitFor.
 */
#include "ftpsd/data/FileCalls.h"

Status GetAttributes(VirtualFileSystem& files, const VString& path, SSH2::SftpAttrib& attributes) {
  return WaitFor(attributes, [&](auto done) { files.Stat(path, kShownAttributes, done); });
}

VString GetFullyQualifiedPath(VirtualFileSystem& files, const VString& path) {
  // Starts with the given path, which remains the result if no canonical one arrives.
  VirtualFileSystem::CanonicalPath canonical{path, {}};
  (void)WaitFor(canonical, [&](auto done) { files.Realpath(path, done); });
  return canonical.path;
}

Status OpenFile(VirtualFileSystem& files, const VString& path, uint32_t disposition,
                uint32_t access, FilePointer& file) {
  OpenRequest request{disposition, access};
  request.attributes.SetType(SSH2::SftpFileType::Regular);
  HandlePointer handle;
  const Status status = WaitFor(handle, [&](auto done) { files.CreateFile(path, request, done); });
  if (!status) return status;
  // The cast gives null if the handle isn't that of a file, and the caller then gets EBADF.
  file = dynamic_cast<IFileHandle*>(handle.Get());
  return file ? Status() : Status(EBADF);  // "/" above the roots
}

Status ReadBlock(IFileHandle& file, uint64_t offset, IFileHandle::Counting counting,
                 IBuffer& block) {
  size_t count = 0;
  const Status status = WaitFor(count, [&](auto done) {
    // An answer that comes too late still finds its room.
    file.Read({static_cast<uint8_t*>(block.GetData()), block.GetCapacity()}, offset, counting,
              [done, kept = VUnknownPointer<IBuffer>::Retain(&block)](
                  const Status& read, std::optional<size_t> bytes) { done(read, bytes); });
  });
  // Set after a failure as well, so that the block doesn't keep the length of an earlier read.
  block.SetDataLength(count);
  return status;
}
