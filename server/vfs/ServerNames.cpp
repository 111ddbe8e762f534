#include "server/vfs/ServerNames.h"

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/PathSyntax.h"

Status FindNameOnServer(IVirtualRootBackEnd& server, const VString& directory, VString& path) {
  if (path.find('\\', directory.length()) == path.npos) return {};
  // On a server that takes a backslash for a separator, this is the directory itself. On others no
  // file has such a name.
  const VString probe = VCombinePath(directory, ".\\.");
  SSH2::SftpAttrib attributes(6);
  const Status found = WaitFor(attributes, [&](auto done) { server.LStat(probe, 0, done); });
  if (found) path = MovePathToServer(path, directory, directory);
  return found.GetId() == ENOENT ? Status() : found;
}

Status FindFolderOnServer(IVirtualRootBackEnd& server, const VString& directory, VString& path) {
  using Canonical = IVirtualRootBackEnd::Canonical;
  const auto resolve = [&server](const VString& asked, Canonical& real) {
    return WaitFor(real, [&](auto done) { server.Realpath(asked, done); });
  };
  Canonical folder{{}, SSH2::SftpAttrib(6)}, top = folder;
  Status found = resolve(path, folder);
  if (!found) return found;
  if (folder.attributes.type != SSH2::SftpFileType::Directory) return Status(ENOTDIR);
  // If the root's directory is written with links, or begins in the account's home, the server
  // resolves it, too.
  if (!IsPathWithin(folder.path, directory)) {
    found = resolve(directory, top);
    if (!found) return found;
    if (!IsPathWithin(folder.path, top.path)) return Status(ENOENT);
    folder.path = MovePath(folder.path, top.path, directory);
  }
  path = folder.path;
  return {};
}
