/*
 * Decides by which attributes a listing shows one entry, or that it leaves the entry out: a link
 * is first resolved with Stat, and then the type that results is tested.
 */
#include "httpsd/methods/ListedAttributes.h"

#include <cerrno>

#include "server/vfs/FileCalls.h"

using SSH2::SftpFileType;

static bool CanBeFetched(SftpFileType type) {
  switch (type) {
    case SftpFileType::Special:
    case SftpFileType::Socket:
    case SftpFileType::CharacterDevice:
    case SftpFileType::BlockDevice:
    case SftpFileType::Fifo:
      return false;
    default:
      return true;
  }
}

const SSH2::SftpAttrib* FindListedAttributes(VirtualFileSystem& files, std::string_view path,
                                             const SSH2::SftpAttrib& own,
                                             SSH2::SftpAttrib& target) {
  const SSH2::SftpAttrib* shown = &own;
  if (own.type == SftpFileType::SymbolicLink) {
    const Status found = file_calls::Stat(files, path, target);
    const uint32_t error = found.GetId();
    // The link leads nowhere or in a circle, so there is nothing to fetch.
    if (error == ENOENT || error == ENOTDIR || error == ELOOP) return nullptr;
    // After any other failure the link itself is listed: clients delete their copies of files that
    // a listing lacks.
    if (found) shown = &target;
  }
  // A link that Stat couldn't resolve passes here, because its own type falls under the default of
  // CanBeFetched.
  return CanBeFetched(shown->type) ? shown : nullptr;
}
