#include "Library/VUtils/system/VCriticalSection.h"

VCriticalSection::VCriticalSection() {
  pthread_mutex_init(&mutex_, nullptr);
}

VCriticalSection::~VCriticalSection() {
  pthread_mutex_destroy(&mutex_);
}

int VCriticalSection::Lock() {
  // Only the thread that holds the lock finds itself in owner_, so this needs no lock.
  const pthread_t self = pthread_self();
  if (owner_.load(std::memory_order_relaxed) == self) return ++depth_;
  pthread_mutex_lock(&mutex_);
  owner_.store(self, std::memory_order_relaxed);
  return depth_ = 1;
}

int VCriticalSection::Unlock() {
  if (--depth_ > 0) return depth_;
  owner_.store(pthread_t{}, std::memory_order_relaxed);
  pthread_mutex_unlock(&mutex_);
  return 0;
}
