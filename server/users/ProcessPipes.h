#pragma once

#include <sys/types.h>

#include <functional>

#include "Library/VUtils/text/VBasicString.h"

// A user's program: its standard streams, -1 where there is none, and its process. The streams are
// the daemon's ends or the program's own, as the function that takes or returns them says. The
// caller may set the last two members before the start.
struct ProcessPipes {
  int input = -1;
  int output = -1;
  int error = -1;

  pid_t process = -1;  // the leader of its session and process group
  // If true, a keeper process (ChildKeeper.h) kills all processes that the program has started,
  // once the program ends or the daemon closes the streams.
  bool killsDescendants = false;
  // Called for each step between fork and exec that has failed, with its errno. Returns true if it
  // has logged the failure.
  std::function<bool(uint32_t message, int error)> onReport{};

  void Close();  // two streams may have the same descriptor
};
