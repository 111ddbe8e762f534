#pragma once

#include <pthread.h>

#include <atomic>

#include "Library/VUtils/objects/VUnknown.h"
#include "Library/VUtils/system/ISynchObject.h"

// A recursive mutex. It counts the recursion itself, because the system's recursive mutex
// identifies its owner by thread id, which changes across fork().
class VCriticalSection final : public VUnknown<ISynchObject> {
 public:
  VCriticalSection();
  ~VCriticalSection() override;

  int Lock() override;    // how often the calling thread now holds it
  int Unlock() override;  // how often it still does

 private:
  pthread_mutex_t mutex_;
  std::atomic<pthread_t> owner_{};  // none while it is free
  int depth_ = 0;                   // the holder's
};
