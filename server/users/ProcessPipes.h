#pragma once

#include <sys/types.h>

#include <functional>

#include "Library/VUtils/text/VBasicString.h"

// A started program as its starter holds it: the ends of its standard streams, -1 where there is
// none.
struct ProcessPipes {
  int input = -1;   // written
  int output = -1;  // read
  int error = -1;   // read

  pid_t process = -1;  // it leads a session and a process group
  // When the program ends or these streams are closed, all that it has started ends, too.
  bool leavesNothing = false;
  // Told of each step that failed in the child, with its errno. True: it has logged that itself.
  std::function<bool(uint32_t message, int error)> onReport{};

  void Close();  // each descriptor once, also when two are the same
};
