#include "server/vfs/RemoteBackslashes.h"

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/PathSyntax.h"

Status ResolveBackslashes(IVirtualRootBackEnd& server, const VString& directory, VString& path) {
  if (path.find('\\', directory.length()) == path.npos) return {};
  // On a server that takes a backslash for a separator, this is the directory itself. On others no
  // file has such a name.
  const VString probe = VCombinePath(directory, ".\\.");
  SSH2::SftpAttrib attributes;
  const Status found = WaitFor(attributes, [&](auto done) { server.LStat(probe, 0, done); });
  // The path stays in the directory. Only its backslashes become slashes.
  if (found) path = MoveBackslashPath(path, directory, directory);
  return found.GetId() == ENOENT ? Status() : found;
}
