#include "Library/VUtils/system/VSharedMemoryCache.h"

#include <pthread.h>
#include <sys/mman.h>

#include <cerrno>
#include <ctime>

// The lock lies at the start of the block, the data behind it.
static constexpr size_t kHeaderSize = 64;
static_assert(sizeof(pthread_mutex_t) <= kHeaderSize);

static pthread_mutex_t* AsMutex(void* base) {
  return static_cast<pthread_mutex_t*>(base);
}

static int InitializeMutex(pthread_mutex_t* mutex) {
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
  void* const base =
      mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  const int failure = base == MAP_FAILED ? errno : InitializeMutex(AsMutex(base));
  if (error) *error = failure;
  if (failure != 0) {
    if (base != MAP_FAILED) munmap(base, length);
    return false;
  }
  base_ = base;
  length_ = length;
  if (data) *data = GetData();
  return true;
}

void* VSharedMemoryCache::GetData() const {
  return base_ ? static_cast<char*>(base_) + kHeaderSize : nullptr;
}

int VSharedMemoryCache::Lock() {
  if (!base_) return EINVAL;
  timespec end;
  clock_gettime(CLOCK_MONOTONIC, &end);
  end.tv_sec += 2;
  const int result = pthread_mutex_clocklock(AsMutex(base_), CLOCK_MONOTONIC, &end);
  return result == EOWNERDEAD ? pthread_mutex_consistent(AsMutex(base_)) : result;
}

int VSharedMemoryCache::Unlock() {
  return base_ ? pthread_mutex_unlock(AsMutex(base_)) : EINVAL;
}
