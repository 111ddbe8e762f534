#pragma once

#include "server/vfs/VirtualFileSystem.h"

// Clients with several connections create a tree with all of them at once, so the parent of a new
// file or folder may not be there yet. Calls `then` as soon as it is, or after 0.3 seconds: other
// clients learn from the failure which folders are missing, one by one. Until then the session's
// loop serves other requests. If the parent is there, `then` is called at once.
void AwaitFolderOf(VirtualFileSystem& files, const VString& path, std::function<void()> then);
