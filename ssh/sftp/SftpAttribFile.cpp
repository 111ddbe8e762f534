// From files into attributes, and back.

#include <fcntl.h>
#include <unistd.h>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/Retry.h"
#include "ssh/sftp/SftpAttrib.h"
#include "ssh/sftp/SftpMessages.h"

namespace SSH2 {

void SftpAttrib::FromStat(const struct stat& status) {
  flags = sftp_attr::kSize | sftp_attr::kAllocationSize | sftp_attr::kLinkCount |
          sftp_attr::kOwnerGroup | sftp_attr::kPermissions;
  size = static_cast<uint64_t>(status.st_size);
  allocationSize = static_cast<uint64_t>(status.st_blocks) * 512;
  linkCount = static_cast<uint32_t>(status.st_nlink);
  owner = SftpNameFromId(status.st_uid, false);
  group = SftpNameFromId(status.st_gid, true);
  if (version <= 3) {  // its clients go by the numbers: without them chown and chgrp fail
    flags |= sftp_attr::kUidGid;
    uid = status.st_uid;
    gid = status.st_gid;
  }
  permissions = status.st_mode;
  type = SftpFileTypeFromMode(status.st_mode, version);
  SetAccessTime({status.st_atime});
  SetModifyTime({status.st_mtim.tv_sec, static_cast<uint32_t>(status.st_mtim.tv_nsec)});
  SetChangeTime({status.st_ctime});
}

bool SftpAttrib::FromFileDescriptor(int fd) {
  struct stat status;
  if (Retry([&] { return fstat(fd, &status); }) != 0) return false;
  FromStat(status);
  return true;
}

bool SftpAttrib::ToSecurityAttributes(VStringArray* unknown) {
  if (flags & sftp_attr::kPermissions) security.SetMode(permissions);
  if (!(flags & sftp_attr::kOwnerGroup)) return true;

  bool allKnown = true;
  const auto translate = [&](const VUnicodeString& name, bool isGroup) {
    uint32_t id;
    if (!SftpIdFromName(name, &id, isGroup)) {
      allKnown = false;
      if (unknown) unknown->Add(name);
    }
    return id;
  };
  security.SetOwner(translate(owner, false));
  security.SetGroup(translate(group, true));
  return allKnown;
}

namespace {

// A file by its descriptor, or by its name when there is none.
struct Target {
  int fd = -1;
  const char* path = nullptr;

  int GetStatus(struct stat& status) const {
    return path ? stat(path, &status) : fstat(fd, &status);
  }
  int SetSize(off_t size) const { return path ? truncate(path, size) : ftruncate(fd, size); }
  int SetTimes(const timespec (&times)[2]) const {
    return path ? utimensat(AT_FDCWD, path, times, 0) : futimens(fd, times);
  }
  int SetMode(mode_t mode) const;
  int SetOwner(uid_t owner, gid_t group) const {
    return path ? chown(path, owner, group) : fchown(fd, owner, group);
  }
};

// A folder may have all bits: sticky keeps its users from deleting each other's files, and setgid
// hands on its group. On a file they would make a program run as its owner or group, so they are
// left out.
int Target::SetMode(mode_t mode) const {
  mode &= ALLPERMS;
  if (mode & ~ACCESSPERMS) {
    struct stat status;
    if (GetStatus(status) != 0) return -1;
    if (!S_ISDIR(status.st_mode)) mode &= ACCESSPERMS;
  }
  return path ? chmod(path, mode) : fchmod(fd, mode);
}

// Runs one step after the other, and remembers the first failure.
class Steps {
 public:
  explicit Steps(bool stopAtFailure) : stopAtFailure_(stopAtFailure) {}

  template <class Call>
  void Run(Call call) {
    if (error_ != 0 && stopAtFailure_) return;
    if (Retry(call) != 0 && error_ == 0) error_ = VGetLastError();
  }
  bool Finish() const {
    VSetLastError(error_);
    return error_ == 0;
  }

 private:
  const bool stopAtFailure_;
  int error_ = 0;
};

bool Apply(const SftpAttrib& record, const Target& file) {
  constexpr uint32_t kApplicable = sftp_attr::kSize | sftp_attr::kUidGid | sftp_attr::kPermissions |
                                   sftp_attr::kAccessTime | sftp_attr::kModifyTime |
                                   sftp_attr::kOwnerGroup | sftp_attr::kSubsecondTimes;
  const bool isStrict = record.version >= 5;
  if (isStrict && record.flags & ~kApplicable) {
    VSetLastError(msg::SftpOperationUnsupported);
    return false;
  }

  Steps steps(isStrict);
  const auto has = [&](uint32_t attribute) { return (record.flags & attribute) != 0; };
  if (has(sftp_attr::kSize)) {
    steps.Run([&] { return file.SetSize(static_cast<off_t>(record.size)); });
  }
  if (has(sftp_attr::kAccessTime | sftp_attr::kModifyTime)) {
    steps.Run([&] {
      // Sets both times even if one is to stay: with UTIME_OMIT, some file systems set neither, and
      // report success.
      struct stat present;
      if (file.GetStatus(present) != 0) return -1;
      const auto choose = [&](uint32_t attribute, const SftpAttribTime& time, timespec before) {
        return has(attribute) ? timespec{time.seconds, 0} : before;
      };
      return file.SetTimes({choose(sftp_attr::kAccessTime, record.accessTime, present.st_atim),
                            choose(sftp_attr::kModifyTime, record.modifyTime, present.st_mtim)});
    });
  }
  if (has(sftp_attr::kPermissions)) {
    steps.Run([&] { return file.SetMode(record.permissions); });
  }
  const bool byName = has(sftp_attr::kOwnerGroup);
  const bool byNumber = !byName && has(sftp_attr::kUidGid);
  const uid_t owner = byName ? record.security.GetOwner() : byNumber ? record.uid : -1;
  const gid_t group = byName ? record.security.GetGroup() : byNumber ? record.gid : -1;
  if (owner != VSecurityAttributes::kKeepOwner || group != VSecurityAttributes::kKeepGroup) {
    steps.Run([&] { return file.SetOwner(owner, group); });
  }
  return steps.Finish();
}

}  // namespace

bool SftpAttrib::ApplyToFile(int fd) const {
  return Apply(*this, {.fd = fd});
}

bool SftpAttrib::ApplyToFile(const char* nativePath) const {
  return Apply(*this, {.path = nativePath});
}

}  // namespace SSH2
