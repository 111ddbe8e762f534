#include "server/users/UserPaths.h"

#include "config/ServerConfig.h"

VUnicodeString ExpandUserPath(const VUnicodeString& path, IUser& user) {
  return ExpandUserPath(path, user.GetUserName(), user.GetHomeDirectory(/*create=*/true));
}

VUnicodeString ExpandUserPath(const VUnicodeString& path, const VUnicodeString& name,
                              const VUnicodeString& home) {
  VUnicodeString searched = path, expanded = path;
  searched.MakeUpper();
  const size_t nameAt = searched.find(L"$USER"), homeAt = searched.find(L"$HOME");
  const auto insert = [&expanded](const wchar_t* variable, const VUnicodeString& value, size_t at) {
    if (at == VUnicodeString::npos) return;
    ReplaceToken(expanded, variable, value.c_str(), /*caseSensitive=*/false, at);
  };
  // Begins with the last variable, as a user may be called «$HOME».
  if (nameAt < homeAt) insert(L"$HOME", home, homeAt);
  insert(L"$USER", name, nameAt);
  if (nameAt > homeAt) insert(L"$HOME", home, homeAt);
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
