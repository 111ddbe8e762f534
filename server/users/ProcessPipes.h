#pragma once

#include <sys/types.h>

#include "Library/VUtils/text/VBasicString.h"

// A started program as its starter holds it: the ends of its standard streams, -1 where there is
// none.
struct ProcessPipes {
  int input = -1;   // written
  int output = -1;  // read
  int error = -1;   // read

  pid_t process = -1;       // it leads a session and a process group
  VUnicodeString notice{};  // for whoever uses the program: what was amiss as it began

  void Close();  // each descriptor once, also when two are the same
};
