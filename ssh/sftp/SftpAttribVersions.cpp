#include "ssh/sftp/SftpAttribVersions.h"

#include "Library/VUtils/text/NumberText.h"

namespace SSH2 {

using namespace sftp_attr;

// The accounts are another machine's: none is looked up here.
static void NameAccountsByNumber(SftpAttrib& attributes) {
  if (!attributes.Has(kUidGid) || attributes.Has(kOwnerGroup)) return;
  attributes.flags |= kOwnerGroup;
  if (attributes.uid != UINT32_MAX) attributes.owner.FormatMessage(L"%1!u!@{UID}", attributes.uid);
  if (attributes.gid != UINT32_MAX) attributes.group.FormatMessage(L"%1!u!@{GID}", attributes.gid);
}

static bool FitsVersion3(const SftpAttrib& attributes) {
  const auto isNumber = [](const VUnicodeString& name) {
    uint32_t id;
    return name.IsEmpty() || VParseUInt32(SftpLocalName(name).c_str(), &id);
  };
  if (attributes.Has(kAccessTime) && !attributes.Has(kModifyTime)) return false;
  return !attributes.Has(kOwnerGroup) || (isNumber(attributes.owner) && isNumber(attributes.group));
}

bool ConvertForServer(SftpAttrib& attributes, uint32_t version) {
  if (attributes.version > 3 && version <= 3 && !FitsVersion3(attributes)) return false;
  if (attributes.version <= 3 && version > 3) NameAccountsByNumber(attributes);
  attributes.version = version;
  return true;
}

SftpAttrib ConvertFromServer(SftpAttrib attributes, uint32_t version) {
  constexpr uint32_t kStandardAttributes = 0xFFFF;
  attributes.flags &= kStandardAttributes;
  // A hostile server may have sent thousands of pairs, and clear() would keep their memory.
  attributes.extended = std::vector<SftpExtendedPair>();
  if (attributes.version <= 3) NameAccountsByNumber(attributes);

  // Only version 3 sends the type within the mode, but listings of all versions look for it there.
  const bool isKnown = attributes.type != SftpFileType::Unknown;
  if (isKnown && (version <= 3 || attributes.Has(kPermissions))) {
    attributes.version = 3;
    attributes.SetType(attributes.type);
    if (attributes.permissions & S_IFMT) {
      attributes.type = SftpFileTypeFromMode(attributes.permissions, version);
    }
  }
  attributes.version = version;
  return attributes;
}

}  // namespace SSH2
