#pragma once

#include "server/vfs/VirtualFileSystem.h"

// Calls `then` once the parent folder of `path` exists, at the latest after 0.3 seconds. A client
// that uploads a tree over several connections may still be creating that folder on another one.
// The wait is short, as some clients create the folder only after a request in it has failed.
// Meanwhile the session's loop serves other requests.
void AwaitParentFolder(VirtualFileSystem& files, const VString& path, std::function<void()> then);
