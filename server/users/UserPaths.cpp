#include "server/users/UserPaths.h"

#include "config/ServerConfig.h"

VUnicodeString ExpandUserPath(const VUnicodeString& path, IUser& user) {
  return ExpandUserPath(path, user.GetUserName(), user.GetHomeDirectory(/*create=*/true));
}

VUnicodeString ExpandUserPath(const VUnicodeString& path, const VUnicodeString& name,
                              const VUnicodeString& home) {
  VUnicodeString expanded = path;
  ReplaceToken(expanded, L"$HOME", home.c_str(), /*caseSensitive=*/false);
  ReplaceToken(expanded, L"$USER", name.c_str(), /*caseSensitive=*/false);
  return expanded;
}

bool IsPersonalPath(const VUnicodeString& path) {
  const auto expand = [&](const wchar_t* name) {
    VUnicodeString home = GetServerConfig()->UserDatabaseHomeDirectory;
    ReplaceToken(home, L"$USER", name, /*caseSensitive=*/false);
    return ExpandUserPath(path, name, home);
  };
  return expand(L"one") != expand(L"another");
}

bool SharesKeyFolder(const IUser& user) {
  return user.IsInternalUser() && !IsPersonalPath(GetServerConfig()->PublicKeyFolder);
}

void ExpandVirtualRootPaths(IUser& user, VUnicodeString& name, VUnicodeString& directory) {
  directory = ExpandUserPath(directory, user);
  ReplaceToken(name, L"$USER", user.GetUserName().c_str(), /*caseSensitive=*/false);
}
