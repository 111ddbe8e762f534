#include "Library/VUtils/system/VSharedMemoryCache.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <thread>

#include "Library/VUtils/system/SharedMutex.h"

// The lock lies at the start of the block, the data behind it.
static constexpr size_t kHeaderSize = 256;
static_assert(sizeof(SharedMutex) <= kHeaderSize);

static SharedMutex* AsMutex(void* base) {
  return static_cast<SharedMutex*>(base);
}

VSharedMemoryCache::~VSharedMemoryCache() {
  if (base_) munmap(base_, length_);
}

bool VSharedMemoryCache::Adopt(void* base, size_t length, void** data, int* error) {
  if (error) *error = base == MAP_FAILED ? errno : 0;
  if (base == MAP_FAILED) return false;
  base_ = base;
  length_ = length;
  if (data) *data = GetData();
  return true;
}

bool VSharedMemoryCache::Create(size_t size, void** data, int* error) {
  if (data) *data = nullptr;
  const size_t length = kHeaderSize + size;
  void* base = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  const int failure = base == MAP_FAILED ? 0 : AsMutex(base)->Initialize();
  if (failure) {
    munmap(base, length);
    errno = failure;
    base = MAP_FAILED;
  }
  return Adopt(base, length, data, error);
}

// What processes have left that are all gone may be incomplete, and its lock held for ever.
static bool BeginAnew(int file, size_t length) {
  if (ftruncate(file, 0) != 0) return false;
  // A file system that fills up later would end whoever touches a page that it lacks.
  errno = posix_fallocate(file, 0, static_cast<off_t>(length));
  if (errno != 0) return false;
  void* const base = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  if (base == MAP_FAILED) return false;
  errno = AsMutex(base)->Initialize();
  munmap(base, length);
  return errno == 0;
}

static bool HasSize(int file, size_t length) {
  struct stat status;
  if (fstat(file, &status) != 0) return false;
  errno = EINVAL;
  return status.st_size == static_cast<off_t>(length);
}

// Whoever uses the block holds a shared lock on the file, which his children inherit with the
// descriptor. So it stays open.
bool VSharedMemoryCache::Open(const char* path, size_t size, void** data, int* error) {
  if (data) *data = nullptr;
  const size_t length = kHeaderSize + size;
  const int file = open(path, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
  const bool isReady = file != -1 &&
                       (flock(file, LOCK_EX | LOCK_NB) != 0 || BeginAnew(file, length)) &&
                       flock(file, LOCK_SH) == 0 && HasSize(file, length);
  void* const base =
      isReady ? mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0) : MAP_FAILED;
  if (Adopt(base, length, data, error)) return true;
  if (file != -1) close(file);
  return false;
}

bool VSharedMemoryCache::OpenOrCreate(const char* path, size_t size, void** data, int* error) {
  if (Open(path, size, data, error)) return true;
  int failure;
  if (Create(size, data, &failure)) return true;
  *error = failure;
  return false;
}

void* VSharedMemoryCache::GetData() const {
  return base_ ? static_cast<char*>(base_) + kHeaderSize : nullptr;
}

int VSharedMemoryCache::Lock() {
  return base_ ? AsMutex(base_)->Lock(INT_MAX, SharedMutex::Work::NeverSleeps) : EINVAL;
}

int VSharedMemoryCache::LockUnlessStuck() {
  if (!base_) return EINVAL;
  const int result = AsMutex(base_)->Lock(isStuck_ ? 0 : 2, SharedMutex::Work::NeverSleeps);
  isStuck_ = result == ETIMEDOUT;
  return result;
}

int VSharedMemoryCache::Unlock() {
  return base_ ? AsMutex(base_)->Unlock() : EINVAL;
}

unsigned VGetProcessorCount() {
  const unsigned count = std::thread::hardware_concurrency();
  return count ? count : 2;
}
