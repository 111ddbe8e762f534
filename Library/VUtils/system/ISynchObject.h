#pragma once

#include "Library/VUtils/objects/VUnknownPointer.h"

// A lock. What the calls answer differs: VSharedMemoryCache gives 0 or an errno, VCriticalSection
// how often the lock is held. VSynchLock doesn't look at it.
class ISynchObject : public IUnknown {
 public:
  virtual int Lock() = 0;
  virtual int Unlock() = 0;
};

// Holds a lock for one scope; it may be unlocked early and locked again. A null object locks
// nothing.
class VSynchLock {
 public:
  explicit VSynchLock(ISynchObject* object, bool lockNow = true)
      : object_(VUnknownPointer<ISynchObject>::Retain(object)) {
    if (lockNow) Lock();
  }
  ~VSynchLock() {
    if (held_) Unlock();
  }
  VSynchLock(const VSynchLock&) = delete;
  VSynchLock& operator=(const VSynchLock&) = delete;

  void Lock() {
    if (object_) object_->Lock();
    held_ = true;
  }
  void Unlock() {
    if (object_) object_->Unlock();
    held_ = false;
  }

 private:
  VUnknownPointer<ISynchObject> object_;
  bool held_ = false;
};
