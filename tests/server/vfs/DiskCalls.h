#pragma once

#include <sys/types.h>

#include <string>

// What disks tell this test's process.
namespace disk_calls {
inline std::string silent;  // whoever lists this directory hangs; nobody may look at it otherwise
// One has the number of the other, as where a file system shows several disks.
inline std::string numbered, alike;
}  // namespace disk_calls
