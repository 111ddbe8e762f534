#pragma once

#include "Library/VUtils/net/ISocket.h"

// The way of connections from the sessions' processes back to the master.
class ReturnedConnections {
 public:
  // In the master: `sink` hears of each as if it were new, with the context that Return was given.
  // False with the cause in the last error.
  bool Await(IListenSocketSink& sink);

  // ---- In a session's process. ----
  void StopAwaiting();  // first
  // The caller has read all that he took from the connection, and closes it. False: it stays his.
  bool Return(ISocket& connection, void* context);

 private:
  int receiver_ = -1, sender_ = -1;
};
