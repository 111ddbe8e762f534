#pragma once

#include <pthread.h>

#include <atomic>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/system/ISynchObject.h"

// A lock between the threads of one process that its holder may take again.
class VCriticalSection final : public VUnknown<ISynchObject> {
 public:
  VCriticalSection();
  ~VCriticalSection() override;

  int Lock() override;  // how often the calling thread now holds it
  int Unlock() override;

 private:
  pthread_mutex_t mutex_;
  std::atomic<pthread_t> owner_{};
  std::atomic<int> depth_ = 0;
};
