#pragma once

#include <sys/stat.h>

#include <vector>

#include "Library/VUtils/system/VSecurityAttributes.h"
#include "Library/VUtils/system/VTime.h"
#include "Library/VUtils/text/VStringArray.h"
#include "ssh/packet/SSHPacket.h"
#include "ssh/sftp/SftpNames.h"

namespace SSH2 {

// The bits by which a record says on the wire which attributes it has.
namespace sftp_attr {
enum : uint32_t {
  kSize = 0x1,
  kUidGid = 0x2,  // version 3
  kPermissions = 0x4,
  kAccessTime = 0x8,
  kCreateTime = 0x10,
  kModifyTime = 0x20,
  kAcl = 0x40,
  kOwnerGroup = 0x80,
  kSubsecondTimes = 0x100,
  kBits = 0x200,
  kAllocationSize = 0x400,
  kTextHint = 0x800,
  kMimeType = 0x1000,
  kLinkCount = 0x2000,
  kUntranslatedName = 0x4000,
  kChangeTime = 0x8000,
  kExtended = 0x80000000,
};
}  // namespace sftp_attr

enum class SftpFileType : uint8_t {
  NotSet = 0,
  Regular = 1,
  Directory = 2,
  SymbolicLink = 3,
  Special = 4,
  Unknown = 5,
  Socket = 6,
  CharacterDevice = 7,
  BlockDevice = 8,
  Fifo = 9,
};
SftpFileType SftpFileTypeFromMode(uint32_t mode, uint32_t version);

struct SftpAttribTime {
  int64_t seconds = 0;  // since 1970
  uint32_t nanoseconds = 0;

  static SftpAttribTime FromFileTime(VFileTime time);
  VFileTime ToFileTime() const;  // no program calls this yet
  bool operator==(const SftpAttribTime&) const = default;
};

struct SftpAce {
  uint32_t type = 0, flag = 0, mask = 0;
  VUnicodeString who;
};

struct SftpExtendedPair {
  VString name;
  std::vector<uint8_t> data;
};

// The attributes of a file as SFTP knows them, in any version of the protocol up to 6.
class SftpAttrib {
 public:
  static constexpr uint32_t kLatestVersion = 6;  // which has all attributes

  explicit SftpAttrib(uint32_t version = kLatestVersion) : version(version) {}

  bool Has(uint32_t attribute) const;  // and this version can carry it
  bool SetsAccess() const;             // mode, owner, group or access list
  void DropAccess();

  void SetSize(uint64_t value);
  void DropSize() { flags &= ~sftp_attr::kSize; }
  void SetPermissions(uint32_t mode);  // and the type, when it isn't set
  void SetType(SftpFileType value);    // in version 3 also the mode's type bits
  void SetAccessTime(SftpAttribTime time);
  void SetCreateTime(SftpAttribTime time);  // no program calls this yet
  void SetModifyTime(SftpAttribTime time);
  void SetChangeTime(SftpAttribTime time);

  // ---- On the wire. ----
  // False for a truncated record; the contents are then undefined.
  [[nodiscard]] bool Decode(SSHPacket& packet);
  // Leaves out what the version lacks, and what isn't in the masks. A client passes the masks of
  // what its server supports.
  void Encode(SSHPacket& packet, uint32_t attributes = UINT32_MAX,
              uint32_t bitsMask = UINT32_MAX) const;

  // ---- Files. ----
  void FromStat(const struct stat& status);
  bool FromFileDescriptor(int fd);
  // Fills `security`: takes the mode, and looks up the accounts that owner and group name. If one
  // can't be found, adds its name to `unknown` and returns false, with the reason in the last
  // error.
  bool ToSecurityAttributes(VStringArray* unknown = nullptr);
  // Sets a file's size, times, permissions, owner and group, as far as the record has them. Owner
  // and group come from `security`, or from `uid` and `gid` if the record has only numbers. False
  // with the first failure in the last error. Up to version 4, the remaining changes are then made
  // all the same. In later ones they aren't, and a record with attributes that can't be set changes
  // nothing.
  bool ApplyToFile(int fd) const;
  bool ApplyToFile(const char* nativePath) const;

  uint32_t version;
  uint32_t flags = 0;  // of sftp_attr
  SftpFileType type = SftpFileType::NotSet;
  uint64_t size = 0;
  uint64_t allocationSize = 0;
  uint32_t uid = 0, gid = 0;
  uint32_t permissions = 0;
  SftpAttribTime accessTime, createTime, modifyTime, changeTime;
  VUnicodeString owner, group;  // «ann@localhost»
  std::vector<SftpAce> acl;
  uint32_t aclFlags = 0;
  uint32_t bits = 0, validBits = 0;  // hidden, read-only and the like; which of them are known
  uint8_t textHint = 0;
  VString mimeType;
  uint32_t linkCount = 0;
  VString untranslatedName;
  std::vector<SftpExtendedPair> extended;
  VSecurityAttributes security;  // in the system's form; see ToSecurityAttributes

 private:
  void EncodeVersion3(SSHPacket& packet, uint32_t attributes) const;
  void PutAcl(SSHPacket& packet) const;
  void PutExtended(SSHPacket& packet) const;
  bool GetTimes(SSHPacket& packet);
  bool GetAcl(SSHPacket& packet);
  bool GetExtended(SSHPacket& packet);
};

// What is known about a file system, as statvfs has it.
struct vfstat {
  uint64_t blockSize = 0, fragmentSize = 0;
  uint64_t blocks = 0, freeBlocks = 0, availableBlocks = 0;
  uint64_t files = 0, freeFiles = 0, availableFiles = 0;
  uint64_t fileSystemId = 0, flags = 0, maximumNameLength = 0;
};

}  // namespace SSH2
