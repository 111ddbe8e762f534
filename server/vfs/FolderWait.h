#pragma once

#include "server/vfs/VirtualFileSystem.h"

// Clients with several connections make a tree with all of them at once, so the folder of a new one
// may still be on its way. Calls `then` as soon as it is there, or when 0.3 seconds have passed:
// other clients learn from the failure which folders are missing, one by one. Until then the
// session's loop serves other requests; it calls at once when there is nothing to wait for.
void AwaitFolderOf(VirtualFileSystem& files, const VString& path, std::function<void()> then);
