#pragma once

#include "server/interfaces/IUser.h"

// Configured paths hold "$USER" and "$HOME", in any case. The first of each is replaced: by the
// user's name, and by his home, which is made when it is missing.
VUnicodeString ExpandUserPath(const VUnicodeString& path, IUser& user);
VUnicodeString ExpandUserPath(const VUnicodeString& path, const VUnicodeString& name,
                              const VUnicodeString& home);
// Whether it leads each internal user elsewhere.
bool IsPersonalPath(const VUnicodeString& path);
// True for an internal user whose "Public Key Folder" doesn't depend on his name: a key there logs
// in as every internal user, and perhaps as their Unix account.
bool SharesKeyFolder(const IUser& user);
// ExpandUserPath for a virtual root: its name may hold "$USER", its directory both.
void ExpandVirtualRootPaths(IUser& user, VUnicodeString& name, VUnicodeString& directory);
