#pragma once

#include <sys/types.h>

#include <functional>
#include <string_view>

#include "Library/VUtils/loop/VTimerQueue.h"
#include "server/vfs/Status.h"

// One upload at a time has a file, among all processes of the daemon: two would leave a mixture.
// The latest one gets it, and those before it let go and fail. For a client whose connection broke
// tries again while the server still waits for the rest of what he sent first.
class UploadTurn {
 public:
  // For the master: before its first fork, and when a child has ended. Without this there are no
  // turns. False with an errno.
  static bool CreateTable(int* error);
  static void OnProcessEnded(pid_t process);

  // `file` is the same text for all who reach the file. An upload that may only create it ends none
  // but earlier tries of its kind by the same user. `letGo` is called once, from the event loop,
  // when a later upload wants the file, and should destroy this.
  UploadTurn(std::string_view file, std::string_view user, bool isForNewFile,
             std::function<void()> letGo);
  ~UploadTurn();
  UploadTurn(const UploadTurn&) = delete;
  UploadTurn& operator=(const UploadTurn&) = delete;

  bool HasRivals() const;
  // Makes them let go, and waits for it. Those that it may not end it lets open the file first, for
  // they would not find that it is new. Fails when a still later upload has come, and when a rival
  // is stuck. The client must have the right to write the file.
  Status Take();
  void OnOpened();

 private:
  struct Entry;
  struct Table;
  class Access;
  class Ticker;

  bool MayEnd(const Entry& other) const;
  bool IsRival(const Entry& other) const;

  static Table* table_;

  const std::function<void()> letGo_;
  Entry* entry_ = nullptr;  // null when there is no table, or no room in it
  VTimerQueue::TimerEntry* timer_ = nullptr;
};
