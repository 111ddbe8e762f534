#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VBasicString.h"

// The file that tells which process is a daemon's master.

bool WritePidFile(const VUnicodeString& path);  // for this process; the cause in the last error
pid_t ReadPidFile(const VUnicodeString& path);  // 0 when it holds no process number
// False for a process that has got the number of a daemon which was killed.
bool RunsThisProgram(pid_t process);
// Unless another daemon has written it since.
void DeletePidFile(const VUnicodeString& path);

// Where systemd looks for the service that it starts, whatever the configuration says; else empty.
// Only the first call answers, and no process that is started later finds the variable.
VUnicodeString TakeServicePidFilename();
