#pragma once

#include <sys/types.h>

#include <functional>

#include "Library/VUtils/text/VBasicString.h"

// The daemon's ends of a user program's standard streams, -1 where there is none.
struct ProcessPipes {
  int input = -1;   // written
  int output = -1;  // read
  int error = -1;   // read

  pid_t process = -1;  // the leader of its session and process group
  // All processes that the program has started end with it, or once these streams are closed.
  bool killsDescendants = false;
  // Called for each step that has failed in the child, with its errno. True: it has logged the
  // failure.
  std::function<bool(uint32_t message, int error)> onReport{};

  void Close();  // each descriptor once, also when two are the same
};
