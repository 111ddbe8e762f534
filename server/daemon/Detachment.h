#pragma once

#include <sys/types.h>

// Runs the daemon in the background. The process that was started (the starter) waits until the
// daemon serves clients, and its exit status tells whether it does. Until then the daemon keeps the
// error output.
class Detachment {
 public:
  Detachment() = default;
  ~Detachment();
  Detachment(const Detachment&) = delete;
  Detachment& operator=(const Detachment&) = delete;

  pid_t Fork();             // as fork(2); the daemon leaves the terminal's session
  int Await(pid_t daemon);  // called in the starter; returns the starter's exit status
  void Finish();            // called in the daemon, once it serves

 private:
  int pipe_[2] = {-1, -1};
};
