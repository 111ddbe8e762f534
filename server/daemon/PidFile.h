#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VBasicString.h"

// The file that tells which process is a daemon's master.

bool WritePidFile(const VUnicodeString& path);  // for this process; the cause in the last error
pid_t ReadPidFile(const VUnicodeString& path);  // 0 when it holds no process number
// False if a daemon was killed and another program's process has its number now.
bool RunsThisProgram(pid_t process);
// Does nothing if another daemon has written the file since.
void DeletePidFile(const VUnicodeString& path);

// The pid file that systemd names for the service, or nothing. Removes the variable from the
// environment, so only the first call returns it, and no user's program inherits it.
VUnicodeString TakeServicePidFilename();
