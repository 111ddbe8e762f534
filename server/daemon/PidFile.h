#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VBasicString.h"

// The files that tell which process is a daemon's master: the one that administrators name, the one
// that systemd reads, and one more, which finds the daemon after they have changed that name.

bool WritePidFile(const VUnicodeString& path);  // for this process; the cause in the last error
pid_t ReadPidFile(const VUnicodeString& path);  // 0 when it holds no process number
// False for a process that has got the number of a daemon which was killed.
bool RunsThisProgram(pid_t process);
// Whether it is the running daemon of another configuration file, as its lasting file tells.
bool ServesAnotherConfiguration(pid_t process);
// Unless another daemon has written it since.
void DeletePidFile(const VUnicodeString& path);

// Where systemd looks for the service that it starts, whatever the configuration says; else empty.
// Only the first call answers, and no process that is started later finds the variable.
VUnicodeString TakeServicePidFilename();

// Depends on the program and the path of its configuration file alone. Only root can write it.
VUnicodeString GetLastingPidFilename();
