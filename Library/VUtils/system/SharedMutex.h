#pragma once

#include <pthread.h>
#include <sys/types.h>

#include <atomic>
#include <cstdint>

// For whoever has waited for it in vain.
void KillIfStopped(pid_t process);

// Whoever takes such a one after a holder that was killed gets EOWNERDEAD, and calls
// pthread_mutex_consistent.
int InitializeRobustMutex(pthread_mutex_t* mutex);

// A lock in memory that processes share, which all its users may write. It outlives a holder that
// was killed. It isn't recursive.
//
// Nobody can hold up the others by stopping a process of his: one that is stopped while somebody
// has waited a second for its lock is killed.
class SharedMutex {
 public:
  int Initialize() { return InitializeRobustMutex(&mutex_); }  // 0 or an errno, as all of these
  int Lock(int seconds);                                       // ETIMEDOUT after these
  // For what can be done without the lock: EDEADLK when its holder has hung in the system for some
  // seconds, as with a dead disk. Nobody can end such a process.
  int LockUnlessHung(int seconds);
  int Unlock() { return pthread_mutex_unlock(&mutex_); }

 private:
  pthread_mutex_t mutex_;
  std::atomic<uint64_t> hang_;  // which of them somebody has seen last
};
