#pragma once

#include "Library/VUtils/net/ISocket.h"

// A socket that wraps another one: it forwards requests to it and is its sink.
class IWrapperSocket : public IUnknown {
 public:
  // Wraps `*socket`, replaces that pointer with itself, and reports to `sink`.
  virtual void Wrap(ISocket** socket, ISocketSink* sink) = 0;
};

// Offered by sinks of sockets whose Shutdown takes time (found with dynamic_cast).
class IShutdownSocketSink : public IUnknown {
 public:
  virtual void OnShutdown(SocketStatus status) = 0;
};
