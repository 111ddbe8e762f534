#pragma once

#include "server/vfs/FileSystemHandle.h"
#include "ssh/sftp/SftpOpenFlags.h"

struct OpenRequest {
  uint32_t flags = open_flag::kOpenExisting;
  uint32_t access = file_access::kReadData;
  SSH2::SftpAttrib attributes{};  // of a file that is created
  // For clients that can't resume an upload. A local file that exists keeps its content until the
  // upload is whole. A new one is deleted if the upload breaks off.
  bool isAllOrNothing = false;
  // With kCreateTruncate: a local file keeps its content until the client writes over it, and the
  // close cuts off the rest. For clients that may be copying a file onto itself.
  bool keepsContent = false;
  // The client reads the whole file. While an upload writes the file, the open fails with
  // msg::FileBeingUploaded.
  bool isDownload = false;
  // Set by VirtualFileSystem if it has resolved the path. A link that is still in it is refused.
  bool isResolved = false;
  // Called with a local file as soon as it is open, while the process still runs as the user. What
  // is done here needs no further change of identity.
  std::function<void(IFileHandle&)> whenOpen = {};
};

// The bits of SFTP's rename request. With kNative the system's own rename decides, which replaces
// files and empty directories.
namespace rename_flag {
enum : uint32_t { kOverwrite = 0x1, kAtomic = 0x2, kNative = 0x4 };
}

// The storage behind a virtual root: the local file system or another SFTP server. It takes real
// paths in UTF-8 and checks no rights: VirtualFileSystem has done so. The local back end is called
// in the user's identity, a remote one in the daemon's. For a user with roots, local paths arrive
// with their links resolved, and a link that somebody puts there afterwards fails the call.
class IVirtualRootBackEnd : public IUnknown {
 public:
  virtual void Disconnect() {}  // called when the session's file system ends
  // Whether the other server has lately failed to answer, or refused the log-in. Then listings
  // don't wait for it.
  virtual bool IsKnownToBeAway() const { return false; }

  virtual void CreateFile(const VString& path, OpenRequest request,
                          Completion<VUnknownPointer<IFileHandle>> done) = 0;
  // The caller then calls Open or WatchChanges of the handle.
  virtual void MakeDirectoryHandle(const VString& path,
                                   Completion<VUnknownPointer<IDirectoryHandle>> done) = 0;

  virtual void Stat(const VString& path, uint32_t attributes, AttribCompletion done) = 0;
  virtual void LStat(const VString& path, uint32_t attributes, AttribCompletion done) = 0;
  virtual void SetStat(const VString& path, const SSH2::SftpAttrib& attributes,
                       StatusCompletion done) = 0;
  virtual void ReadLink(const VString& path, PathCompletion done) = 0;
  struct Canonical {
    VString path;
    SSH2::SftpAttrib attributes;
  };
  virtual void Realpath(const VString& path, Completion<Canonical> done) = 0;
  virtual void GetSpaceAvailable(const VString& path, Completion<SSH2::vfstat> done) = 0;

  virtual void CreateDirectory(const VString& path, const SSH2::SftpAttrib& attributes,
                               StatusCompletion done) = 0;
  virtual void DeleteDirectory(const VString& path, StatusCompletion done) = 0;
  virtual void DeleteFile(const VString& path, StatusCompletion done) = 0;
  virtual void Rename(const VString& from, const VString& to, uint32_t flags,
                      StatusCompletion done) = 0;
  // For a symbolic link, `target` is its text.
  virtual void CreateLink(const VString& link, const VString& target, bool symbolic,
                          StatusCompletion done) = 0;
};
