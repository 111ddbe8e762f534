#pragma once

#include "Library/VUtils/system/VDirectoryIterator.h"
#include "server/vfs/IVirtualRootBackEnd.h"

// A directory of this machine. "." and ".." are among its entries, and links stand for themselves.
class SftpDirectoryHandle final : public IDirectoryHandle {
 public:
  SftpDirectoryHandle(VirtualFileSystem& owner, IVirtualRootBackEnd& localFiles,
                      const VString& path);

  void Open(StatusCompletion done) override;  // again: from the first entry
  void GetNextEntries(
      size_t count, std::function<void(const Status&, std::vector<DirectoryEntry>)> done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void SetStat(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t) override { return {}; }

 private:
  Status ReadEntries(size_t count, std::vector<DirectoryEntry>& entries);

  const VUnknownPointer<IVirtualRootBackEnd> localFiles_;
  VDirectoryIterator iterator_;
};
