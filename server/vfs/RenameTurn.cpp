#include "server/vfs/RenameTurn.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <atomic>
#include <cerrno>
#include <iterator>

#include "Library/VUtils/system/VSharedMemoryCache.h"

// File systems have one each, as a rule.
struct Turns {
  bool areReady;
  std::atomic<uint32_t> count;
  SharedMutex locks[4096];
};
static Turns* turns = nullptr;

bool RenameTurn::OpenTable(int* error, const char* path) {
  static auto& memory = *new VSharedMemoryCache;
  void* data;
  if (!memory.Open(path, sizeof(Turns), &data, error) &&
      !memory.Create(sizeof(Turns), &data, error)) {
    return false;
  }
  *error = memory.Lock();
  if (*error) return false;
  turns = static_cast<Turns*>(data);
  if (!turns->areReady) {
    for (SharedMutex& lock : turns->locks) lock.Initialize();
    turns->areReady = true;
  }
  memory.Unlock();
  return true;
}

static SharedMutex* FindLock(dev_t volume) {
  if (!turns) return nullptr;
  return &turns->locks[(major(volume) * 251 + minor(volume)) % std::size(turns->locks)];
}

RenameTurn::RenameTurn(int folder, int longestWait) {
  struct stat status;
  if (fstat(folder, &status) != 0) return;
  lock_ = FindLock(status.st_dev);
  const int error = lock_ ? lock_->LockUnlessHung(longestWait) : 0;
  isMine_ = error == 0 || error == EDEADLK;
  if (error != 0) lock_ = nullptr;
  if (!isMine_) errno = error == ETIMEDOUT ? EBUSY : error;
}

RenameTurn::~RenameTurn() {
  if (isMine_ && turns) ++turns->count;
  if (lock_) lock_->Unlock();
}

uint32_t RenameTurn::Count() {
  return turns ? turns->count.load() : 0;
}
