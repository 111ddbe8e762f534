/*
 * Lets renames on one file system go one at a time across processes, by means of mutexes in shared
 * memory. Until OpenTable has mapped them, turns are granted without a mutex and nothing is
 * counted. A turn lasts from constructor to destructor.
 */
#include "server/vfs/RenameTurn.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <iterator>

#include "Library/VUtils/system/SharedMutex.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"

using Clock = std::chrono::steady_clock;

struct RenameTurn::Turn {
  SharedMutex lock;
  std::atomic<Clock::time_point> begin;  // of the rename that has it; 0 while nobody has
};

// File systems have one turn each, as a rule.
struct RenameTurn::Table {
  bool isReady;
  std::atomic<uint32_t> count;
  Turn turns[4096];
};

RenameTurn::Table* RenameTurn::table_ = nullptr;

bool RenameTurn::OpenTable(int* error, const char* path) {
  static auto& memory = *new VSharedMemoryCache;
  void* data;
  if (!memory.OpenOrCreate(path, sizeof(Table), &data, error)) return false;
  if (const int failure = memory.Lock()) {
    *error = failure;
    return false;
  }
  table_ = static_cast<Table*>(data);
  // Checked under the memory's lock, so that one process sets up the mutexes and later ones don't
  // reset any in use.
  if (!table_->isReady) {
    for (Turn& turn : table_->turns) turn.lock.Initialize();
    table_->isReady = true;
  }
  memory.Unlock();
  return true;
}

RenameTurn::RenameTurn(int folder, int longestWait) {
  struct stat status;
  if (fstat(folder, &status) != 0) return;
  isMine_ = !table_;
  if (isMine_) return;
  const dev_t volume = status.st_dev;
  // Device 8:1 gets turn 8 * 251 + 1 = 2009. Devices such as 0:251 and 1:0 share a turn and just
  // wait for each other.
  Turn& turn = table_->turns[(major(volume) * 251 + minor(volume)) % std::size(table_->turns)];

  const Clock::time_point begin = turn.begin;
  // If the present holder has already taken longer than the wait, newcomers don't spend that time
  // again.
  const bool hangs =
      begin != Clock::time_point() && Clock::now() - begin > std::chrono::seconds(longestWait);
  const int error = turn.lock.Lock(hangs ? 0 : longestWait);
  isMine_ = error == 0;
  if (!isMine_) {
    errno = error == ETIMEDOUT ? EBUSY : error;
    return;
  }
  turn.begin = Clock::now();
  held_ = &turn;
}

RenameTurn::~RenameTurn() {
  if (table_) ++table_->count;
  if (!held_) return;
  // Cleared before unlocking, as it could otherwise wipe out the next holder's start time.
  held_->begin = Clock::time_point();
  held_->lock.Unlock();
}

uint32_t RenameTurn::Count() {
  return table_ ? table_->count.load() : 0;
}
