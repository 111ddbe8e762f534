#pragma once

#include <chrono>
#include <memory>

#include "server/vfs/Status.h"

class VSelector;

// The loop that brings the answers of remote roots: their sockets, look-ups and queued work belong
// to it. The session's own loop serves it too.
VSelector& GetRemoteLoop();

// Waits for one answer. Only the remote roots' loop turns meanwhile, in the daemon's identity, so
// nothing else of the session runs. An answer that doesn't come in time is a failure with
// ETIMEDOUT; one that comes later is dropped.
//
//   CompletionWaiter waiter;
//   files.SetStat(path, attributes, waiter.GetCompletion());
//   const Status status = waiter.Wait();
class CompletionWaiter {
 public:
  explicit CompletionWaiter(std::chrono::seconds longestWait = std::chrono::seconds(60));

  StatusCompletion GetCompletion();
  // The same for an answer with a value, which goes to `out`.
  template <class T>
  Completion<T> GetCompletion(std::optional<T>& out);

  Status Wait();  // once

 private:
  struct State {
    bool isDone = false;
    Status status;
  };

  void TurnRemoteLoop();

  std::shared_ptr<State> state_ = std::make_shared<State>();
  std::chrono::seconds longestWait_;
};

template <class T>
Completion<T> CompletionWaiter::GetCompletion(std::optional<T>& out) {
  return [state = std::weak_ptr(state_), &out](const Status& status, std::optional<T> value) {
    const auto held = state.lock();
    if (!held) return;  // nobody waits any more
    *held = {true, status};
    out = std::move(value);
  };
}
