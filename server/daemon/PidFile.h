#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VBasicString.h"

// The file with the process number of a daemon's master.

bool WritePidFile(const VUnicodeString& path);  // false with the cause in the last error
pid_t ReadPidFile(const VUnicodeString& path);  // 0 if the file has no process number
// False if another program has the process number now, as after a daemon was killed.
bool RunsThisProgram(pid_t process);
// Does nothing if another daemon has written its own number into the file.
void DeletePidFile(const VUnicodeString& path);

// The pid file that systemd names in the variable PIDFILE, or an empty text. Removes the variable,
// so that no user's program inherits it; only the first call returns the name.
VUnicodeString TakeServicePidFilename();
