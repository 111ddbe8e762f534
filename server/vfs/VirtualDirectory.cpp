/*
 * Turns a configured root into the form that one session uses, and makes back ends for remote
 * roots through a factory set beforehand. MakeVirtualDirectory opens nothing and leaves `backEnd`
 * empty for its caller to fill.
 */
#include "server/vfs/VirtualDirectory.h"

#include "Library/VUtils/text/Encoding.h"
#include "server/users/UserPaths.h"

VirtualDirectory MakeVirtualDirectory(const VirtualRoot& root, IUser& user) {
  const bool isLocal = root.protocol == VirtualRoot::Protocol::Local;
  // These are copies because the expansion changes them in place, while `configuredDirectory`
  // below keeps the unexpanded text.
  VUnicodeString name = root.alias;
  VUnicodeString directory = isLocal ? root.directory : root.remote.directory;
  ExpandVirtualRootPaths(user, name, directory);

  VirtualDirectory made;
  made.virtualPath = VUnicodeToUTF8(L"/" + name);
  // An empty alias yields "/" both as name and as virtual path.
  made.name = name.IsEmpty() ? L"/" : name;
  made.directory = VUnicodeToUTF8(directory);
  made.isLocal = isLocal;
  made.configuredDirectory = isLocal ? root.directory : root.remote.directory;
  if (!isLocal) {
    made.remote = root.remote;
    made.directory.Replace('\\', '/');
    if (made.directory.IsEmpty()) made.directory = ".";
  }
  made.accessList = root.accessList;
  return made;
}

static RemoteBackEndFactory remoteBackEndFactory;

void SetRemoteBackEndFactory(RemoteBackEndFactory factory) {
  remoteBackEndFactory = std::move(factory);
}

VUnknownPointer<IVirtualRootBackEnd> CreateRemoteBackEnd(VirtualFileSystem& files,
                                                         const VirtualDirectory& root) {
  // Calling an empty std::function throws, so the factory must be set before the first remote root
  // is made.
  return remoteBackEndFactory(files, root);
}
