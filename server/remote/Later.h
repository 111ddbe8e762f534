#pragma once

#include <tuple>

#include "Library/VUtils/loop/VSelector.h"
#include "server/vfs/CompletionWaiter.h"

// Wraps a completion so that it runs from the queue of the remote roots' event loop. If it ran
// while the transport dispatches a reply, it could wait for the next reply, which the transport
// reads only afterwards.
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
