#include "ssh/sftp/client/SftpServerInfo.h"

#include <algorithm>

#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/text/NumberText.h"
#include "Library/VUtils/text/Tokenize.h"
#include "ssh/packet/RemoteIdentification.h"

namespace SSH2 {

static VString ReadRest(SSHPacket& data) {
  const SSHPacket::Bytes rest = data.GetUnread();
  return VString(reinterpret_cast<const char*>(rest.data()), rest.size());
}

// Some servers wrap the text in a second string.
static VString ReadText(SSHPacket& data) {
  VString text;
  return data.GetString(text) ? text : ReadRest(data);
}

static bool ReadNames(SSHPacket& data, std::vector<VString>& names) {
  uint32_t count;
  if (!data.GetUInt32(&count)) return false;
  for (VString name; count > 0 && data.GetString(name); --count) names.push_back(name);
  return count == 0;
}

static void ReadCapabilities(SftpServerInfo& info, SftpServerInfo::Record record, SSHPacket& data) {
  constexpr uint32_t kDispositions = 0x7;
  if (record <= info.record) return;
  if (!data.GetUInt32(&info.attributeMask) || !data.GetUInt32(&info.attributeBits) ||
      !data.GetUInt32(&info.openFlags) || !data.GetUInt32(&info.accessMask) ||
      !data.GetUInt32(&info.maxReadSize)) {
    return;
  }
  info.openFlags |= kDispositions;
  info.extensions.clear();
  if (record == SftpServerInfo::Record::Supported) {
    for (VString name; data.GetString(name);) info.extensions.push_back(name);
  } else if (!data.GetUInt16(&info.openBlockVector) || !data.GetUInt16(&info.blockVector) ||
             !ReadNames(data, info.attributeExtensions) || !ReadNames(data, info.extensions)) {
    return;
  }
  info.record = record;
}

static void ReadFsAttributes(DefaultFsAttributes& attributes, SSHPacket& data) {
  uint32_t count;
  if (!data.GetUInt32(&attributes.flags) ||
      !data.GetUTF8String(attributes.invalidCharacters, /*sanitize=*/false) ||
      !data.GetUInt32(&count)) {
    return;
  }
  for (VUnicodeString name; count > 0 && data.GetUTF8String(name, /*sanitize=*/false); --count) {
    attributes.reservedNames.push_back(name);
  }
}

static void ReadVendor(SftpServerInfo& info, SSHPacket& data, IDebugOutput& trace) {
  for (VUnicodeString* text : {&info.vendorName, &info.productName, &info.productVersion}) {
    if (!data.GetUTF8String(*text, /*sanitize=*/true)) return;
  }
  data.GetUInt64(&info.productBuild);
  trace.Trace(kLevelEvents, L"VENDOR-NAME: %1!ls!", info.vendorName);
  trace.Trace(kLevelEvents, L"PRODUCT-NAME: %1!ls!", info.productName);
  trace.Trace(kLevelEvents, L"PRODUCT-VERSION: %1!ls!", info.productVersion);
  trace.Trace(kLevelEvents, L"PRODUCT-BUILD: %1!08x!%2!08x!",
              static_cast<uint32_t>(info.productBuild >> 32),
              static_cast<uint32_t>(info.productBuild));
}

static bool IsFirstVersion(const VString& name, SSHPacket& data, IDebugOutput& trace) {
  const VString version = ReadText(data);
  trace.Trace(kLevelEvents, L"RECV : %1!hs! supported, version %2!hs!", name,
              MakePrintable(version));
  return version == "1";
}

void SftpServerInfo::ReadExtension(const VString& name, SSHPacket& data, IDebugOutput& trace) {
  const SSHPacketNoThrowScope noThrow(data);
  if (name == "newline@" VENDOR_DOMAIN) {
    newline = data.GetRemaining() > sizeof(uint32_t) ? ReadText(data) : ReadRest(data);
    symlinkOrder = SymlinkOrder::TargetFirst;  // as Tervox's own server has it
  } else if (name == "newline") {
    newline = ReadRest(data);
  } else if (name == "fs-roots@" VENDOR_DOMAIN) {
    ReadRoots(data);
  } else if (name == "default-fs-attribs@" VENDOR_DOMAIN) {
    ReadFsAttributes(defaultFsAttributes.emplace(), data);
  } else if (name == "supported") {
    ReadCapabilities(*this, Record::Supported, data);
  } else if (name == "supported2") {
    ReadCapabilities(*this, Record::Supported2, data);
  } else if (name == "vendor-id") {
    ReadVendor(*this, data, trace);
  } else if (name == "versions") {
    versions = ReadText(data);
    trace.Trace(kLevelEvents, L"SERVER-SUPPORTED-VERSIONS: %1!hs!", MakePrintable(versions));
  } else if (name == "posix-rename@openssh.com") {
    hasPosixRename = IsFirstVersion(name, data, trace);
  } else if (name == "limits@openssh.com") {
    hasLimits = IsFirstVersion(name, data, trace);
  } else if (name == "hardlink@openssh.com") {
    hasHardLink = IsFirstVersion(name, data, trace);
  } else if (name == "fsync@openssh.com") {
    hasSync = IsFirstVersion(name, data, trace);
  } else if (name == "statvfs@openssh.com") {
    hasStatVfs = ReadText(data) == "2";
  } else if (name == "symlink-order@rjk.greenend.org.uk") {
    const VString order = ReadText(data);
    symlinkOrder = order == "linkpath-targetpath"   ? SymlinkOrder::LinkFirst
                   : order == "targetpath-linkpath" ? SymlinkOrder::TargetFirst
                                                    : SymlinkOrder::Unknown;
  }
  if (newline.IsEmpty()) newline = "\n";
}

void SftpServerInfo::ReadRoots(SSHPacket& data) {
  const SSHPacketNoThrowScope noThrow(data);
  roots.clear();
  for (Root root; data.GetUTF8String(root.name, /*sanitize=*/false) && !root.name.IsEmpty() &&
                  data.GetByte(&root.flags);) {
    roots.push_back(root);
  }
}

void SftpServerInfo::TakeDefaults(uint32_t version) {
  static constexpr uint32_t kAttributesByVersion[] = {0,          0,          0xF,       0x8000000F,
                                                      0x800001FD, 0x800003FD, 0x8000FFFD};
  constexpr uint32_t kOldOpenFlags = 0x1F, kOpenFlags = 0x3F, kAllAccess = 0x1F01FF;
  if (record == Record::None) {
    attributeMask = kAttributesByVersion[version];
    openFlags = version < 4 ? kOldOpenFlags : kOpenFlags;
    accessMask = kAllAccess;
  } else if (version <= 3) {
    // The records are worded for later versions, which have no numeric owners.
    attributeMask |= kAttributesByVersion[2];
  }
}

bool SftpServerInfo::IsExtensionSupported(std::string_view name) const {
  return std::ranges::any_of(extensions, [name](std::string_view known) { return known == name; });
}

SftpVersionChoice ChooseSftpVersion(const VString& list, const VString& requested, uint32_t current,
                                    uint32_t maximum) {
  constexpr uint32_t kVersionOfDraft = 6;
  SftpVersionChoice choice{{}, current};
  VArray<VString> entries;
  VSplitString(list.c_str(), entries, ',');
  for (const VString& entry : entries) {
    const bool isDraft = entry == "draft-ietf-secsh-filexfer-11@" VENDOR_DOMAIN;
    uint32_t number;
    const bool isNumber = VParseUInt32(entry.c_str(), &number);
    if (!requested.IsEmpty() && entry == requested) {
      return {entry, isNumber ? maximum : isDraft ? kVersionOfDraft : choice.version};
    }
    if (isDraft && choice.version < kVersionOfDraft) choice = {entry, kVersionOfDraft};
    if (isNumber && number > choice.version && number <= maximum) choice = {entry, number};
  }
  return choice;
}

}  // namespace SSH2
