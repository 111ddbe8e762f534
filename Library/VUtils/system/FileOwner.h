#pragma once

#include <sys/stat.h>

// The file's owner. In a file system that a user has mounted, this is that user, whatever owners it
// shows.
uid_t FindOwner(const struct stat& status);

// Whether nobody but root can put a link into the open folder, or give the
// place of a folder above it to another one.
bool IsWrittenByRootAlone(int folder);
