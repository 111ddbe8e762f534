/*
 * Lets a caller block on an operation that answers through a completion. The completion writes
 * into a state shared with the waiter, and Wait runs the remote roots' loop until that state is
 * done or the time is up.
 */
#include "server/vfs/CompletionWaiter.h"

#include <cassert>
#include <cerrno>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "server/interfaces/RunAs.h"

VSelector& GetRemoteLoop() {
  // It lives as long as the process, as the session's loop does.
  static VSelector& loop = *new VSelector(GetSelector());
  return loop;
}

CompletionWaiter::CompletionWaiter(std::chrono::seconds longestWait) : longestWait_(longestWait) {}

StatusCompletion CompletionWaiter::GetCompletion() {
  // The completion holds the state weakly, so it may outlive the waiter: once Wait has dropped the
  // state, it does nothing.
  return [state = std::weak_ptr(state_)](const Status& status) {
    const auto held = state.lock();
    if (!held) return;  // the caller has given up
    assert(!held->isDone);
    *held = {true, status};
  };
}

Status CompletionWaiter::Wait() {
  assert(state_);
  RunRemoteLoop(longestWait_, [this] { return state_->isDone; });
  const Status status = state_->isDone ? state_->status : Status(ETIMEDOUT);
  state_.reset();  // a late answer is ignored
  return status;
}

void RunRemoteLoop(std::chrono::seconds longest, const std::function<bool()>& isDone) {
  using namespace std::chrono;
  const auto deadline = steady_clock::now() + longest;
  const auto run = [&] {
    while (!isDone()) {
      // Rounded up, as 0.4 ms cut to 0 would end the wait before the deadline.
      const auto left = ceil<milliseconds>(deadline - steady_clock::now());
      if (left <= 0ms) return;
      const LoopResult result = GetRemoteLoop().RunOnce(nullptr, static_cast<int>(left.count()));
      if (result != LoopResult::Continue) return;
    }
  };
  // An operation may have completed while it was being started. Then no change of identity is
  // needed.
  if (!isDone()) RunAsSelf(run);
}
