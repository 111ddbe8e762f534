#include "config/items/VirtualRoot.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/items/AccessListText.h"

namespace {

using namespace root_right;

constexpr uint32_t kLook = kReadAttributes | kReadLinkAttributes | kReadLink | kCanonicalizePath;
constexpr uint32_t kRead = kLook | kReadFile;
constexpr uint32_t kWrite = kLook | kCreateFile | kWriteFile | kChangeAttributes | kCreateLink;
constexpr uint32_t kList = kLook | kListDirectory | kReadVolumeInformation | kReadFreeSpace;
constexpr uint32_t kCreate = kLook | kCreateDirectory;
constexpr uint32_t kDeleteDir = kLook | kDeleteDirectory;
constexpr uint32_t kDelete = kLook | kDeleteFile;

constexpr RightWord kPermissions[] = {
    {L"read", kRead},
    {L"r", kRead},
    {L"write", kWrite},
    {L"w", kWrite},
    {L"deletefile", kDelete},
    {L"df", kDelete},
    {L"list", kList},
    {L"l", kList},
    {L"create", kCreate},
    {L"c", kCreate},
    {L"deletedir", kDeleteDir},
    {L"dd", kDeleteDir},
    {L"all", kAll},
    {L"allfile", kRead | kWrite | kDelete},
    {L"alldir", kList | kCreate | kDeleteDir},
};

}  // namespace

bool PermissionSetToRights(const VStringArray& permissions, uint32_t& rights) {
  uint32_t all = 0;
  for (const VUnicodeString& permission : permissions) {
    const uint32_t added = FindRights(kPermissions, permission);
    if (added == 0) return false;
    all |= added;
  }
  rights = all;
  return true;
}

bool VirtualRoot::IsUnrestricted() const {
  return protocol == Protocol::Local && alias.IsEmpty() && directory.IsEmpty();
}

VUnicodeString VirtualRoot::GetDisplayName() const {
  const VUnicodeString server =
      remote.port == 22 ? remote.host : FormatHostPort(remote.host.c_str(), remote.port);
  return L"sftp://" + server + L"/" + remote.directory;
}

std::vector<AccessControlList*> GetAccessLists(VirtualRootArray& roots) {
  std::vector<AccessControlList*> lists;
  for (VirtualRoot& root : roots) lists.push_back(&root.accessList);
  return lists;
}

VString VirtualRoot::Remote::Describe(const VString& path) const {
  return VUnicodeToUTF8(host) + VString(":" + std::to_string(port) + ":") + path;
}
