#pragma once

#include <sys/types.h>

#include <functional>

// Tells the processes of connections that the master which forked them has ended, or has reloaded
// its configuration. They then close their connections.
class MasterWatch {
 public:
  // The master calls this at its start, and at each reload, which the processes that are there
  // already then hear of. After a failure, nothing has changed, and the last error has the cause.
  bool Begin();
  // Each connection's process calls this as soon as it begins. Until then, its copy of the master's
  // pipe keeps the other processes from noticing that the master has ended. `onEvent` is called
  // from the event loop.
  void Await(std::function<void(bool isReload)> onEvent);

 private:
  pid_t master_ = 0;
  int readingEnd_ = -1, writingEnd_ = -1;  // of a pipe. Only the master holds the writing end
};
