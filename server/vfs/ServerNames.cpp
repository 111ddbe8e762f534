#include "server/vfs/ServerNames.h"

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/PathSyntax.h"

// Where a backslash separates, it is the directory itself, and else a name that nobody gives.
static constexpr char kProbe[] = ".\\.";

static bool HasBackslash(std::string_view path, const VString& directory = {}) {
  return path.find('\\', directory.length()) != path.npos;
}

static Status Look(IVirtualRootBackEnd& server, const VString& path, bool& exists) {
  SSH2::SftpAttrib attributes(6);
  const Status found = WaitFor(attributes, [&](auto done) { server.LStat(path, 0, done); });
  exists = found.Succeeded();
  return found.GetId() == ENOENT ? Status() : found;
}

static Status FindAsWritten(IVirtualRootBackEnd& server, const VString& directory,
                            bool isForNewFile, VString& path) {
  if (!HasBackslash(path, directory)) return {};
  bool exists;
  if (const Status known = Look(server, path, exists); !known || exists) return known;

  // The folder may be there, and may have such a name itself.
  VString name, folder = VSplitPath(path, name);
  if (const Status found = FindAsWritten(server, directory, false, folder); !found) return found;
  const VString other = VCombinePath(folder, name);
  const bool isMoved = other != path;
  path = other;
  const bool isProbe = name == kProbe;  // another server's, which has its root here
  if (isForNewFile && isProbe) return Status(EINVAL);
  if (isForNewFile || !HasBackslash(name) || isProbe) return {};
  if (isMoved) {
    if (const Status known = Look(server, path, exists); !known || exists) return known;
  }
  path = MovePathToServer(path, directory, directory);
  return {};
}

Status FindNameOnServer(IVirtualRootBackEnd& server, const VString& directory, bool isForNewFile,
                        VString& path) {
  if (!HasBackslash(path, directory)) return {};
  bool separates;
  if (const Status known = Look(server, VCombinePath(directory, kProbe), separates); !known) {
    return known;
  }
  if (separates) {
    path = MovePathToServer(path, directory, directory);
    return {};
  }
  const bool isDirectory = std::string_view(path).ends_with('/');
  if (isDirectory) path.SetLength(path.length() - 1);
  const Status found = FindAsWritten(server, directory, isForNewFile, path);
  if (isDirectory && !std::string_view(path).ends_with('/')) path += "/";
  return found;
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
  // Where the directory is written with links, or begins in the account's home, it is compared as
  // the server has it.
  if (!IsPathWithin(folder.path, directory)) {
    found = resolve(directory, top);
    if (!found) return found;
    if (!IsPathWithin(folder.path, top.path)) return Status(ENOENT);
    folder.path = MovePath(folder.path, top.path, directory);
  }
  path = folder.path;
  return {};
}
