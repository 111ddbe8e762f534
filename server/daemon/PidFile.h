#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VBasicString.h"

// The file that tells which process is a daemon's master.

bool WritePidFile(const VUnicodeString& path);  // for this process; the cause in the last error
pid_t ReadPidFile(const VUnicodeString& path);  // 0 when it holds no process number
