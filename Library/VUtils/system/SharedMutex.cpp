#include "Library/VUtils/system/SharedMutex.h"

#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <fstream>
#include <string>

int InitializeRobustMutex(pthread_mutex_t* mutex) {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
  pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
  const int error = pthread_mutex_init(mutex, &attributes);
  pthread_mutexattr_destroy(&attributes);
  return error;
}

int SharedMutex::Initialize() {
  holder_ = 0;
  return InitializeRobustMutex(&mutex_);
}

static int LockForASecond(pthread_mutex_t* mutex) {
  timespec end;
  clock_gettime(CLOCK_MONOTONIC, &end);
  end.tv_sec += 1;
  return pthread_mutex_clocklock(mutex, CLOCK_MONOTONIC, &end);
}

// By a signal; a debugger's hold is another matter.
static bool IsStopped(pid_t process) {
  std::ifstream status("/proc/" + std::to_string(process) + "/status");
  for (std::string word; status >> word;) {
    if (word == "State:") return status >> word && word == "T";
  }
  return false;
}

void SharedMutex::KillStoppedHolder() const {
  const pid_t holder = holder_;
  if (holder != 0 && IsStopped(holder) && holder_ == holder) kill(holder, SIGKILL);
}

// A process that is killed just as the lock is handed to it takes the wake-up along, and the others
// would sleep beside a free lock. So each looks again from time to time.
int SharedMutex::Lock(int seconds) {
  int result = pthread_mutex_trylock(&mutex_);
  for (; seconds > 0 && (result == EBUSY || result == ETIMEDOUT); --seconds) {
    result = LockForASecond(&mutex_);
    if (result == ETIMEDOUT) KillStoppedHolder();
  }
  // The last holder may have died and the lock is ours; saying so keeps it usable for those who
  // come after.
  if (result == EOWNERDEAD) result = pthread_mutex_consistent(&mutex_);
  if (result == 0) holder_ = getpid();
  return result == EBUSY ? ETIMEDOUT : result;
}

int SharedMutex::Unlock() {
  if (holder_ == getpid()) holder_ = 0;
  return pthread_mutex_unlock(&mutex_);
}
