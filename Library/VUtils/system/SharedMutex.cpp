#include "Library/VUtils/system/SharedMutex.h"

#include <linux/futex.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <fstream>
#include <string>

using namespace std::chrono_literals;

int InitializeRobustMutex(pthread_mutex_t* mutex) {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
  pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
  const int error = pthread_mutex_init(mutex, &attributes);
  pthread_mutexattr_destroy(&attributes);
  return error;
}

static int LockFor(pthread_mutex_t* mutex, std::chrono::milliseconds time) {
  const auto end = std::chrono::steady_clock::now().time_since_epoch() + time;  // CLOCK_MONOTONIC
  const auto seconds = std::chrono::floor<std::chrono::seconds>(end);
  const timespec limit = {seconds.count(), (end - seconds) / 1ns};
  return pthread_mutex_clocklock(mutex, CLOCK_MONOTONIC, &limit);
}

// Empty when it has ended.
static std::string GetState(pid_t process) {
  std::ifstream status("/proc/" + std::to_string(process) + "/status");
  std::string word;
  while (status >> word && word != "State:") continue;
  return status >> word ? word : "";
}

// By a signal; a debugger's hold is another matter.
bool KillIfStopped(pid_t process) {
  return GetState(process) == "T" && kill(process, SIGKILL) == 0;
}

// A robust lock is a word that holds its holder's number from the very moment when it is taken: the
// system needs that, too.
static pid_t GetHolder(const pthread_mutex_t& mutex) {
  const int word = std::atomic_ref(const_cast<int&>(mutex.__data.__lock)).load();
  return word & FUTEX_TID_MASK;
}

bool SharedMutex::KillStoppedHolder() const {
  const pid_t holder = GetHolder(mutex_);
  return holder != 0 && KillIfStopped(holder);
}

// Looks more than once: one that has just let go may sleep by now.
void SharedMutex::KillSleepingHolder() const {
  const pid_t holder = GetHolder(mutex_);
  for (int looks = 0; looks < 10; ++looks) {
    if (holder == 0 || GetState(holder) != "S" || GetHolder(mutex_) != holder) return;
    usleep(1000);
  }
  kill(holder, SIGKILL);
}

// The last holder may have died and the lock is ours; saying so keeps it usable for those who come
// after.
static int Keep(pthread_mutex_t* mutex, int result) {
  return result == EOWNERDEAD ? pthread_mutex_consistent(mutex) : result;
}

int SharedMutex::TryLock() {
  return Keep(&mutex_, pthread_mutex_trylock(&mutex_));
}

// A process that is killed just as the lock is handed to it takes the wake-up along, and the others
// would sleep beside a free lock. So each looks again from time to time.
int SharedMutex::Lock(int seconds, Work work) {
  constexpr std::chrono::milliseconds kSecond = 1s;
  int result = pthread_mutex_trylock(&mutex_);
  // Also for who won't wait: nobody else may come who does.
  if (result == EBUSY && seconds == 0 && KillStoppedHolder()) result = LockFor(&mutex_, kSecond);
  std::chrono::milliseconds pause = 10ms, left = seconds * kSecond;
  for (; left > 0ms && (result == EBUSY || result == ETIMEDOUT); left -= pause) {
    pause = std::min({2 * pause, kSecond, left});
    result = LockFor(&mutex_, pause);
    if (result != ETIMEDOUT || KillStoppedHolder()) continue;
    if (work == Work::NeverSleeps && pause > kSecond / 2) KillSleepingHolder();
  }
  return result == EBUSY ? ETIMEDOUT : Keep(&mutex_, result);
}
