#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"

// For a remote root: some servers take backslashes for separators. On these, replaces `path`, which
// lies in the root's `directory`, with the path that it means. On others backslashes are a part of
// names, as in unpacked archives, and the path stays.
//
// Without a backslash this does nothing, else it waits for the server's answer.
Status ResolveBackslashes(IVirtualRootBackEnd& server, const VString& directory, VString& path);
