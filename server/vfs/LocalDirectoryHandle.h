#pragma once

#include "Library/VUtils/system/VDirectoryIterator.h"
#include "server/vfs/IVirtualRootBackEnd.h"

// An open local directory. It lists "." and ".." too, and links with their own attributes.
class LocalDirectoryHandle final : public IDirectoryHandle {
 public:
  LocalDirectoryHandle(VirtualFileSystem& owner, IVirtualRootBackEnd& localFiles,
                       const VString& path);

  void Open(StatusCompletion done) override;  // a second call starts the listing anew
  void GetNextEntries(
      size_t count, std::function<void(const Status&, std::vector<DirectoryEntry>)> done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t) override { return {}; }

 private:
  Status ReadEntries(size_t count, std::vector<DirectoryEntry>& entries);
  bool IsAtTop() const;

  const VUnknownPointer<IVirtualRootBackEnd> localFiles_;
  VDirectoryIterator iterator_;
};
