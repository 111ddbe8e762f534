/*
 * Carries out the operations on local files with system calls and hands each result to the
 * completion before returning. Most operations first hold the file, or the folder that contains
 * the name, and then work on that descriptor, so that a path isn't looked up again between a check
 * and its use. GetLinkRule decides whether links on the way are followed. Failures travel as the
 * last system error, which Status::FromSystemResult picks up, so nothing may overwrite it in
 * between. Operations that create something settle the session's umask first.
 */
#include "server/vfs/VirtualFileSystemUnix.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <climits>
#include <cstdio>
#include <cstdlib>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/vfs/FileCopy.h"
#include "server/vfs/LocalDirectoryHandle.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/SftpTextFileHandle.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"

Links GetLinkRule(const VirtualFileSystem& files) {
  return files.IsUnrestricted() ? Links::Follow : Links::Refuse;
}

// These run a system call on one held name or on two. The call returns 0 for a success.
template <class Call>
Status VirtualFileSystemUnix::OnName(const VString& path, Call call) const {
  const HeldName name(path, GetLinkRule(files_));
  // If the name can't be held, the call doesn't run, and the status has the error of the lookup.
  return Status::FromSystemResult(name && call(name.GetFolder(), name.GetName()) == 0);
}
template <class Call>
Status VirtualFileSystemUnix::OnNames(const VString& from, const VString& to, Call call) const {
  const HeldName first(from, GetLinkRule(files_));
  // Returning here keeps the error of the first name. Looking up the second one could replace it.
  if (!first) return Status::FromSystemResult(false);
  const HeldName second(to, GetLinkRule(files_));
  return Status::FromSystemResult(second && call(first, second) == 0);
}

// ---- Opening. ----

void VirtualFileSystemUnix::CreateFile(const VString& path, OpenRequest request,
                                       Completion<VUnknownPointer<IFileHandle>> done) {
  // The system applies the umask when it creates a file, so it must be settled before the file is
  // opened.
  if (IsCreating(request.flags)) files_.GetSession().SettleUmask();
  VUnknownPointer<LocalFileHandle> file;
  if (request.flags & open_flag::kTextMode) {
    file = MakeObject<SftpTextFileHandle>(files_);
  } else {
    file = MakeObject<LocalFileHandle>(files_);
  }
  // A request that is marked as resolved refuses links even for an unrestricted user, for whom
  // they are followed otherwise.
  const Status status =
      file->Open(path, request, request.isResolved ? Links::Refuse : GetLinkRule(files_));
  if (!status) return done(status, std::nullopt);
  done(status, file);
}

void VirtualFileSystemUnix::MakeDirectoryHandle(
    const VString& path, Completion<VUnknownPointer<IDirectoryHandle>> done) {
  // Success is reported without a look at the result of any system call, so a directory that can't
  // be read has to show up later, through the handle.
  done({}, MakeObject<LocalDirectoryHandle>(files_, *this, path));
}

// ---- Attributes. ----

void VirtualFileSystemUnix::Examine(const VString& path, int flags,
                                    const AttribCompletion& done) const {
  // The flags make the difference between Stat and LStat: with O_NOFOLLOW, a link at the end of
  // the path is examined itself, not the file it leads to.
  const HeldFile file(path, GetLinkRule(files_), flags);
  if (!file) return done(Status::FromSystemResult(false), std::nullopt);
  SSH2::SftpAttrib attributes(files_.GetAttributeVersion());
  attributes.FromStat(file.GetStatus());
  done({}, std::move(attributes));
}

// The mask of wanted attributes is ignored here and in LStat, since one status call yields them
// all.
void VirtualFileSystemUnix::Stat(const VString& path, uint32_t, AttribCompletion done) {
  Examine(path, 0, done);
}

void VirtualFileSystemUnix::LStat(const VString& path, uint32_t, AttribCompletion done) {
  Examine(path, O_NOFOLLOW, done);
}

