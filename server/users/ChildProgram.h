#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "server/users/ProcessPipes.h"

// A step between fork and exec that has failed: a message, and the errno behind it.
struct ChildReport {
  uint32_t message;
  int error;

  // Whether the message is an error (MessageList.h explains the bits). After a warning the program
  // still begins.
  bool IsFatal() const { return message >> 30 == 3; }
};

// A program to be started for a user. The caller prepares all of this before the fork: other
// threads may hold locks at that moment, so the child must neither allocate memory nor look
// anything up. Only PAM does so, in `takeOnIdentity`; if it hangs there, Start kills the child.
struct ChildProgram {
  const char* path;        // without a slash: looked up in the PATH of `environment`
  char* const* arguments;  // ended by a null pointer, as the environment is
  char* const* environment;
  const char* home;                          // the working directory; «/» if it can't be entered
  ProcessPipes streams;                      // the child's own ends, none of them 0 to 2
  std::function<uint32_t()> takeOnIdentity;  // returns 0, or a message; the cause is in errno

  // Runs the program in a session of its own, with these three streams, no other descriptor, and
  // all signals at their defaults. If its input is a terminal, that is the session's controlling
  // terminal. Waits until the program runs or has failed to start; in that case the last report is
  // fatal. Returns the child's process number, or -1 if the fork has failed.
  //
  // If the child doesn't reach exec within some seconds, it is killed: the disk of the home may not
  // answer, and the user can suspend the child (SIGSTOP).
  pid_t Start(std::vector<ChildReport>& reports) const;

 private:
  [[noreturn]] void Run(int reportPipe) const;
};

bool CreatePipe(int& readEnd, int& writeEnd);  // both ends are close-on-exec
