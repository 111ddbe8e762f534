#pragma once

#include <sys/types.h>

// A daemon serves in a process of its own. The one that was started waits until it does, so that
// its exit status tells whether clients can come. Until then the error output stays.
class Detachment {
 public:
  Detachment() = default;
  ~Detachment();
  Detachment(const Detachment&) = delete;
  Detachment& operator=(const Detachment&) = delete;

  pid_t Fork();             // as fork(2); the daemon leaves the terminal's session
  int Await(pid_t daemon);  // in the process that was started: its exit status
  // In the daemon, once it serves. False: the process that was started has been ended meanwhile.
  bool Finish();

 private:
  int ends_[2] = {-1, -1};
};
