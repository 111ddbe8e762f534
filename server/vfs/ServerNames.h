#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"

// Handles backslashes in a path of a remote root. Some servers take them for separators: then
// `path`, which lies in the root's `directory`, is replaced with the path that it means. On others
// they are part of names, as unpacked archives may have them.
//
// Without a backslash this does nothing, else it waits for the server's answer.
Status FindNameOnServer(IVirtualRootBackEnd& server, const VString& directory, VString& path);
