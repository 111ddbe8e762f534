#pragma once

#include <sys/stat.h>

// The file's owner. In a file system that a user has mounted, this is that user, whatever owners it
// shows.
uid_t FindOwner(const struct stat& status);

// Whether only root can put links into the open folder, or replace a folder above it.
bool IsWrittenByRootAlone(int folder);
