#pragma once

#include <cassert>
#include <chrono>
#include <functional>
#include <memory>

#include "server/vfs/Status.h"

class VSelector;

// The event loop of the remote roots: their sockets, name look-ups and deferred calls belong to it.
// It is a child of the session's loop, which runs it too.
VSelector& GetRemoteLoop();
// Runs that loop alone until `isDone` answers true, but no longer than `longest`.
void RunRemoteLoop(std::chrono::seconds longest, const std::function<bool()>& isDone);

// Blocks until one completion has run. Meanwhile only the remote roots' loop runs, in the daemon's
// identity, so the caller is never re-entered. After the time limit Wait fails with ETIMEDOUT, and
// the late completion is ignored.
//
//   CompletionWaiter waiter;
//   files.SetStat(path, attributes, waiter.GetCompletion());
//   const Status status = waiter.Wait();
class CompletionWaiter {
 public:
  // The usual limit is longer than a remote root needs to give up: a minute to connect and a minute
  // of silence.
  explicit CompletionWaiter(std::chrono::seconds longestWait = std::chrono::minutes(3));

  StatusCompletion GetCompletion();
  // Makes a completion with a value, which is stored in `out`.
  template <class T>
  Completion<T> GetCompletion(std::optional<T>& out);

  Status Wait();  // call it only once

 private:
  struct State {
    bool isDone = false;
    Status status;
  };

  std::shared_ptr<State> state_ = std::make_shared<State>();
  std::chrono::seconds longestWait_;
};

template <class T>
Completion<T> CompletionWaiter::GetCompletion(std::optional<T>& out) {
  return [state = std::weak_ptr(state_), &out](const Status& status, std::optional<T> value) {
    const auto held = state.lock();
    if (!held) return;  // the caller has given up
    assert(!held->isDone);
    *held = {true, status};
    out = std::move(value);
  };
}

// Begins an operation and waits for its end: calls `start` with the completion to give to it.
template <class Start>
Status WaitFor(const Start& start) {
  CompletionWaiter waiter;
  start(waiter.GetCompletion());
  return waiter.Wait();
}

// Waits for an operation that answers a value. `answer` changes on success only.
template <class T, class Start>
Status WaitFor(T& answer, const Start& start) {
  CompletionWaiter waiter;
  std::optional<T> value;
  start(waiter.GetCompletion(value));
  const Status status = waiter.Wait();
  if (status) answer = std::move(*value);
  return status;
}
