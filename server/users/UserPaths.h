#pragma once

#include "server/interfaces/IUser.h"

// Configured paths hold "$USER" and "$HOME", in any case. The first of each is replaced: by the
// user's name and home, which is created if it is missing.
VUnicodeString ExpandUserPath(const VUnicodeString& path, IUser& user);
VUnicodeString ExpandUserPath(const VUnicodeString& path, const VUnicodeString& name,
                              const VUnicodeString& home);
// Whether the path is another one for each internal user.
bool IsPersonalPath(const VUnicodeString& path);
// Whether the user is an internal one, and all internal users have the same "Public Key Folder". A
// key there logs in as each of them, and perhaps as their Unix account.
bool SharesKeyFolder(const IUser& user);
// ExpandUserPath for a virtual root: its name may hold "$USER", its directory both.
void ExpandVirtualRootPaths(IUser& user, VUnicodeString& name, VUnicodeString& directory);
