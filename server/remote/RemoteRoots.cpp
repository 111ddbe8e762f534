/*
 * Makes each remote root's back end an SftpVirtualRootConnection; the factory keeps its own copy
 * of `product`.
 */
#include "server/remote/RemoteRoots.h"

#include "server/remote/SftpVirtualRootConnection.h"

void RegisterRemoteRoots(const VUnicodeString& product) {
  SetRemoteBackEndFactory([product](VirtualFileSystem& files, const VirtualDirectory& root) {
    return MakeObject<SftpVirtualRootConnection>(files, root, product);
  });
}