void VirtualFileSystemUnix::SetStat(const VString& path, const SSH2::SftpAttrib& attributes,
                                    StatusCompletion done) {
  // The file isn't opened for reading: its owner may change the attributes without that permission.
  const HeldFile file(path, GetLinkRule(files_));
  // The request is constant, so the forbidden parts are taken out of a copy. What the user may set
  // depends on the file, which must be held by then.
  SSH2::SftpAttrib allowed = attributes;
  if (file) files_.DropForbiddenAccess(file.GetDescriptor(), allowed);
  // The path in /proc leads to the held file itself. The attributes thus reach the file that was
  // just checked, even if its name has been given to another one since.
  done(Status::FromSystemResult(file && allowed.ApplyToFile(file.GetProcPath().c_str())));
}

void VirtualFileSystemUnix::ReadLink(const VString& path, PathCompletion done) {
  char target[PATH_MAX];
  ssize_t length = -1;
  const Status status = OnName(path, [&](int folder, const char* name) {
    // readlinkat returns the length and adds no terminating null, so the length is kept for
    // building the string. OnName expects 0 for a success, hence the conversion below.
    length = readlinkat(folder, name, target, sizeof target);
    return length == -1 ? -1 : 0;
  });
  if (!status) return done(status, std::nullopt);
  done(status, FromSystemPath({target, static_cast<size_t>(length)}));
}

void VirtualFileSystemUnix::Realpath(const VString& path, Completion<Canonical> done) {
  // Links are followed here even for users with roots, because the purpose is to find out where
  // they lead.
  const HeldFile file(path, Links::Follow);
  std::string native;
  char canonical[PATH_MAX];
  const Status status = Status::FromSystemResult(file && ToSystemPath(path, native) && Retry([&] {
                                                   return realpath(native.c_str(), canonical);
                                                 }));
  if (!status) return done(status, std::nullopt);
  SSH2::SftpAttrib attributes(files_.GetAttributeVersion());
  attributes.FromStat(file.GetStatus());
  done(status, Canonical{FromSystemPath(canonical), std::move(attributes)});
}

