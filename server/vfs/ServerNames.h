#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"

// A backslash in a path of another server's root. Some servers take it for a separator, and there
// `path`, which lies in the root's `directory`, is replaced with the one that it means. On others
// it is part of a name, as an unpacked archive leaves it.
//
// It waits for the server's answer, and asks only when there is a backslash.
Status FindNameOnServer(IVirtualRootBackEnd& server, const VString& directory, bool isForNewFile,
                        VString& path);

// Replaces the path of a folder in the root's `directory` with the one that has no links.
Status FindFolderOnServer(IVirtualRootBackEnd& server, const VString& directory, VString& path);
