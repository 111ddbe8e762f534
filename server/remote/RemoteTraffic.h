#pragma once

#include <functional>
#include <memory>
#include <set>
#include <utility>

class ReadAhead;

// The data that the open files of one connection have under way. All limits but one hold for these
// files together, so that a client can't multiply them by opening many.
struct RemoteTraffic {
  static constexpr size_t kMostWrittenBehind = 4 << 20;
  static constexpr size_t kMostReadAheadOfFile = 4 << 20, kMostReadAhead = 16 << 20;

  // To be called before each request. WriteBehind holds small writes back to join them, and no
  // later request may overtake them.
  void Flush() {
    if (const auto send = std::exchange(sendGathered, {})) send();
  }

  size_t writtenBehind = 0;            // bytes sent and not confirmed
  size_t readAhead = 0;                // bytes requested and not handed out
  std::function<void()> sendGathered;  // set while a file holds writes back
  std::set<ReadAhead*> readers;        // one for each open file
};

using RemoteTrafficPointer = std::shared_ptr<RemoteTraffic>;
