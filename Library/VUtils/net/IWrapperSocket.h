#pragma once

#include "Library/VUtils/net/ISocket.h"

// A socket laid over another one: it passes requests on and hears of their outcomes first.
class IWrapperSocket : public IUnknown {
 public:
  // Puts itself between `*socket`, whose holder then holds the wrapper, and the holder's sink.
  virtual void Wrap(ISocket** socket, ISocketSink* sink) = 0;
};

// Offered by sinks of sockets whose Shutdown takes time (found with dynamic_cast).
class IShutdownSocketSink : public IUnknown {
 public:
  virtual void OnShutdown(SocketStatus status) = 0;
};
