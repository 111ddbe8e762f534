#pragma once

#include <cstddef>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/system/ISynchObject.h"

// A block of memory that a process shares with the children it forks afterwards, or with all that
// open the same file, and the lock that guards it. The lock waits without limit and outlives a
// holder that was killed, whose last change may be incomplete. It isn't recursive.
class VSharedMemoryCache : public VUnknown<ISynchObject> {
 public:
  VSharedMemoryCache() = default;
  ~VSharedMemoryCache() override;
  VSharedMemoryCache(const VSharedMemoryCache&) = delete;
  VSharedMemoryCache& operator=(const VSharedMemoryCache&) = delete;

  // Once, before the first fork. False with an errno in *error; the object then has no data.
  bool Create(size_t size, void** data, int* error);
  // The same for a block that lasts as long as a process has it open, or a child of one. The file
  // itself stays. It should lie where only the processes' own user may create files.
  bool Open(const char* path, size_t size, void** data, int* error);
  // The same, or else as Create. *error then says why there is no file, and is 0 if there is.
  bool OpenOrCreate(const char* path, size_t size, void** data, int* error);
  void* GetData() const;  // zeroed when created; null when nothing is mapped

  // 0, or an errno: then the lock isn't held and the data must not be touched.
  int Lock() override;
  int Unlock() override;
  // For what can be done without the data: gives up after two seconds, and from then on at once,
  // until the lock is free again.
  int LockUnlessStuck();

 private:
  bool Adopt(void* base, size_t length, void** data, int* error);

  void* base_ = nullptr;
  size_t length_ = 0;
  bool isStuck_ = false;
};

// Processors of this machine, 2 when unknown.
unsigned VGetProcessorCount();
