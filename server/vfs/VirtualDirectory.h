#pragma once

#include "config/items/VirtualRoot.h"
#include "server/vfs/IVirtualRootBackEnd.h"

// A virtual root as one session has it.
struct VirtualDirectory {
  VUnicodeString name;  // «docs»; "/" for the home of a user who is restricted to it
  VString virtualPath;  // «/docs»
  VString directory;    // its real path, canonical for a local root
  bool isLocal = true;
  VUnknownPointer<IVirtualRootBackEnd> backEnd;
  AccessControlList accessList;
  UserPointer connectAs;  // the account that accesses it; null for the session's user
};

// Expands $USER and $HOME in the configured alias and directory.
VirtualDirectory MakeVirtualDirectory(const VirtualRoot& root, IUser& user);
