#pragma once

#include "Library/VUtils/system/VFile.h"

// Opens a user's file for reading, and then gets its status, as the user may replace the file at
// any moment. Pipes and devices don't block. With O_NOFOLLOW in `flags` a link is refused. False
// with the cause in the last error.
bool OpenUserFile(const VUnicodeString& path, VFile& file, struct stat& status, int flags = 0);
