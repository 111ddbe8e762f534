#include "server/vfs/VirtualFileSystemUnix.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstdlib>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Retry.h"
#include "server/vfs/SftpDirectoryHandle.h"
#include "server/vfs/SftpTextFileHandle.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VirtualFileSystem.h"

void DropClientTimestamps(SSH2::SftpAttrib& attributes, const KovelConfig& config) {
  if (!config.UseServerTimestampforSFTPUploads) return;
  attributes.flags &= ~(SSH2::sftp_attr::kAccessTime | SSH2::sftp_attr::kModifyTime);
}

// Run a system call on one path or two. It answers 0 for a success.
template <class Call>
static Status OnPath(const VString& path, Call call) {
  std::string native;
  return Status::FromSystemResult(ToSystemPath(path, native) && call(native.c_str()) == 0);
}
template <class Call>
static Status OnPaths(const VString& from, const VString& to, Call call) {
  std::string nativeFrom, nativeTo;
  return Status::FromSystemResult(ToSystemPath(from, nativeFrom) && ToSystemPath(to, nativeTo) &&
                                  call(nativeFrom.c_str(), nativeTo.c_str()) == 0);
}

// ---- Opening. ----

void VirtualFileSystemUnix::CreateFileR(const VString& path, OpenRequest request,
                                        Completion<VUnknownPointer<IFileHandle>> done) {
  VUnknownPointer<SftpFileHandle> file;
  if (request.flags & open_flag::kTextMode) {
    file = MakeObject<SftpTextFileHandle>(files_);
  } else {
    file = MakeObject<SftpFileHandle>(files_);
  }
  const Status status = file->Open(path, request);
  if (!status) return done(status, std::nullopt);
  done(status, file);
}

void VirtualFileSystemUnix::CreateDirectoryObject(
    const VString& path, Completion<VUnknownPointer<IDirectoryHandle>> done) {
  done({}, MakeObject<SftpDirectoryHandle>(files_, *this, path));
}

// ---- Attributes. ----

void VirtualFileSystemUnix::Examine(const VString& path, bool followsLinks,
                                    const AttribCompletion& done) const {
  struct stat found;
  const Status status = OnPath(path, [&](const char* native) {
    return Retry([&] { return followsLinks ? stat(native, &found) : lstat(native, &found); });
  });
  if (!status) return done(status, std::nullopt);
  SSH2::SftpAttrib attributes(files_.GetAttributeVersion());
  attributes.FromStat(found);
  done(status, std::move(attributes));
}

void VirtualFileSystemUnix::StatR(const VString& path, uint32_t, AttribCompletion done) {
  Examine(path, files_.IsUnrestricted(), done);
}

void VirtualFileSystemUnix::LStatR(const VString& path, uint32_t, AttribCompletion done) {
  Examine(path, false, done);
}

// Its owner may change a file that he can't open, but he can always hold it.
static bool ApplyWithoutLinks(const SSH2::SftpAttrib& attributes, const char* path) {
  const int held = VOpenWithoutLinks(path, O_PATH | O_CLOEXEC, 0);
  if (held == -1) return false;
  const bool isChanged = attributes.ApplyToFile(("/proc/self/fd/" + std::to_string(held)).c_str());
  const int error = VGetLastError();
  close(held);
  VSetLastError(error);
  return isChanged;
}

void VirtualFileSystemUnix::SetStatR(const VString& path, const SSH2::SftpAttrib& attributes,
                                     StatusCompletion done) {
  SSH2::SftpAttrib applied = attributes;
  DropClientTimestamps(applied, *files_.GetSession().GetConfig());
  done(OnPath(path, [&](const char* native) {
    const bool isChanged =
        files_.IsUnrestricted() ? applied.ApplyToFile(native) : ApplyWithoutLinks(applied, native);
    return isChanged ? 0 : -1;
  }));
}

void VirtualFileSystemUnix::ReadLinkR(const VString& path, PathCompletion done) {
  char target[PATH_MAX];
  ssize_t length = -1;
  const Status status = OnPath(path, [&](const char* native) {
    length = readlink(native, target, sizeof target);
    return length == -1 ? -1 : 0;
  });
  if (!status) return done(status, std::nullopt);
  done(status, FromSystemPath({target, static_cast<size_t>(length)}));
}

void VirtualFileSystemUnix::RealpathR(const VString& path, Completion<Canonical> done) {
  char canonical[PATH_MAX];
  const Status status = OnPath(path, [&](const char* native) {
    return Retry([&] { return realpath(native, canonical); }) ? 0 : -1;
  });
  if (!status) return done(status, std::nullopt);
  const VString found = FromSystemPath(canonical);
  Examine(found, true, [&](const Status& examined, std::optional<SSH2::SftpAttrib> attributes) {
    if (!examined) return done(examined, std::nullopt);
    done(examined, Canonical{found, std::move(*attributes)});
  });
}

void VirtualFileSystemUnix::GetSpaceAvailableR(const VString& path, Completion<SSH2::vfstat> done) {
  struct statvfs found;
  const Status status = OnPath(path, [&](const char* native) { return statvfs(native, &found); });
  if (!status) return done(status, std::nullopt);
  done(status, SSH2::vfstat{.blockSize = found.f_bsize,
                            .fragmentSize = found.f_frsize,
                            .blocks = found.f_blocks,
                            .freeBlocks = found.f_bfree,
                            .availableBlocks = found.f_bavail,
                            .files = found.f_files,
                            .freeFiles = found.f_ffree,
                            .availableFiles = found.f_favail,
                            .fileSystemId = found.f_fsid,
                            .flags = found.f_flag,
                            .maximumNameLength = found.f_namemax});
}

