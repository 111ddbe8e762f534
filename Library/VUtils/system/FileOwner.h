#pragma once

#include <sys/stat.h>

// Who answers for a file. In a file system that a user has mounted that is he, whatever it says of
// owners.
uid_t FindOwner(const struct stat& status);

// Whether nobody but root can put a link into the open folder, or give the
// place of a folder above it to another one.
bool IsWrittenByRootAlone(int folder);
