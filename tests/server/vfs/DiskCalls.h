#pragma once

#include <sys/types.h>

#include <string>

// Changes what the system's calls tell this test's process about files.
namespace disk_calls {
inline std::string silent;  // listing this directory hangs, and so it must not be listed
// Two files that have the same number, as on a file system that shows several disks.
inline std::string numbered, alike;
}  // namespace disk_calls
