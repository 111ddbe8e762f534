#pragma once

#include "server/vfs/SftpHandle.h"

// How a file is opened: the flags and access bits of SFTP versions 5 and 6.
namespace open_flag {
enum : uint32_t {
  kDispositionMask = 0x7,
  kCreateNew = 0,
  kCreateTruncate = 1,
  kOpenExisting = 2,
  kOpenOrCreate = 3,
  kTruncateExisting = 4,
  kAppend = 0x8,
  kAppendAtomic = 0x10,
  kTextMode = 0x20,
  kBlockRead = 0x40,
  kBlockWrite = 0x80,
  kBlockDelete = 0x100,
};
}  // namespace open_flag

constexpr bool IsCreating(uint32_t openFlags) {
  const uint32_t disposition = openFlags & open_flag::kDispositionMask;
  return disposition == open_flag::kCreateNew || disposition == open_flag::kCreateTruncate ||
         disposition == open_flag::kOpenOrCreate;
}

namespace file_access {
enum : uint32_t {
  kReadData = 0x1,
  kWriteData = 0x2,
  kAppendData = 0x4,
  kReadAttributes = 0x80,
  kWriteAttributes = 0x100,
  kReadAcl = 0x20000,
  kExecute = 0x1200A0,
  kAll = 0x1F01FF,
  kGenericAll = 0x10000000,
  kGenericExecute = 0x20000000,
  kGenericWrite = 0x40000000,
  kGenericMask = 0xF0000000,
  // The complete masks that clients send for reading and for writing.
  kRead = 0x120089,
  kWrite = 0x120116,
};
}  // namespace file_access

struct OpenRequest {
  uint32_t flags = open_flag::kOpenExisting;
  uint32_t access = file_access::kReadData;
  SSH2::SftpAttrib attributes{6};  // of a file that is created
  bool isResolved = false;         // set by the file system: the path must not contain a link
};

namespace rename_flag {
enum : uint32_t { kOverwrite = 0x1, kAtomic = 0x2, kNative = 0x4 };
}

// The storage behind a virtual root: the local file system or another SFTP server. It takes real
// paths in UTF-8 and checks no rights, which VirtualFileSystem has done. The local back end is
// called in the user's identity, a remote one in the daemon's. The local paths of a confined user
// arrive with their links resolved, and a link that appears in one afterwards fails the call.
class IVirtualRootBackEnd : public IUnknown {
 public:
  virtual void CreateFileR(const VString& path, OpenRequest request,
                           Completion<VUnknownPointer<IFileHandle>> done) = 0;
  virtual void CreateDirectoryObject(const VString& path,
                                     Completion<VUnknownPointer<IDirectoryHandle>> done) = 0;

  virtual void StatR(const VString& path, uint32_t attributes, AttribCompletion done) = 0;
  virtual void LStatR(const VString& path, uint32_t attributes, AttribCompletion done) = 0;
  virtual void SetStatR(const VString& path, const SSH2::SftpAttrib& attributes,
                        StatusCompletion done) = 0;
  virtual void ReadLinkR(const VString& path, PathCompletion done) = 0;
  struct Canonical {
    VString path;
    SSH2::SftpAttrib attributes;
  };
  virtual void RealpathR(const VString& path, Completion<Canonical> done) = 0;
  virtual void GetSpaceAvailableR(const VString& path, Completion<SSH2::vfstat> done) = 0;

  virtual void CreateDirectoryR(const VString& path, const SSH2::SftpAttrib& attributes,
                                StatusCompletion done) = 0;
  virtual void DeleteDirectoryR(const VString& path, StatusCompletion done) = 0;
  virtual void DeleteFileR(const VString& path, StatusCompletion done) = 0;
  virtual void RenameR(const VString& from, const VString& to, uint32_t flags,
                       StatusCompletion done) = 0;
  virtual void CreateLinkR(const VString& link, const VString& target, bool symbolic,
                           StatusCompletion done) = 0;
  virtual void CopyFileR(const VString& from, const VString& to, bool overwrite,
                         const SSH2::SftpAttrib& attributes, StatusCompletion done) = 0;
};
