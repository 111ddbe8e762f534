#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"

// A backslash in a path of another server's root. Some servers take it for a separator; on others
// it may be part of a name, as an unpacked archive leaves it. There a path means the file that has
// the name as it is written. Only where no such file exists, the backslash separates for clients
// that write it so, but never in a name that is about to be made: it could be another file's.
//
// Replaces `path`, which lies in the root's `directory`, with the path of the file that is meant.
// It waits for the server's answers, and asks only when there is a backslash.
Status FindNameOnServer(IVirtualRootBackEnd& server, const VString& directory, bool isForNewFile,
                        VString& path);

// Replaces the path of a folder in the root's `directory` with the one that has no links.
Status FindFolderOnServer(IVirtualRootBackEnd& server, const VString& directory, VString& path);
