#pragma once

#include <sys/types.h>

#include <functional>

// Tells the processes of connections that the master which forked them has ended, or has reloaded
// its configuration. A master that starts later doesn't know the log-ins of these processes.
class MasterWatch {
 public:
  // In the master, at its start and at each reload. False with the cause in the last error, and
  // nothing has changed.
  bool Begin();
  // In the process of a connection, which calls `onEnd` from its event loop. To be called first:
  // until then the process itself keeps the others from hearing of the end.
  void Await(std::function<void(bool isReload)> onEnd);

 private:
  pid_t master_ = 0;
  int signal_ = -1, held_ = -1;  // a pipe; its writing end is the master's, and goes with it
};
