#include "server/users/KeyFolderPlace.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <sstream>
#include <string>

#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/ServerConfig.h"
#include "server/users/UserPaths.h"

// The length of the path up to and including the first folder that has the user's name. The
// administrator has made these folders, and they may be links. The user may have made those below.
static size_t GetTrustedLength(const VUnicodeString& folder, IUser& user) {
  const auto config = GetServerConfig();
  VUnicodeString home = config->UserDatabaseHomeDirectory;
  if (home.IsEmpty()) home = user.GetHomeDirectory(/*create=*/false);
  // With "$USER" for the user's name, the path shows where the name stands.
  const VUnicodeString pattern = ExpandUserPath(config->PublicKeyFolder, L"$USER", home);
  const size_t name = pattern.find(L"$USER");  // npos if all users share the folder
  return name == pattern.npos ? folder.length()
                              : std::min(folder.find(L'/', name), folder.length());
}

static int OpenFolder(int parent, const std::string& name, int flags) {
  return openat(parent, name.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC | flags);
}

bool KeyFolderPlace::Open(const VUnicodeString& folder, IUser& user, bool makes) {
  const VSecurityAttributes forOwner(0700);
  path_ = folder;
  if (!user.IsInternalUser()) return !makes || CreateDirectoryTree(folder.c_str(), &forOwner);

  const size_t trusted = GetTrustedLength(folder, user);
  std::string start, rest;
  if (!VFileNameToNative(folder.Left(trusted), start) ||
      !VFileNameToNative(folder.c_str() + trusted, rest) ||
      (makes && !CreateDirectoryTree(start.c_str(), &forOwner))) {
    return false;
  }
  folder_.AttachDescriptor(OpenFolder(AT_FDCWD, start, 0));
  std::istringstream names(rest);
  for (std::string name; folder_.IsOpen() && std::getline(names, name, '/');) {
    if (name.empty()) continue;
    const int parent = folder_.GetDescriptor();
    if (makes && mkdirat(parent, name.c_str(), 0700) != 0 && errno != EEXIST) return false;
    const int next = OpenFolder(parent, name, O_NOFOLLOW);
    const int error = errno;
    folder_.Close();
    folder_.AttachDescriptor(next);
    errno = error;
  }
  path_ = VUnicodeString(L"/proc/self/fd/") + std::to_wstring(folder_.GetDescriptor()).c_str();
  return folder_.IsOpen();
}

VUnicodeString KeyFolderPlace::GetPath(const VUnicodeString& name) const {
  return VCombinePath(path_, name);
}
