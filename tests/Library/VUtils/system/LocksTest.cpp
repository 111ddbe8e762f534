/*
 * Checks a lock for threads and a memory block whose lock works between processes. Forked children
 * share the parent's block and count in it, or die or stop while holding the lock, to show when
 * the next Lock succeeds. VCriticalSection returns its depth from Lock, while VSharedMemoryCache
 * returns 0 or an error number.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <thread>
#include <vector>

#include "Library/VUtils/system/VCriticalSection.h"
#include "Library/VUtils/system/VSharedMemoryCache.h"
#include "tests/support/ChildProcess.h"

TEST(VCriticalSection, HoldsOthersBackUntilTheLastUnlock) {
  const auto section = MakeObject<VCriticalSection>();
  int count = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 20000; ++round) {
        VSynchLock outer(section.Get());
        // Reading and writing are separate steps, so two threads inside at once would lose a count
        // and the total would stay below 4 * 20000 = 80000.
        const int before = count;
        {
          const VSynchLock inner(section.Get());
          count = before + 1;
        }
        // Still locked, so no other thread can have counted.
        EXPECT_EQ(count, before + 1);
        outer.Unlock();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(count, 80000);
}

TEST(VCriticalSection, StaysWithItsHolderAcrossFork) {
  const auto section = MakeObject<VCriticalSection>();
  EXPECT_EQ(section->Lock(), 1);
  EXPECT_EQ(RunInChild([&] {
              // The child inherits the parent's hold, so its first Lock makes depth 2 and it takes
              // two unlocks before Lock gives 1 again.
              const bool again = section->Lock() == 2;
              section->Unlock();
              section->Unlock();
              return again && section->Lock() == 1;
            }),
            0);
  section->Unlock();
}

TEST(VSharedMemoryCache, ProcessesWorkOnOneBlock) {
  const auto cache = MakeObject<VSharedMemoryCache>();
  void* data;
  int error;
  ASSERT_TRUE(cache->Create(2 * sizeof(int), &data, &error));
  EXPECT_EQ(data, cache->GetData());
  auto* count = static_cast<volatile int*>(data);

  std::vector<pid_t> children;
  for (int i = 0; i < 4; ++i) {
    children.push_back(fork());
    // The parent goes on forking; the child counts and leaves by _exit, so it never runs the
    // parent's checks.
    if (children.back() != 0) continue;
    for (int round = 0; round < 20000; ++round) {
      const VSynchLock lock(cache.Get());
      count[0] = count[0] + 1;
    }
    _exit(0);
  }
  for (const pid_t child : children) waitpid(child, nullptr, 0);
  EXPECT_EQ(count[0], 80000);
  EXPECT_EQ(count[1], 0);
}

TEST(VSharedMemoryCache, OutlivesAHolderThatWasKilled) {
  const auto cache = MakeObject<VSharedMemoryCache>();
  ASSERT_TRUE(cache->Create(0, nullptr, nullptr));
  // The second round shows that a lock taken over from a dead holder can be orphaned again.
  for (int i = 0; i < 2; ++i) {
    EXPECT_NE(RunInChild([&] {
                cache->Lock();
                return raise(SIGKILL) == 0;
              }),
              0);
    // SIGALRM ends the test should Lock block for good.
    alarm(30);
    EXPECT_EQ(cache->Lock(), 0);
    alarm(0);
    // No other process can unlock it.
    EXPECT_EQ(RunInChild([&] { return cache->Unlock() != 0; }), 0);
    EXPECT_EQ(cache->Unlock(), 0);
  }
}

TEST(VSharedMemoryCache, IsNotWaitedForWhileItsHolderIsStopped) {
  const auto cache = MakeObject<VSharedMemoryCache>();
  ASSERT_TRUE(cache->Create(0, nullptr, nullptr));
  const pid_t holder = fork();
  if (holder == 0) {
    cache->Lock();
    raise(SIGSTOP);
    _exit(0);
  }
  int status;
  // WUNTRACED returns once the child has stopped, by which time it has the lock.
  waitpid(holder, &status, WUNTRACED);
  alarm(30);
  EXPECT_EQ(cache->Lock(), ETIMEDOUT);
  alarm(0);
  kill(holder, SIGKILL);
  waitpid(holder, &status, 0);
  EXPECT_EQ(cache->Lock(), 0);
}

TEST(VSharedMemoryCache, HasNothingToLockWhenItCouldNotBeMade) {
  const auto cache = MakeObject<VSharedMemoryCache>();
  // Not null, so that Create is seen to reset it.
  void* data = &data;
  int error = 0;
  EXPECT_FALSE(cache->Create(SIZE_MAX / 2, &data, &error));
  EXPECT_EQ(error, ENOMEM);
  EXPECT_EQ(data, nullptr);
  EXPECT_EQ(cache->GetData(), nullptr);
  EXPECT_NE(cache->Lock(), 0);
}
