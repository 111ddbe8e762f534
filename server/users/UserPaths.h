#pragma once

#include "server/interfaces/IUser.h"

// Replaces the first "$USER" and the first "$HOME" of a configured path, in any case, by the user's
// name and home. A home that is missing is created.
VUnicodeString ExpandUserPath(const VUnicodeString& path, IUser& user);
VUnicodeString ExpandUserPath(const VUnicodeString& path, const VUnicodeString& name,
                              const VUnicodeString& home);
// Whether each internal user has an own path if this one is expanded.
bool IsPersonalPath(const VUnicodeString& path);
// Whether the user is an internal one, and all internal users have the same "Public Key Folder". A
// key there logs in as each of them, and perhaps as their Unix account.
bool SharesKeyFolder(const IUser& user);
// Does the same for a virtual root, whose name may only hold "$USER".
void ExpandVirtualRootPaths(IUser& user, VUnicodeString& name, VUnicodeString& directory);
