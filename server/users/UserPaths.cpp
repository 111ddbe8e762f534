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
  // The last one first: a user may be called «$HOME».
  if (nameAt < homeAt) insert(L"$HOME", home, homeAt);
  insert(L"$USER", name, nameAt);
  if (nameAt > homeAt) insert(L"$HOME", home, homeAt);
  return expanded;
}

static VUnicodeString ExpandFor(const wchar_t* name, const VUnicodeString& path) {
  VUnicodeString home = GetServerConfig()->UserDatabaseHomeDirectory;
  ReplaceToken(home, L"$USER", name, /*caseSensitive=*/false);
  return ExpandUserPath(path, name, home);
}

bool IsPersonalPath(const VUnicodeString& path) {
  return ExpandFor(L"one", path) != ExpandFor(L"another", path);
}

VUnicodeString FindFolderOfAll(const VUnicodeString& path) {
  constexpr wchar_t kAnybody[] = L"\1";  // which no path holds
  const VUnicodeString expanded = ExpandFor(kAnybody, path);
  const size_t name = expanded.find(kAnybody);
  if (name == VUnicodeString::npos) return L"";
  const size_t end = std::wstring_view(expanded).rfind(L'/', name);
  if (end == 0) return L"/";
  return end == VUnicodeString::npos ? VUnicodeString() : expanded.Left(end);
}

bool SharesKeyFolder(const IUser& user) {
  return user.IsInternalUser() && !IsPersonalPath(GetServerConfig()->PublicKeyFolder);
}

void ExpandVirtualRootPaths(IUser& user, VUnicodeString& name, VUnicodeString& directory) {
  directory = ExpandUserPath(directory, user);
  ReplaceToken(name, L"$USER", user.GetUserName().c_str(), /*caseSensitive=*/false);
}
