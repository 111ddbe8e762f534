#pragma once

#include "server/vfs/VirtualFileSystem.h"

// The attributes by which a listing shows an entry to clients that know only files and folders:
// `own`, or for a link those of its target, which are stored in `target`. Null if the entry isn't
// listed: a client that copies the folder would stop at pipes, sockets and devices, and at links
// that lead nowhere or out of the roots.
const SSH2::SftpAttrib* FindListedAttributes(VirtualFileSystem& files, std::string_view path,
                                             const SSH2::SftpAttrib& own, SSH2::SftpAttrib& target);
