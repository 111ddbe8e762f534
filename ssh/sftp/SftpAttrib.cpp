/*
 * Keeps the flags, values and protocol version of a file's attributes in step. Setting a size,
 * mode or time also raises its flag, and Has goes by flag and version together. Dropping an
 * attribute clears only the flag, so a value means something only while its flag is set. Type and
 * mode overlap, and SetPermissions and SetType can each fill in the other.
 */
#include "ssh/sftp/SftpAttrib.h"

namespace SSH2 {

// ---- Types. ----

SftpFileType SftpFileTypeFromMode(uint32_t mode, uint32_t version) {
  // Before version 5, sockets, devices and pipes have no types of their own.
  const auto sinceVersion5 = [&](SftpFileType type) {
    return version >= 5 ? type : SftpFileType::Special;
  };
  switch (mode & S_IFMT) {
    case S_IFREG:
      return SftpFileType::Regular;
    case S_IFDIR:
      return SftpFileType::Directory;
    case S_IFLNK:
      return SftpFileType::SymbolicLink;
    case S_IFSOCK:
      return sinceVersion5(SftpFileType::Socket);
    case S_IFCHR:
      return sinceVersion5(SftpFileType::CharacterDevice);
    case S_IFBLK:
      return sinceVersion5(SftpFileType::BlockDevice);
    case S_IFIFO:
      return sinceVersion5(SftpFileType::Fifo);
    default:
      return SftpFileType::Unknown;
  }
}

static uint32_t GetTypeBits(SftpFileType type) {
  switch (type) {
    case SftpFileType::Regular:
      return S_IFREG;
    case SftpFileType::Directory:
      return S_IFDIR;
    case SftpFileType::SymbolicLink:
      return S_IFLNK;
    case SftpFileType::Socket:
      return S_IFSOCK;
    case SftpFileType::CharacterDevice:
      return S_IFCHR;
    case SftpFileType::BlockDevice:
      return S_IFBLK;
    case SftpFileType::Fifo:
      return S_IFIFO;
    default:
      return 0;
  }
}

// ---- Times. ----

SftpAttribTime SftpAttribTime::FromFileTime(VFileTime time) {
  const time_t seconds = VFileTimeToTime(time);
  // The rest is in ticks of 100 ns: half a second is 5,000,000 ticks, or 500,000,000 ns.
  return {seconds, static_cast<uint32_t>(time - VTimeToFileTime(seconds)) * 100};
}

VFileTime SftpAttribTime::ToFileTime() const {
  return static_cast<uint64_t>(seconds) * kFileTimeSecond + nanoseconds / 100 + kFileTimeEpoch;
}

// ---- What a record has. ----

static uint32_t GetFirstVersion(uint32_t attribute) {
  switch (attribute) {
    case sftp_attr::kExtended:
      return 3;
    case sftp_attr::kAcl:
      return 4;
    case sftp_attr::kBits:
      return 5;
    case sftp_attr::kAllocationSize:
    case sftp_attr::kTextHint:
    case sftp_attr::kMimeType:
    case sftp_attr::kLinkCount:
    case sftp_attr::kUntranslatedName:
      return 6;
    default:
      return 0;
  }
}

bool SftpAttrib::Has(uint32_t attribute) const {
  // Up to version 3 both times come together.
  if (attribute == sftp_attr::kModifyTime && version <= 3) attribute |= sftp_attr::kAccessTime;
  // For a mask of several attributes one flag is enough, and GetFirstVersion answers 0, so the
  // version doesn't limit it.
  return (flags & attribute) != 0 && version >= GetFirstVersion(attribute);
}

static constexpr uint32_t kAccess =
    sftp_attr::kPermissions | sftp_attr::kUidGid | sftp_attr::kOwnerGroup | sftp_attr::kAcl;

bool SftpAttrib::SetsAccess() const {
  return flags & kAccess;
}

void SftpAttrib::DropAccess() {
  flags &= ~kAccess;
}

void SftpAttrib::SetSize(uint64_t value) {
  flags |= sftp_attr::kSize;
  size = value;
}

void SftpAttrib::SetPermissions(uint32_t mode) {
  flags |= sftp_attr::kPermissions;
  permissions = mode;
  // A mode of 0644 has no type bits and leaves the type unset; 0100644 makes it Regular.
  if (type == SftpFileType::NotSet && mode & S_IFMT) type = SftpFileTypeFromMode(mode, version);
}

void SftpAttrib::SetType(SftpFileType value) {
  type = value;
  if (version > 3) return;
  // DropAccess may have left an old mode here, which must not come back with the flag.
  if (!(flags & sftp_attr::kPermissions)) permissions = 0;
  flags |= sftp_attr::kPermissions;
  // Up to version 3 the type travels in the mode: for a folder, 0644 becomes 040644. Type bits
  // that are already there stay.
  if (!(permissions & S_IFMT)) permissions |= GetTypeBits(value);
}

// None of the four setters of times raises kSubsecondTimes, even for a time with nanoseconds.
void SftpAttrib::SetAccessTime(SftpAttribTime time) {
  flags |= sftp_attr::kAccessTime;
  accessTime = time;
}

void SftpAttrib::SetCreateTime(SftpAttribTime time) {
  flags |= sftp_attr::kCreateTime;
  createTime = time;
}

void SftpAttrib::SetModifyTime(SftpAttribTime time) {
  flags |= sftp_attr::kModifyTime;
  modifyTime = time;
}

void SftpAttrib::SetChangeTime(SftpAttribTime time) {
  flags |= sftp_attr::kChangeTime;
  changeTime = time;
}

}  // namespace SSH2
