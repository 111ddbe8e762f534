#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VStringArray.h"

// Starts the program that the first argument names, looked up in PATH, without a shell. It runs as
// the process does at this moment, with its environment and folder, but of all descriptors it has
// only 0 to 2, on /dev/null.
//
// Returns the child once exec has succeeded, or -1 with the cause in the last error: also when an
// argument has no exact form in the locale, for the command would be about something else.
pid_t StartTriggerCommand(const VStringArray& arguments);
