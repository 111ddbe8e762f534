#pragma once

#include <functional>
#include <memory>
#include <set>
#include <utility>

class ReadAhead;

// What the open files of one connection have under way. The limits are the connection's, so that a
// client can't multiply them by opening many files.
struct RemoteTraffic {
  static constexpr size_t kMostWrittenBehind = 4 << 20;
  static constexpr size_t kMostReadAheadOfFile = 4 << 20, kMostReadAhead = 16 << 20;

  // To be called before each request, which must not overtake the bytes that a file still gathers.
  void Flush() {
    if (const auto send = std::exchange(sendGathered, {})) send();
  }

  size_t writtenBehind = 0;  // sent and not confirmed
  size_t readAhead = 0;      // asked for and not handed out
  std::function<void()> sendGathered;
  std::set<ReadAhead*> readers;  // of open files
};

using RemoteTrafficPointer = std::shared_ptr<RemoteTraffic>;
