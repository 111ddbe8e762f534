#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "server/users/ProcessPipes.h"

// A step between fork and exec that has failed: a message, and the errno behind it.
struct ChildReport {
  uint32_t message;
  int error;

  bool IsFatal() const { return message >> 30 == 3; }  // after a warning the program still begins
};

// A program to be started for a user. All of this is made before the fork: other threads may have
// held locks then, so the child neither allocates memory nor looks anything up.
struct ChildProgram {
  const char* path;        // without a slash: looked up in the PATH of `environment`
  char* const* arguments;  // ended by a null pointer, as the environment is
  char* const* environment;
  const char* home;                          // if it can't be entered, the program begins in «/»
  ProcessPipes streams;                      // the child's own ends, none of them 0 to 2
  std::function<uint32_t()> takeOnIdentity;  // 0, or a message with the cause in the last error

  // Runs the program in a session of its own, with these three streams, no other descriptor, and
  // all signals at their defaults. If its input is a terminal, that is the session's controlling
  // terminal. Waits until the program has begun, or has failed to, which the last report tells. The
  // answer is the child's process, or -1 if the fork has failed.
  //
  // A home that doesn't answer, or the user, may hold up the child before exec. It is killed after
  // some seconds.
  pid_t Start(std::vector<ChildReport>& reports) const;

 private:
  [[noreturn]] void Run(int reports) const;
};

bool CreatePipe(int& readEnd, int& writeEnd);  // both ends are close-on-exec
