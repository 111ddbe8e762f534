#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"
#include "server/vfs/LocalAccess.h"

class VirtualFileSystem;

// The paths of a user who is confined to roots reach the back end resolved: links are refused.
Links GetLinkRule(const VirtualFileSystem& files);

// The back end for local files. Every operation runs its completion before it returns, and both
// run in the caller's identity.
class VirtualFileSystemUnix final : public VUnknown<IVirtualRootBackEnd> {
 public:
  // `files` must outlive the back end.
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
  // Deletes a file, or a directory with its contents. Links are deleted, never followed.
  Status DeleteTree(const VString& path) const;
  // Without kOverwrite or kNative an existing name is never replaced: EEXIST.
  void RenameR(const VString& from, const VString& to, uint32_t flags,
               StatusCompletion done) override;
  void CreateLinkR(const VString& link, const VString& target, bool symbolic,
                   StatusCompletion done) override;
  void CopyFileR(const VString& from, const VString& to, bool overwrite,
                 const SSH2::SftpAttrib& attributes, StatusCompletion done) override;

 private:
  template <class Call>
  Status OnName(const VString& path, Call call) const;
  template <class Call>
  Status OnNames(const VString& from, const VString& to, Call call) const;
  void Examine(const VString& path, int openFlags, const AttribCompletion& done) const;

  VirtualFileSystem& files_;
};
