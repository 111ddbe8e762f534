#pragma once

#include "Library/VUtils/system/VFile.h"

// Opens a user's file for reading and gets the status of the open file, as the user may replace the
// file at any moment. Pipes and devices don't block. With O_NOFOLLOW in `flags` a link is refused.
// False with the cause in the last error.
bool OpenUserFile(const VUnicodeString& path, VFile& file, struct stat& status, int flags = 0);