// ---- Names. ----

void VirtualFileSystemUnix::CreateDirectoryR(const VString& path,
                                             const SSH2::SftpAttrib& attributes,
                                             StatusCompletion done) {
  const bool hasMode = attributes.Has(SSH2::sftp_attr::kPermissions);
  const mode_t mode = hasMode ? attributes.permissions & 0777 : 0777;
  done(OnPath(path, [&](const char* native) { return mkdir(native, mode); }));
}

void VirtualFileSystemUnix::DeleteDirectoryR(const VString& path, StatusCompletion done) {
  done(OnPath(path, rmdir));
}

void VirtualFileSystemUnix::DeleteFileR(const VString& path, StatusCompletion done) {
  done(OnPath(path, [](const char* native) { return Retry([&] { return unlink(native); }); }));
}

// For file systems that can't rename in one step without replacing: a second name for the file is
// refused where there is one already.
static int RenameByLink(const char* from, const char* to) {
  if (Retry([&] { return link(from, to); }) != 0) return -1;
  if (Retry([&] { return unlink(from); }) == 0) return 0;
  const int error = errno;
  Retry([&] { return unlink(to); });
  errno = error;
  return -1;
}

static int RenameWithoutReplacing(const char* from, const char* to, bool mayLink) {
  if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL && errno != ENOSYS) return -1;

  struct stat status;
  if (Retry([&] { return lstat(from, &status); }) != 0) return -1;
  if (mayLink && S_ISREG(status.st_mode)) {
    if (RenameByLink(from, to) == 0) return 0;
    // Some file systems have no links, and not every file may be linked.
    const bool isUnlinkable =
        errno == EOPNOTSUPP || errno == EPERM || errno == EMLINK || errno == ENOSYS;
    if (!isUnlinkable) return -1;
  }
  if (Retry([&] { return lstat(to, &status); }) == 0) {
    errno = EEXIST;
    return -1;
  }
  return errno == ENOENT ? rename(from, to) : -1;
}

void VirtualFileSystemUnix::RenameR(const VString& from, const VString& to, uint32_t flags,
                                    StatusCompletion done) {
  if (flags & (rename_flag::kOverwrite | rename_flag::kNative)) {
    return done(OnPaths(from, to, rename));
  }
  const bool mayLink = !files_.GetSession().GetConfig()->UseRenameSystemCall;
  done(OnPaths(from, to, [&](const char* nativeFrom, const char* nativeTo) {
    return RenameWithoutReplacing(nativeFrom, nativeTo, mayLink);
  }));
}

void VirtualFileSystemUnix::CreateLinkR(const VString& link, const VString& target, bool symbolic,
                                        StatusCompletion done) {
  done(OnPaths(target, link, [&](const char* nativeTarget, const char* nativeLink) {
    if (symbolic) return symlink(nativeTarget, nativeLink);
    return Retry([&] { return ::link(nativeTarget, nativeLink); });
  }));
}

// ---- Copies. ----

// An existing file is only emptied when it is not the source under another name. A link to nothing
// is not followed.
static bool OpenCopy(VFile& target, const char* path, bool overwrite, const struct stat& source) {
  if (target.Open(path, kWriteData, FileDisposition::CreateNew)) return true;
  if (errno != EEXIST || !overwrite) return false;
  struct stat status;
  if (!target.Open(path, kWriteData, FileDisposition::OpenExisting) || !target.GetStatus(&status)) {
    return false;
  }
  if (status.st_dev == source.st_dev && status.st_ino == source.st_ino) {
    errno = EACCES;
    return false;
  }
  return target.Truncate();
}

Status VirtualFileSystemUnix::CopyContents(const VString& from, const VString& to, bool overwrite,
                                           const VSecurityAttributes& creation) const {
  std::string nativeFrom, nativeTo;
  VFile source, target;
  source.SetNoFollow(!files_.IsUnrestricted());
  target.SetNoFollow(!files_.IsUnrestricted());
  struct stat status;
  if (!ToSystemPath(from, nativeFrom) || !ToSystemPath(to, nativeTo) ||
      !source.Open(nativeFrom.c_str(), kReadData, FileDisposition::OpenExisting) ||
      !source.GetStatus(&status)) {
    return Status::FromSystemResult(false);
  }
  if (S_ISDIR(status.st_mode)) return Status(EISDIR);
  target.SetSecurityAttributes(creation);
  return Status::FromSystemResult(OpenCopy(target, nativeTo.c_str(), overwrite, status) &&
                                  source.CopyTo(target) && target.Close());
}

void VirtualFileSystemUnix::CopyFileR(const VString& from, const VString& to, bool overwrite,
                                      const SSH2::SftpAttrib& attributes, StatusCompletion done) {
  VSecurityAttributes creation;
  if (attributes.Has(SSH2::sftp_attr::kPermissions)) {
    creation.SetMode(attributes.permissions & 0777);
  }
  const Status status = CopyContents(from, to, overwrite, creation);
  if (!status) return done(status);
  SetStatR(to, attributes, std::move(done));
}
