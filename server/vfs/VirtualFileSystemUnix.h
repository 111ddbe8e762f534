#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"

class KovelConfig;
class VirtualFileSystem;

// Where the server's own time counts for uploads, clients can't set any.
void DropClientTimestamps(SSH2::SftpAttrib& attributes, const KovelConfig& config);

// The files of this machine. Every operation does its work before it returns, in the identity that
// the caller is in, and answers in the same.
class VirtualFileSystemUnix final : public VUnknown<IVirtualRootBackEnd> {
 public:
  // For a file system that outlives it.
  explicit VirtualFileSystemUnix(VirtualFileSystem& files) : files_(files) {}

  void CreateFileR(const VString& path, OpenRequest request,
                   Completion<VUnknownPointer<IFileHandle>> done) override;
  void CreateDirectoryObject(const VString& path,
                             Completion<VUnknownPointer<IDirectoryHandle>> done) override;

  void StatR(const VString& path, uint32_t attributes, AttribCompletion done) override;
  void LStatR(const VString& path, uint32_t attributes, AttribCompletion done) override;
  void SetStatR(const VString& path, const SSH2::SftpAttrib& attributes,
                StatusCompletion done) override;
  void ReadLinkR(const VString& path, PathCompletion done) override;
  void RealpathR(const VString& path, Completion<Canonical> done) override;
  void GetSpaceAvailableR(const VString& path, Completion<SSH2::vfstat> done) override;

  void CreateDirectoryR(const VString& path, const SSH2::SftpAttrib& attributes,
                        StatusCompletion done) override;
  void DeleteDirectoryR(const VString& path, StatusCompletion done) override;
  void DeleteFileR(const VString& path, StatusCompletion done) override;
  // Without a flag to overwrite, a name that exists stays as it is, even one that appears now.
  void RenameR(const VString& from, const VString& to, uint32_t flags,
               StatusCompletion done) override;
  void CreateLinkR(const VString& link, const VString& target, bool symbolic,
                   StatusCompletion done) override;
  void CopyFileR(const VString& from, const VString& to, bool overwrite,
                 const SSH2::SftpAttrib& attributes, StatusCompletion done) override;

 private:
  void Examine(const VString& path, bool followsLinks, const AttribCompletion& done) const;
  Status CopyContents(const VString& from, const VString& to, bool overwrite,
                      const VSecurityAttributes& creation) const;

  VirtualFileSystem& files_;
};
