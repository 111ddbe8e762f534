#pragma once

#include <pthread.h>
#include <sys/types.h>

// For whoever has waited for it in vain.
bool KillIfStopped(pid_t process);

// Whoever takes such a one after a holder that was killed gets EOWNERDEAD, and calls
// pthread_mutex_consistent.
int InitializeRobustMutex(pthread_mutex_t* mutex);

// A lock in memory that processes share, which all its users may write. It outlives a holder that
// was killed. It isn't recursive.
//
// Nobody can hold up the others by stopping a process of his: one that is stopped while somebody
// has waited for its lock is killed, after some milliseconds. Else he could let it go on just
// before.
class SharedMutex {
 public:
  int Initialize() { return InitializeRobustMutex(&mutex_); }  // 0 or an errno, as all of these
  // What holders do meanwhile. Where none of them ever sleeps, one that does was frozen by his
  // user, and is killed after a second.
  enum class Work { MaySleep, NeverSleeps };
  int Lock(int seconds, Work work = Work::MaySleep);  // ETIMEDOUT after these
  // EBUSY where another has it. Looks after no holder, and so costs next to nothing.
  int TryLock();
  int Unlock() { return pthread_mutex_unlock(&mutex_); }

 private:
  bool KillStoppedHolder() const;
  void KillSleepingHolder() const;

  pthread_mutex_t mutex_;
};
