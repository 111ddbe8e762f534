#pragma once

#include <optional>
#include <vector>

#include "ssh/packet/SSHPacket.h"

namespace SSH2 {

struct DefaultFsAttributes {
  uint32_t flags = 0;
  VUnicodeString invalidCharacters;
  std::vector<VUnicodeString> reservedNames;
};

// What an SFTP server has said about itself, in its VERSION and in answers to the first requests.
struct SftpServerInfo {
  // Takes one extension pair of VERSION. If the pair is cut short, the fields before that are kept.
  void ReadExtension(const VString& name, SSHPacket& data, IDebugOutput& trace);
  void ReadRoots(SSHPacket& data);
  // Called once the version is settled. Assumes what all servers of that version can do, unless the
  // server has said otherwise.
  void TakeDefaults(uint32_t version);

  bool IsExtensionSupported(std::string_view name) const;

  enum class Record { None, Supported, Supported2 };
  Record record = Record::None;  // the extension that the next fields are from
  uint32_t attributeMask = 0, attributeBits = 0;
  uint32_t openFlags = 0, accessMask = 0;
  uint32_t maxReadSize = 0, maxWriteSize = 0;  // 0: unknown
  uint16_t openBlockVector = 0, blockVector = 0;
  std::vector<VString> extensions, attributeExtensions;

  VUnicodeString vendorName, productName, productVersion;
  uint64_t productBuild = 0;
  VString newline = "\n";
  VString versions;  // that may be selected, joined by ","
  struct Root {
    VUnicodeString name;
    uint8_t flags = 0;
  };
  std::vector<Root> roots;
  std::optional<DefaultFsAttributes> defaultFsAttributes;
  bool hasPosixRename = false, hasLimits = false, hasHardLink = false, hasStatVfs = false;
  bool hasSync = false;
  // The order of the paths in SYMLINK: the drafts have the link first, and OpenSSH its target.
  enum class SymlinkOrder { Unknown, TargetFirst, LinkFirst };
  SymlinkOrder symlinkOrder = SymlinkOrder::Unknown;
};

// The entry of a server's "versions" list to ask for.
struct SftpVersionChoice {
  VString entry;  // empty: none
  uint32_t version;
};
// If `requested` is a number, it is also the `maximum`.
SftpVersionChoice ChooseSftpVersion(const VString& list, const VString& requested, uint32_t current,
                                    uint32_t maximum);

}  // namespace SSH2
