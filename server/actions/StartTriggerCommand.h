#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VStringArray.h"

// Starts the program that the first argument names, looked up in PATH, without a shell. It inherits
// the current identity, environment and working directory. Its descriptors 0 to 2 are /dev/null,
// and all others are closed.
//
// Returns the child once exec has succeeded, or -1 with the cause in the last error: also when an
// argument can't be encoded exactly in the locale, because it would then name another file.
pid_t StartTriggerCommand(const VStringArray& arguments);
