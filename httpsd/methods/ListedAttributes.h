#pragma once

#include "server/vfs/VirtualFileSystem.h"

// What a listing shows of an entry to clients that know only files and folders. For a link these
// are the attributes of its target, kept in `target`. Null for a link that leads nowhere or out of
// the roots, and for pipes, sockets and devices: a client that copies the folder would stop there.
const SSH2::SftpAttrib* FindListedAttributes(VirtualFileSystem& files, std::string_view path,
                                             const SSH2::SftpAttrib& own, SSH2::SftpAttrib& target);
