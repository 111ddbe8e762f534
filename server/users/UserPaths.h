#pragma once

#include "server/interfaces/IUser.h"

// Replaces the first "$USER" and the first "$HOME" of a configured path, in upper or lower case, by
// the user's name and home. With `user`, a home that is missing is created.
VUnicodeString ExpandUserPath(const VUnicodeString& path, IUser& user);
VUnicodeString ExpandUserPath(const VUnicodeString& path, const VUnicodeString& name,
                              const VUnicodeString& home);
// Whether ExpandUserPath gives every internal user a different path.
bool IsPersonalPath(const VUnicodeString& path);
// Whether the user is an internal one, and all internal users have the same "Public Key Folder". A
// key there logs in as each of them, and perhaps as their Unix account.
bool SharesKeyFolder(const IUser& user);
// Expands the directory of a virtual root, and "$USER" in its name.
void ExpandVirtualRootPaths(IUser& user, VUnicodeString& name, VUnicodeString& directory);
