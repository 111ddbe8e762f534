#pragma once

#include "config/items/VirtualRoot.h"
#include "server/vfs/IVirtualRootBackEnd.h"

// A virtual root as one session has it.
struct VirtualDirectory {
  VUnicodeString name;  // «docs»; "/" for the home of a user who is restricted to it
  VString virtualPath;  // «/docs»
  VString directory;    // its real path, canonical for a local root
  VUnicodeString configuredDirectory;  // «/srv/$USER»
  bool isLocal = true;
  // The root couldn't be opened when the session began, for instance because its disk isn't
  // mounted. It is still listed, but all requests in it fail: a program that mirrors the roots
  // would take a missing one for deleted.
  bool isUnavailable = false;
  VirtualRoot::Remote remote;  // how a remote root is reached
  VUnknownPointer<IVirtualRootBackEnd> backEnd;
  AccessControlList accessList;
};

// Expands $USER in the configured alias, and $USER and $HOME in the directory.
VirtualDirectory MakeVirtualDirectory(const VirtualRoot& root, IUser& user);

// Makes the back ends of remote roots, which connect when they are first used. A daemon sets it at
// its start.
using RemoteBackEndFactory = std::function<VUnknownPointer<IVirtualRootBackEnd>(
    VirtualFileSystem&, const VirtualDirectory&)>;
void SetRemoteBackEndFactory(RemoteBackEndFactory factory);
VUnknownPointer<IVirtualRootBackEnd> CreateRemoteBackEnd(VirtualFileSystem& files,
                                                         const VirtualDirectory& root);
