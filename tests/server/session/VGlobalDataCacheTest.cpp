#include "server/session/VGlobalDataCache.h"

#include <gtest/gtest.h>

#include <csignal>

#include "tests/support/ChildProcess.h"
#include "tests/support/TestClock.h"

namespace {

VString Address(int number) {
  return VString(("192.0.2." + std::to_string(number)).c_str());
}

class VGlobalDataCacheTest : public testing::Test {
 protected:
  VGlobalDataCacheTest() {
    VReportMessageParams error;
    EXPECT_TRUE(cache_.Create(error));
  }

  VGlobalDataCache cache_;
};

// Processes that do the same at a time; the first ones are killed in the midst of it.
template <class Work>
void RunAtOnce(int count, int killed, Work work) {
  std::vector<pid_t> children;
  for (int i = 0; i < count; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      alarm(60);
      do work();
      while (i < killed);
      _exit(0);
    }
    children.push_back(child);
  }
  for (int i = 0; i < count; ++i) {
    if (i < killed) kill(children[i], SIGKILL);
    int status;
    waitpid(children[i], &status, 0);
    EXPECT_EQ(WIFSIGNALED(status), i < killed);
  }
}

TEST_F(VGlobalDataCacheTest, ProcessesCountTogetherThoughSomeAreKilled) {
  RunAtOnce(8, 4, [&] {
    for (int i = 0; i < 250; ++i) cache_.CountAuthenticationFailure("2001:db8::a", L"bob", 3600);
  });
  const uint64_t count = cache_.CountAuthenticationFailure("2001:DB8::A", L"bob", 3600);
  EXPECT_GT(count, 1000u);
  EXPECT_EQ(cache_.CountAuthenticationFailure("2001:db8::a", L"bob", 3600), count + 1);
}

TEST_F(VGlobalDataCacheTest, FailuresAreForgottenThoughTheClockIsSetBack) {
  TestClock clock(VTime(1'000'000));
  cache_.CountAuthenticationFailure(Address(1), L"bob", 300);
  clock.SetTimeOfDayBack(3600 * kFileTimeSecond);
  clock.Set(VTime(1'000'301));
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"bob", 300), 1u);
}

TEST_F(VGlobalDataCacheTest, FailuresAreForgottenAfterTheWindow) {
  TestClock clock(VTime(1'000'000));
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"bob", 300), 1u);
  clock.Set(VTime(1'000'300));
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"bob", 300), 2u);
  clock.Set(VTime(1'000'301));
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"bob", 300), 1u);

  // Between his guesses somebody may log in himself. His address's first failure still counts.
  clock.Set(VTime(1'000'401));
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"ann", 300), 2u);
  cache_.ForgetFailuresOf(L"Bob", Address(1));
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"ann", 300), 2u);
  clock.Set(VTime(1'000'602));
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"ann", 300), 1u);
  cache_.ResetAuthenticationFailures(Address(1));
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"bob", 300), 1u);
}

TEST_F(VGlobalDataCacheTest, TheOldestAddressGivesWay) {
  constexpr int full = VGlobalDataCache::kHostLimit, kWindow = 2 * full;
  TestClock clock(VTime(1'000'000));
  for (int i = 1; i <= full; ++i) {
    clock.Set(VTime(1'000'000 + i));
    EXPECT_EQ(cache_.CountAuthenticationFailure(Address(i), L"bob", kWindow), 1u);
    cache_.Add(Address(i), 1'000'000 + i);
  }
  cache_.Add(Address(1), 2'000'000);  // banned anew: the next one is the oldest
  cache_.Add(Address(full + 1), 2'000'000);
  EXPECT_TRUE(cache_.Contains(Address(1)));
  EXPECT_FALSE(cache_.Contains(Address(2)));
  EXPECT_TRUE(cache_.Contains(Address(full + 1)));

  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(full + 1), L"bob", kWindow), 1u);
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(2), L"bob", kWindow), 2u);
  EXPECT_EQ(cache_.CountAuthenticationFailure(Address(1), L"bob", kWindow), 1u);
}

TEST_F(VGlobalDataCacheTest, BansOutliveTheProcessThatMadeThem) {
  EXPECT_EQ(RunInChild([&] {
              cache_.CountAuthenticationFailure(Address(1), L"bob", 300);
              cache_.Add(Address(1), 1000);
              cache_.Add(Address(2), 2000);
              cache_.Add(Address(1), 500);
              cache_.ResetAuthenticationFailures(Address(1));
              return true;
            }),
            0);
  EXPECT_TRUE(cache_.RemoveUntil(999).empty());
  EXPECT_TRUE(cache_.Contains(Address(1)));
  EXPECT_EQ(cache_.RemoveUntil(1000), std::vector<VString>{Address(1)});
  EXPECT_FALSE(cache_.Contains(Address(1)));
  EXPECT_TRUE(cache_.Contains(Address(2)));
}

TEST_F(VGlobalDataCacheTest, NoUserHasMoreConnectionsThanAllowed) {
  RunAtOnce(20, 0, [&] { cache_.AddUserConnection(L"ann", getpid(), 7); });
  EXPECT_EQ(cache_.GetUserConnectionCount(L"Ann"), 7u);
  EXPECT_FALSE(cache_.AddUserConnection(L"ANN", getpid(), 7));
  EXPECT_TRUE(cache_.AddUserConnection(L"bob", getpid(), 7));
  EXPECT_TRUE(cache_.AddUserConnection(L"bob", getpid(), 7));
  EXPECT_EQ(cache_.GetUserConnectionCount(L"bob"), 1u);
}

TEST_F(VGlobalDataCacheTest, TheConnectionOfAKilledProcessIsTakenBackOnce) {
  const pid_t child = fork();
  if (child == 0) {
    cache_.AddUserConnection(L"ann", getpid(), 1);
    raise(SIGKILL);
  }
  waitpid(child, nullptr, 0);
  EXPECT_FALSE(cache_.AddUserConnection(L"ann", getpid(), 1));
  EXPECT_TRUE(cache_.RemoveUserConnection(child));
  EXPECT_FALSE(cache_.RemoveUserConnection(child));
  EXPECT_TRUE(cache_.AddUserConnection(L"ann", getpid(), 1));
}

}  // namespace
