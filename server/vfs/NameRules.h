#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/vfs/Status.h"

// Which names may be created, whatever the user's rights are. `operation` is the message that names
// what is refused.
//
// A rule about the data itself would have to be checked in IFileHandle::Write, in SetStat of an
// open file (FileSystemHandle) and of a path (VirtualFileSystem), which may change the size, and in
// CopyOpenFile. If a file is opened to append, the offset given to Write says nothing: clients send
// what they like, and the data goes to the end.

bool HasNameRules(const IClientSession& session);  // without one, each name is allowed
// For files, directories and links.
Status CheckCharacters(const IClientSession& session, const VString& path, uint32_t operation);
// For files and links only.
Status CheckExtension(const IClientSession& session, const VString& path, uint32_t operation);
// Both.
Status CheckFileName(const IClientSession& session, const VString& path, uint32_t operation);
