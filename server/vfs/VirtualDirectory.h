#pragma once

#include "config/items/VirtualRoot.h"
#include "server/vfs/IVirtualRootBackEnd.h"

// A virtual root as one session has it.
struct VirtualDirectory {
  VUnicodeString name;  // «docs»; "/" for the only root of one who is kept in his home
  VString virtualPath;  // «/docs»
  VString directory;    // its real path, canonical for a local root
  bool isLocal = true;
  VUnknownPointer<IVirtualRootBackEnd> backEnd;
  AccessControlList accessList;
  UserPointer connectAs;  // serves it in place of the session's user; null for none
};

// With the user's name and home in the places that the configuration leaves for them.
VirtualDirectory MakeVirtualDirectory(const VirtualRoot& root, IUser& user);
