#pragma once

#include "Library/VUtils/system/VFile.h"

// Opens a file of a user's for reading, and tells what it is: what stood at the path a moment ago
// may be something else by now. A pipe or a device doesn't hold up the session. With O_NOFOLLOW in
// `flags` a link is refused. False with the cause in the last error.
bool OpenUserFile(const VUnicodeString& path, VFile& file, struct stat& status, int flags = 0);