void VirtualFileSystemUnix::GetSpaceAvailable(const VString& path, Completion<SSH2::vfstat> done) {
  const HeldFile file(path, GetLinkRule(files_));
  struct statvfs found;
  const Status status =
      Status::FromSystemResult(file && fstatvfs(file.GetDescriptor(), &found) == 0);
  if (!status) return done(status, std::nullopt);
  // The block counts are in units of the fragment size, not of the block size: 1000 blocks with a
  // fragment size of 4096 are 4,096,000 bytes. The free blocks include those reserved for
  // privileged users, the available ones don't.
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

bool UsesClientMode(const SSH2::SftpAttrib& attributes, const IClientSession& session) {
  // The setting affects protocol versions up to 3 only. A client with version 4 keeps its mode
  // even when the setting is on.
  const bool isIgnored =
      attributes.version <= 3 && session.GetConfig()->SFTPIgnoreCreatePermissions;
  return attributes.Has(SSH2::sftp_attr::kPermissions) && !isIgnored;
}

void VirtualFileSystemUnix::CreateDirectory(const VString& path, const SSH2::SftpAttrib& attributes,
                                            StatusCompletion done) {
  files_.GetSession().SettleUmask();
  // The client's mode keeps the sticky bit but loses the set-ID bits: 02775 becomes 0775. Without
  // a usable mode, 0777 is requested, and mkdirat takes the umask off either one, so that 022
  // leaves 0755.
  const mode_t mode = UsesClientMode(attributes, files_.GetSession())
                          ? attributes.permissions & (S_ISVTX | ACCESSPERMS)
                          : ACCESSPERMS;
  done(OnName(path, [&](int folder, const char* name) { return mkdirat(folder, name, mode); }));
}

void VirtualFileSystemUnix::DeleteDirectory(const VString& path, StatusCompletion done) {
  // With AT_REMOVEDIR, unlinkat acts like rmdir: it fails for a directory that isn't empty and for
  // anything that isn't a directory.
  done(OnName(path,
              [](int folder, const char* name) { return unlinkat(folder, name, AT_REMOVEDIR); }));
}

void VirtualFileSystemUnix::DeleteFile(const VString& path, StatusCompletion done) {
  done(OnName(path, Unlink));
}

// Both names must be held successfully before this is called, as they aren't tested here.
Status VirtualFileSystemUnix::Rename(const HeldName& from, const HeldName& to,
                                     uint32_t flags) const {
  // kNative counts as permission to replace, because the plain system call replaces an existing
  // file.
  const bool replaces = flags & (rename_flag::kOverwrite | rename_flag::kNative);
  const bool mayLink = !files_.GetSession().GetConfig()->UseRenameSystemCall;
  return Status::FromSystemResult(
      (replaces ? ::Rename(from, to) : RenameWithoutReplacing(from, to, mayLink)) == 0);
}

// A missing source is reported before the target is looked at, so its error wins when both are
// bad.
void VirtualFileSystemUnix::Rename(const VString& from, const VString& to, uint32_t flags,
                                   StatusCompletion done) {
  const HeldName oldName(from, GetLinkRule(files_));
  if (!oldName) return done(Status::FromSystemResult(false));
  const HeldName newName(to, GetLinkRule(files_));
  done(newName ? Rename(oldName, newName, flags) : Status::FromSystemResult(false));
}

void VirtualFileSystemUnix::CreateLink(const VString& link, const VString& target, bool symbolic,
                                       StatusCompletion done) {
  // For a hard link, the target is an existing file and has to be held like the new name. It goes
  // first, as the file to link from.
  if (!symbolic) {
    return done(OnNames(
        target, link, [](const HeldName& file, const HeldName& name) { return Link(file, name); }));
  }
  // A symbolic link merely stores its target as text. The target is neither looked up nor held,
  // and it may be missing.
  done(OnName(link, [&](int folder, const char* name) {
    std::string native;
    return ToSystemPath(target, native) ? symlinkat(native.c_str(), folder, name) : -1;
  }));
}

// ---- Copies. ----

Status VirtualFileSystemUnix::CopyFile(const VString& from, const VString& to, bool overwrite,
                                       const SSH2::SftpAttrib& attributes) const {
  files_.GetSession().SettleUmask();
  std::string nativeFrom, nativeTo;
  VFile source;
  struct stat original;
  source.SetOpenFunction(GetOpenFunction(GetLinkRule(files_)));
  // The steps build on each other, and the first failure ends the chain. Only regular files pass,
  // since reading from a pipe or a device might never end. The target's name comes later, so a bad
  // source leaves it untouched.
  if (!ToSystemPath(from, nativeFrom) || !ToSystemPath(to, nativeTo) ||
      !source.Open(nativeFrom.c_str(), kReadData, FileDisposition::OpenExisting) ||
      !IsRegularFile(source) || !source.GetStatus(&original)) {
    return Status::FromSystemResult(false);
  }
  const HeldName name(to, GetLinkRule(files_));
  if (!name) return Status::FromSystemResult(false);
  // The copy gets the source's mode, as with cp, unless the client sends one.
  const bool hasMode = attributes.Has(SSH2::sftp_attr::kPermissions);
  const mode_t mode = hasMode ? attributes.permissions : original.st_mode;
  // Only the nine permission bits are passed as the mode, so a source with 04755 yields 0755. The
  // functions in the target refer to local variables here and mustn't be called after this method
  // returns.
  CopyTarget target{name.GetFolder(), name.GetName(), mode & ACCESSPERMS,
                    [&](int file) { return attributes.ApplyToFile(file); }};
  // Without `overwrite`, the target has no function for opening an existing file. With it, the
  // file is opened under the same link rule as the source and isn't created if it is missing.
  if (overwrite) {
    target.openExisting = [&](VFile& existing) {
      existing.SetOpenFunction(GetOpenFunction(GetLinkRule(files_)));
      return existing.Open(nativeTo.c_str(), kWriteData, FileDisposition::OpenExisting);
    };
  }
  return CopyOpenFile(source, original, target, files_.GetSession());
}
