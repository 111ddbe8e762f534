#pragma once

#include <chrono>

#include "server/vfs/VirtualFileSystem.h"

// For a download of what may be being uploaded. Calls `open` until that answers something else than
// msg::FileBeingUploaded, or until the time is over, and then `done` with the last answer: at once
// when the first one will do. Meanwhile the session's loop serves on.
void AwaitUpload(VirtualFileSystem& files, std::chrono::milliseconds longest,
                 std::function<Status()> open, std::function<void(const Status&)> done);

// On another server, before a file is emptied: what this process has sent there for an earlier
// upload could come later. Meanwhile only the remote roots' loop runs.
Status AwaitEarlierWrites(const UploadTurn& turn);
