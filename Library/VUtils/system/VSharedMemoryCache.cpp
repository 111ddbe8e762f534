#include "Library/VUtils/system/VSharedMemoryCache.h"

#include <pthread.h>
#include <sys/mman.h>

#include <cerrno>
#include <ctime>
#include <thread>

// The lock lies at the start of the block, the data behind it.
static constexpr size_t kHeaderSize = 256;
static_assert(sizeof(pthread_mutex_t) <= kHeaderSize);

static int InitializeSharedMutex(pthread_mutex_t* mutex) {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
  pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
  const int error = pthread_mutex_init(mutex, &attributes);
  pthread_mutexattr_destroy(&attributes);
  return error;
}

VSharedMemoryCache::~VSharedMemoryCache() {
  if (base_) munmap(base_, length_);
}

bool VSharedMemoryCache::Create(size_t size, void** data, int* error) {
  if (data) *data = nullptr;
  const size_t length = kHeaderSize + size;
  void* base = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  int failure = base == MAP_FAILED ? errno : 0;
  if (!failure) {
    failure = InitializeSharedMutex(static_cast<pthread_mutex_t*>(base));
    if (failure) munmap(base, length);
  }
  if (error) *error = failure;
  if (failure) return false;

  base_ = base;
  length_ = length;
  if (data) *data = GetData();
  return true;
}

void* VSharedMemoryCache::GetData() const {
  return base_ ? static_cast<char*>(base_) + kHeaderSize : nullptr;
}

// A process that is killed just as the lock is handed to it takes the wake-up along, and the others
// would sleep beside a free lock. So each looks again from time to time.
static int LockShared(pthread_mutex_t* mutex) {
  for (;;) {
    timespec next;
    clock_gettime(CLOCK_MONOTONIC, &next);
    next.tv_sec += 1;
    const int result = pthread_mutex_clocklock(mutex, CLOCK_MONOTONIC, &next);
    if (result != ETIMEDOUT) return result;
  }
}

int VSharedMemoryCache::Lock() {
  if (!base_) return EINVAL;
  auto* mutex = static_cast<pthread_mutex_t*>(base_);
  const int result = LockShared(mutex);
  // The last holder died and the lock is ours; saying so keeps it usable for those who come after.
  return result == EOWNERDEAD ? pthread_mutex_consistent(mutex) : result;
}

int VSharedMemoryCache::Unlock() {
  return base_ ? pthread_mutex_unlock(static_cast<pthread_mutex_t*>(base_)) : EINVAL;
}

unsigned VGetProcessorCount() {
  const unsigned count = std::thread::hardware_concurrency();
  return count ? count : 2;
}
