#pragma once

#include <tuple>

#include "Library/VUtils/loop/VSelector.h"
#include "server/vfs/CompletionWaiter.h"

// Wraps a completion so that it runs from the remote loop's queue. If it ran while a reply is
// dispatched, the caller could wait there for the next reply, which the transport reads only after
// that dispatch.
template <class... Results>
std::function<void(Results...)> Later(std::function<void(Results...)> done) {
  return [done = std::move(done)](Results... results) mutable {
    using Values = std::tuple<std::decay_t<Results>...>;
    GetRemoteLoop().QueueCall(
        [done = std::move(done), values = Values(std::forward<Results>(results)...)]() mutable {
          std::apply(done, std::move(values));
        });
  };
}
