#pragma once

#include <functional>

#include "Library/VUtils/objects/IUnknown.h"

// Called by the event loop when a descriptor can be read or written.
class ISelectable : public IUnknown {
 public:
  virtual void OnCanRead(int fd) = 0;
  virtual void OnCanWrite(int fd) = 0;
};

enum class LoopResult { Continue = 0, Stopped = 1, PollFailed = 2 };

// The event loop's registration of descriptors. Everything here runs on the loop's thread.
class ISelector : public IUnknown {
 public:
  // Makes the descriptor non-blocking and starts with both interests on. False with the cause in
  // the last error.
  virtual bool Register(int fd, ISelectable* selectable) = 0;
  // Must come before the descriptor is closed. Puts its file-status flags back.
  virtual void Unregister(int fd) = 0;
  virtual void SetReadInterest(int fd, bool on) = 0;
  virtual void SetWriteInterest(int fd, bool on) = 0;
  // One iteration: runs queued calls, polls (for `timeoutMs` at most; -1 is no limit) and serves
  // the ready descriptors. After queued calls it polls without blocking, so that the caller can
  // check what they did.
  virtual LoopResult RunOnce(int* error = nullptr, int timeoutMs = -1) = 0;
  virtual void Stop() = 0;
};

class IDeferredProcedure : public IUnknown {
 public:
  virtual void Run(void* context) = 0;
};

// Queues calls for the loop's thread, from any thread. Every asynchronous request carries the
// dispatcher on which it completes.
class IDeferredProcedureDispatcher : public IUnknown {
 public:
  virtual void Queue(IDeferredProcedure* procedure, void* context) = 0;
  virtual void QueueCall(std::function<void()> call) = 0;
  virtual bool IsDispatcherThread() const = 0;
};
