// The form in which attributes travel. Each version of the protocol has its own.

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/NumberText.h"
#include "ssh/sftp/SftpAttrib.h"
#include "ssh/sftp/SftpNames.h"

namespace SSH2 {

// ---- Writing. ----

// Up to version 3, accounts are sent as numbers. Returns kNoId for a name that isn't a number, as
// names aren't looked up.
static uint32_t GetNumericId(const VUnicodeString& name) {
  uint32_t id;
  return VParseUInt32(SftpLocalName(name).c_str(), &id) ? id : kNoId;
}

void SftpAttrib::EncodeVersion3(SSHPacket& packet, uint32_t attributes) const {
  constexpr uint32_t kDefined = 0xFFFF0000 | sftp_attr::kSize | sftp_attr::kUidGid |
                                sftp_attr::kPermissions | sftp_attr::kAccessTime;
  uint32_t sent = flags & attributes & kDefined;
  if (version < 3) sent &= ~sftp_attr::kExtended;

  uint32_t sentUid = uid, sentGid = gid;
  if (flags & sftp_attr::kOwnerGroup && !(flags & sftp_attr::kUidGid)) {
    sentUid = GetNumericId(owner);
    sentGid = GetNumericId(group);
    if (sentUid != kNoId || sentGid != kNoId) sent |= sftp_attr::kUidGid;
  }
  // The two times only come together.
  const bool hasAccess = flags & sftp_attr::kAccessTime;
  const bool hasModify = flags & sftp_attr::kModifyTime;
  if (hasModify && !hasAccess) sent |= sftp_attr::kAccessTime;

  packet.PutUInt32(sent);
  if (sent & sftp_attr::kSize) packet.PutUInt64(size);
  if (sent & sftp_attr::kUidGid) {
    packet.PutUInt32(sentUid);
    packet.PutUInt32(sentGid);
  }
  if (sent & sftp_attr::kPermissions) packet.PutUInt32(permissions & 0xFFFF);
  if (sent & sftp_attr::kAccessTime) {
    packet.PutUInt32(static_cast<uint32_t>((hasAccess ? accessTime : modifyTime).seconds));
    packet.PutUInt32(static_cast<uint32_t>((hasModify ? modifyTime : accessTime).seconds));
  }
  if (sent & sftp_attr::kExtended) PutExtended(packet);
}

void SftpAttrib::Encode(SSHPacket& packet, uint32_t attributes, uint32_t bitsMask) const {
  if (version <= 3) return EncodeVersion3(packet, attributes);

  const uint32_t defined = version == 4 ? 0xFFFF01FF : version == 5 ? 0xFFFF03FF : UINT32_MAX;
  const uint32_t sent = flags & attributes & defined & ~sftp_attr::kUidGid;
  const auto putTime = [&](uint32_t attribute, const SftpAttribTime& time) {
    if (!(sent & attribute)) return;
    packet.PutUInt64(static_cast<uint64_t>(time.seconds));
    if (sent & sftp_attr::kSubsecondTimes) packet.PutUInt32(time.nanoseconds);
  };

  packet.PutUInt32(sent);
  const SftpFileType sentType = type == SftpFileType::NotSet ? SftpFileType::Unknown : type;
  packet.PutByte(static_cast<uint8_t>(sentType));
  if (sent & sftp_attr::kSize) packet.PutUInt64(size);
  if (sent & sftp_attr::kAllocationSize) packet.PutUInt64(allocationSize);
  if (sent & sftp_attr::kOwnerGroup) {
    packet.PutUTF8String(owner.c_str());
    packet.PutUTF8String(group.c_str());
  }
  if (sent & sftp_attr::kPermissions) packet.PutUInt32(permissions & 07777);
  putTime(sftp_attr::kAccessTime, accessTime);
  putTime(sftp_attr::kCreateTime, createTime);
  putTime(sftp_attr::kModifyTime, modifyTime);
  putTime(sftp_attr::kChangeTime, changeTime);
  if (sent & sftp_attr::kAcl) PutAcl(packet);
  if (sent & sftp_attr::kBits) {
    packet.PutUInt32(bits & bitsMask);
    if (version >= 6) packet.PutUInt32(validBits);
  }
  if (sent & sftp_attr::kTextHint) packet.PutByte(textHint);
  if (sent & sftp_attr::kMimeType) packet.PutString(mimeType);
  if (sent & sftp_attr::kLinkCount) packet.PutUInt32(linkCount);
  if (sent & sftp_attr::kUntranslatedName) packet.PutString(untranslatedName);
  if (sent & sftp_attr::kExtended) PutExtended(packet);
}

void SftpAttrib::PutAcl(SSHPacket& packet) const {
  SSHPacket list;
  if (version >= 6) list.PutUInt32(aclFlags);
  list.PutUInt32(static_cast<uint32_t>(acl.size()));
  for (const SftpAce& entry : acl) {
    list.PutUInt32(entry.type);
    list.PutUInt32(entry.flag);
    list.PutUInt32(entry.mask);
    list.PutUTF8String(entry.who.c_str());
  }
  packet.PutPacket(list);
}

void SftpAttrib::PutExtended(SSHPacket& packet) const {
  packet.PutUInt32(static_cast<uint32_t>(extended.size()));
  for (const SftpExtendedPair& pair : extended) {
    packet.PutString(pair.name);
    packet.PutString(SSHPacket::Bytes(pair.data));
  }
}

// ---- Reading. ----

bool SftpAttrib::Decode(SSHPacket& packet) {
  const SSHPacketNoThrowScope noThrow(packet);
  const auto has = [&](uint32_t attribute) { return (flags & attribute) != 0; };

  if (!packet.GetUInt32(&flags)) return false;
  uint8_t typeByte = static_cast<uint8_t>(SftpFileType::Unknown);
  if (version >= 4 && !packet.GetByte(&typeByte)) return false;
  type = static_cast<SftpFileType>(typeByte);

  if (has(sftp_attr::kSize) && !packet.GetUInt64(&size)) return false;
  if (version >= 5 && has(sftp_attr::kAllocationSize) && !packet.GetUInt64(&allocationSize)) {
    return false;
  }
  if (version <= 3 && has(sftp_attr::kUidGid) &&
      !(packet.GetUInt32(&uid) && packet.GetUInt32(&gid))) {
    return false;
  }
  if (version >= 4 && has(sftp_attr::kOwnerGroup) &&
      !(packet.GetUTF8String(owner, false) && packet.GetUTF8String(group, false))) {
    return false;
  }
  if (has(sftp_attr::kPermissions)) {
    if (!packet.GetUInt32(&permissions)) return false;
    permissions &= 0xFFFF;
    if (version <= 3) type = SftpFileTypeFromMode(permissions, version);
  }
  if (!GetTimes(packet)) return false;
  if (version >= 4 && has(sftp_attr::kAcl) && !GetAcl(packet)) return false;

  if (has(sftp_attr::kBits)) {
    if (!packet.GetUInt32(&bits)) return false;
    validBits = UINT32_MAX;
    if (version >= 6 && !packet.GetUInt32(&validBits)) return false;
    bits &= validBits;
  }
  if (version >= 6) {
    if (has(sftp_attr::kTextHint) && !packet.GetByte(&textHint)) return false;
    if (has(sftp_attr::kMimeType) && !packet.GetString(mimeType)) return false;
    if (has(sftp_attr::kLinkCount) && !packet.GetUInt32(&linkCount)) return false;
    if (has(sftp_attr::kUntranslatedName) && !packet.GetString(untranslatedName)) return false;
  }
  return version < 3 || !has(sftp_attr::kExtended) || GetExtended(packet);
}

bool SftpAttrib::GetTimes(SSHPacket& packet) {
  accessTime = createTime = modifyTime = changeTime = {};
  if (version <= 3) {
    flags &= ~sftp_attr::kModifyTime;
    if (!(flags & sftp_attr::kAccessTime)) return true;
    flags |= sftp_attr::kModifyTime;
    uint32_t access, modify;
    if (!packet.GetUInt32(&access) || !packet.GetUInt32(&modify)) return false;
    accessTime.seconds = access;
    modifyTime.seconds = modify;
    return true;
  }
  const auto get = [&](uint32_t attribute, SftpAttribTime& time) {
    if (!(flags & attribute)) return true;
    uint64_t seconds;
    if (!packet.GetUInt64(&seconds)) return false;
    time.seconds = static_cast<int64_t>(seconds);
    return !(flags & sftp_attr::kSubsecondTimes) || packet.GetUInt32(&time.nanoseconds);
  };
  return get(sftp_attr::kAccessTime, accessTime) && get(sftp_attr::kCreateTime, createTime) &&
         get(sftp_attr::kModifyTime, modifyTime) && get(sftp_attr::kChangeTime, changeTime);
}

// Counts come from the peer, so nothing is reserved for them, and the first entry that isn't there
// ends the reading.
bool SftpAttrib::GetAcl(SSHPacket& packet) {
  constexpr uint32_t kAccessEntries = 0x3, kAuditEntries = 0x10;
  acl.clear();
  SSHPacket list;
  if (!packet.GetSubPacket(list)) return false;
  const SSHPacketNoThrowScope noThrow(list);
  aclFlags = 0;
  if (version >= 6 && !list.GetUInt32(&aclFlags)) return false;
  uint32_t count;
  if (!list.GetUInt32(&count)) return false;
  for (; count > 0; --count) {
    SftpAce entry;
    if (!list.GetUInt32(&entry.type) || !list.GetUInt32(&entry.flag) ||
        !list.GetUInt32(&entry.mask) || !list.GetUTF8String(entry.who, false)) {
      return false;
    }
    // Before version 6 the entries say what the list is for: permissions, or records and alarms.
    if (version < 6 && entry.type <= 3)
      aclFlags |= entry.type <= 1 ? kAccessEntries : kAuditEntries;
    acl.push_back(std::move(entry));
  }
  return true;
}

bool SftpAttrib::GetExtended(SSHPacket& packet) {
  extended.clear();
  uint32_t count;
  if (!packet.GetUInt32(&count)) return false;
  for (; count > 0; --count) {
    SftpExtendedPair pair;
    SSHPacket::Bytes data;
    if (!packet.GetString(pair.name) || !packet.GetStringInPlace(&data)) return false;
    pair.data.assign(data.begin(), data.end());
    extended.push_back(std::move(pair));
  }
  return true;
}

}  // namespace SSH2
