#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "server/users/ProcessPipes.h"

// What became of a step between fork and program: a message, and the system error behind it.
struct ChildReport {
  uint32_t message;
  int error;

  bool IsFatal() const { return message >> 30 == 3; }  // a warning lets the program begin
};

// A program to be started for a user. All of it is made before the fork: the child shares its
// memory with threads that no longer run, so it neither allocates nor looks anything up.
struct ChildProgram {
  const char* path;        // without a slash: looked up in the PATH of `environment`
  char* const* arguments;  // ended by a null pointer, as the environment is
  char* const* environment;
  const char* home;                          // «/» serves where it can't be entered
  ProcessPipes streams;                      // the child's own ends, none of them 0 to 2
  std::function<uint32_t()> takeOnIdentity;  // 0, or a message with the cause in the last error

  // Runs it in a session of its own, which a terminal controls when its input is one, with its
  // three streams, without any other descriptor, and with all signals at their defaults. Waits
  // until the program has begun, or has failed to, which the last report tells. -1 when there is no
  // child.
  //
  // A home that doesn't answer or the user himself may hold the child up. It is ended after some
  // seconds, or once `isAwaited` answers false.
  pid_t Start(std::vector<ChildReport>& reports, const std::function<bool()>& isAwaited) const;

 private:
  [[noreturn]] void Run(int reports) const;
};

bool CreatePipe(int& readEnd, int& writeEnd);  // both close when a program begins
