#pragma once

#include <cstddef>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/system/ISynchObject.h"

// A block of memory that a process shares with the children it forks afterwards, and the lock that
// guards it. The lock outlives a holder that was killed, whose last change may be incomplete. It
// isn't recursive.
class VSharedMemoryCache : public VUnknown<ISynchObject> {
 public:
  VSharedMemoryCache() = default;
  ~VSharedMemoryCache() override;
  VSharedMemoryCache(const VSharedMemoryCache&) = delete;
  VSharedMemoryCache& operator=(const VSharedMemoryCache&) = delete;

  // Once, before the first fork. False with an errno in *error; the object then has no data.
  bool Create(size_t size, void** data, int* error);
  void* GetData() const;  // zeroed when created; null when nothing is mapped

  // 0, or an errno: then the lock isn't held and the data must not be touched. Lock waits for two
  // seconds at most, as the process that holds the lock may have been stopped.
  int Lock() override;
  int Unlock() override;

 private:
  void* base_ = nullptr;
  size_t length_ = 0;
};
