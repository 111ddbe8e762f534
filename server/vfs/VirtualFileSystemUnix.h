#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"
#include "server/vfs/LocalAccess.h"

class VirtualFileSystem;

// For a user with roots, paths arrive with their links resolved. A link that is still found in one
// has been put there since, and is refused.
Links GetLinkRule(const VirtualFileSystem& files);

// Whether a new file or folder gets the permissions that the client has sent.
bool UsesClientMode(const SSH2::SftpAttrib& attributes, const IClientSession& session);

// The back end for local files. Every operation runs its completion before it returns, and both
// run in the caller's identity.
class VirtualFileSystemUnix final : public VUnknown<IVirtualRootBackEnd> {
 public:
  // `files` must outlive the back end.
  explicit VirtualFileSystemUnix(VirtualFileSystem& files) : files_(files) {}

  void CreateFile(const VString& path, OpenRequest request,
                  Completion<VUnknownPointer<IFileHandle>> done) override;
  void MakeDirectoryHandle(const VString& path,
                           Completion<VUnknownPointer<IDirectoryHandle>> done) override;

  void Stat(const VString& path, uint32_t attributes, AttribCompletion done) override;
  void LStat(const VString& path, uint32_t attributes, AttribCompletion done) override;
  void SetStat(const VString& path, const SSH2::SftpAttrib& attributes,
               StatusCompletion done) override;
  void ReadLink(const VString& path, PathCompletion done) override;
  void Realpath(const VString& path, Completion<Canonical> done) override;
  void GetSpaceAvailable(const VString& path, Completion<SSH2::vfstat> done) override;

  void CreateDirectory(const VString& path, const SSH2::SftpAttrib& attributes,
                       StatusCompletion done) override;
  void DeleteDirectory(const VString& path, StatusCompletion done) override;
  void DeleteFile(const VString& path, StatusCompletion done) override;
  // Without kOverwrite or kNative, an existing file is never replaced: EEXIST.
  void Rename(const VString& from, const VString& to, uint32_t flags,
              StatusCompletion done) override;
  Status Rename(const HeldName& from, const HeldName& to, uint32_t flags) const;
  void CreateLink(const VString& link, const VString& target, bool symbolic,
                  StatusCompletion done) override;
  Status CopyFile(const VString& from, const VString& to, bool overwrite,
                  const SSH2::SftpAttrib& attributes) const;

 private:
  template <class Call>
  Status OnName(const VString& path, Call call) const;
  template <class Call>
  Status OnNames(const VString& from, const VString& to, Call call) const;
  void Examine(const VString& path, int openFlags, const AttribCompletion& done) const;

  VirtualFileSystem& files_;
};
