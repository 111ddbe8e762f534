#include "Library/VUtils/system/SharedMutex.h"

#include <linux/futex.h>
#include <signal.h>

#include <cerrno>
#include <cstdint>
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

static int LockForASecond(pthread_mutex_t* mutex) {
  timespec end;
  clock_gettime(CLOCK_MONOTONIC, &end);
  end.tv_sec += 1;
  return pthread_mutex_clocklock(mutex, CLOCK_MONOTONIC, &end);
}

namespace {

struct ProcessState {
  std::string name;
  uint64_t runs = 0;  // how often the process has been given up or taken from a processor
};

ProcessState LookAt(pid_t process) {
  ProcessState state;
  std::ifstream status("/proc/" + std::to_string(process) + "/status");
  for (std::string word; status >> word;) {
    uint64_t switches = 0;
    if (word == "State:") status >> state.name;
    if (word.ends_with("_ctxt_switches:") && status >> switches) state.runs += switches;
  }
  return state;
}

// 0 when it doesn't wait in the system, or for what signals interrupt. The same twice is one wait.
uint64_t IdentifyHang(pid_t process) {
  const ProcessState state = LookAt(process);
  return state.name == "D"
             ? uint64_t{static_cast<uint32_t>(process)} << 32 | (state.runs & UINT32_MAX)
             : 0;
}

}  // namespace

// By a signal; a debugger's hold is another matter.
void KillIfStopped(pid_t process) {
  if (LookAt(process).name == "T") kill(process, SIGKILL);
}

// A robust lock is a word that holds its holder's number from the very moment when it is taken: the
// system needs that, too.
static pid_t GetHolder(const pthread_mutex_t& mutex) {
  const int word = std::atomic_ref(const_cast<int&>(mutex.__data.__lock)).load();
  return word & FUTEX_TID_MASK;
}

// A process that is killed just as the lock is handed to it takes the wake-up along, and the others
// would sleep beside a free lock. So each looks again from time to time.
int SharedMutex::Lock(int seconds) {
  int result = pthread_mutex_trylock(&mutex_);
  for (; seconds > 0 && (result == EBUSY || result == ETIMEDOUT); --seconds) {
    result = LockForASecond(&mutex_);
    const pid_t holder = result == ETIMEDOUT ? GetHolder(mutex_) : 0;
    if (holder != 0) KillIfStopped(holder);
  }
  // The last holder may have died and the lock is ours; saying so keeps it usable for those who
  // come after.
  if (result == EOWNERDEAD) return pthread_mutex_consistent(&mutex_);
  return result == EBUSY ? ETIMEDOUT : result;
}

int SharedMutex::LockUnlessHung(int seconds) {
  constexpr int kLongestHang = 3;
  int result = Lock(0);
  for (uint64_t last = 0, hungFor = 0; seconds > 0 && result == ETIMEDOUT; --seconds) {
    const pid_t holder = GetHolder(mutex_);
    const uint64_t hang = holder != 0 ? IdentifyHang(holder) : 0;
    hungFor = hang != 0 && hang == last ? hungFor + 1 : 0;
    if (hungFor == kLongestHang) hang_ = hang;
    if (hang != 0 && hang == hang_) return EDEADLK;
    last = hang;
    result = Lock(1);
  }
  return result;
}
