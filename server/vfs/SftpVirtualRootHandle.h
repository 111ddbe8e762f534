#pragma once

#include "server/vfs/SftpHandle.h"

// "/" above the session's roots, opened: a directory whose entries are the roots. Nobody changes
// it.
class SftpVirtualRootHandle final : public IDirectoryHandle {
 public:
  explicit SftpVirtualRootHandle(VirtualFileSystem& owner);

  void Open(StatusCompletion done) override;
  // A root that can't be reached is a directory of which nothing is known.
  void GetNextEntries(
      size_t count, std::function<void(const Status&, std::vector<DirectoryEntry>)> done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void SetStat(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t reason) override;

 private:
  SSH2::SftpAttrib MakeDirectoryAttributes() const;

  size_t next_ = 0;
};
