#pragma once

#include "server/interfaces/IClientSession.h"
#include "server/vfs/Status.h"

// Rules for the names that clients may create, whatever the user's rights are. `operation` is the
// message that names what is refused.
//
// There are no rules about the contents of files. They would have to be checked in
// IFileHandle::Write, in SetStat of an open file (FileSystemHandle) and of a path
// (VirtualFileSystem), which may change the size, and in CopyOpenFile. If a file is opened to
// append, the data goes to its end, whatever offset the client gives to Write.

bool HasNameRules(const IClientSession& session);
// For files, directories and links.
Status CheckCharacters(const IClientSession& session, const VString& path, uint32_t operation);
// For files and links only.
Status CheckExtension(const IClientSession& session, const VString& path, uint32_t operation);
// Both checks, for files and links.
Status CheckFileName(const IClientSession& session, const VString& path, uint32_t operation);
