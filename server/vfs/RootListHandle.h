#pragma once

#include <optional>

#include "server/vfs/FileSystemHandle.h"
#include "server/vfs/LocalAccess.h"

// The virtual top directory "/": read-only, and its entries are the session's roots.
class RootListHandle final : public IDirectoryHandle {
 public:
  explicit RootListHandle(VirtualFileSystem& owner);

  void Open(StatusCompletion done) override;
  // A root that can't be reached within two seconds is listed as a directory without further
  // attributes.
  void GetNextEntries(
      size_t count, std::function<void(const Status&, std::vector<DirectoryEntry>)> done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t reason) override;

 private:
  SSH2::SftpAttrib MakeDirectoryAttributes() const;

  size_t next_ = 0;
  // Takes a descriptor, so that the process's limit of open files holds for these handles, too.
  std::optional<HeldFile> held_;
};
