#include "server/users/UserPaths.h"

VUnicodeString ExpandUserPath(const VUnicodeString& path, IUser& user) {
  return ExpandUserPath(path, user.GetUserName(), user.GetHomeDirectory(/*create=*/true));
}

VUnicodeString ExpandUserPath(const VUnicodeString& path, const VUnicodeString& name,
                              const VUnicodeString& home) {
  VUnicodeString expanded = path;
  ReplaceToken(expanded, L"$USER", name.c_str(), /*caseSensitive=*/false);
  ReplaceToken(expanded, L"$HOME", home.c_str(), /*caseSensitive=*/false);
  return expanded;
}

void ExpandVirtualRootPaths(IUser& user, VUnicodeString& name, VUnicodeString& directory) {
  directory = ExpandUserPath(directory, user);
  ReplaceToken(name, L"$USER", user.GetUserName().c_str(), /*caseSensitive=*/false);
}
