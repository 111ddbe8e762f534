#include "server/session/VGlobalDataCache.h"

#include <gtest/gtest.h>

#include <csignal>

#include "Library/VUtils/net/InternetAddress.h"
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

  pid_t AddStranger(pid_t pid, const std::string& address) {
    return cache_.AddStranger(pid, *ParseInternetAddress(address.c_str()));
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

// Somebody who opens many connections pushes out his own, not who is about to log in.
TEST_F(VGlobalDataCacheTest, TheOldestStrangerOfTheNetworkWithTheMostGivesWay) {
  const auto limit = static_cast<pid_t>(VGlobalDataCache::GetStrangerLimit());
  EXPECT_EQ(AddStranger(1, "192.0.2.1"), 0);
  EXPECT_EQ(AddStranger(2, "2001:db8:0:1::1"), 0);
  for (pid_t pid = 3; pid <= limit; ++pid) {
    EXPECT_EQ(AddStranger(pid, pid % 2 == 0 ? "2001:db8::1" : "2001:db8::2"), 0);
  }
  cache_.RemoveStranger(4);
  EXPECT_EQ(AddStranger(limit + 1, "2001:db8::3"), 0);
  EXPECT_EQ(AddStranger(limit + 2, "192.0.2.2"), 3);
  EXPECT_EQ(AddStranger(limit + 3, "2001:db8::4"), 5);
}

TEST_F(VGlobalDataCacheTest, ManyNetworksOfOneSitePushOutTheirOwn) {
  const auto limit = static_cast<pid_t>(VGlobalDataCache::GetStrangerLimit());
  EXPECT_EQ(AddStranger(1, "2001:db8:a::1"), 0);
  for (pid_t pid = 2; pid <= limit; ++pid) {
    EXPECT_EQ(AddStranger(pid, "2001:db8:b:" + std::to_string(pid) + "::1"), 0);
  }
  EXPECT_EQ(AddStranger(limit + 1, "2001:db8:b::1"), 2);
  EXPECT_EQ(AddStranger(limit + 2, "192.0.2.1"), 3);
}

// There the whole of IPv4 lies in one network.
TEST_F(VGlobalDataCacheTest, EachClientBehindATranslatorHasPlacesOfHisOwn) {
  const auto limit = static_cast<pid_t>(VGlobalDataCache::GetStrangerLimit());
  EXPECT_EQ(AddStranger(1, "64:ff9b::c000:201"), 0);
  for (pid_t pid = 2; pid <= limit; ++pid) EXPECT_EQ(AddStranger(pid, "64:ff9b::c000:202"), 0);
  EXPECT_EQ(AddStranger(limit + 1, "64:ff9b::c000:203"), 2);
  EXPECT_EQ(cache_.TakeStrangerFor(*ParseInternetAddress("64:ff9b::c000:204")), 3);
}

// He could otherwise hold a place from each of his addresses.
TEST_F(VGlobalDataCacheTest, WhoHasLoggedOffIsTheFirstToGiveWay) {
  for (pid_t pid = 1; pid <= 3; ++pid) AddStranger(pid, "192.0.2.1");
  EXPECT_EQ(cache_.AddFormerUser(4), 0);
  const AddressPointer newcomer = ParseInternetAddress("192.0.2.1");
  EXPECT_EQ(cache_.TakeStrangerFor(*newcomer), 4);
  EXPECT_EQ(cache_.TakeStrangerFor(*newcomer), 0);
}

TEST_F(VGlobalDataCacheTest, OnlyStrangersWhoLeaveAreNotCounted) {
  for (pid_t pid = 1; pid <= 3; ++pid) cache_.AddStranger(pid, *ParseInternetAddress("192.0.2.1"));
  const AddressPointer newcomer = ParseInternetAddress("192.0.2.9");
  EXPECT_EQ(cache_.TakeStrangerFor(*newcomer), 1);
  EXPECT_EQ(cache_.TakeStrangerFor(*newcomer), 2);
  EXPECT_EQ(cache_.CountLeaving(), 2u);
  EXPECT_FALSE(cache_.KeepStranger(1));  // who logs in at the last moment: there would be one more
  EXPECT_TRUE(cache_.KeepStranger(3));
  cache_.AddStranger(3, *ParseInternetAddress("192.0.2.1"));
  cache_.RemoveStranger(1);
  EXPECT_EQ(cache_.CountLeaving(), 1u);

  // Their commands still run.
  cache_.AddStranger(4, *ParseInternetAddress("192.0.2.1"));
  for (const pid_t pid : {2, 3}) cache_.AddLeaving(pid);
  EXPECT_EQ(cache_.CountLeaving(), 2u);
  EXPECT_EQ(cache_.TakeStrangerFor(*newcomer), 0);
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

TEST_F(VGlobalDataCacheTest, AsManyGuessesRunAsTheAddressHasFailuresLeft) {
  TestClock clock(VTime(1'000'000));
  const auto begin = [&](pid_t process, int address = 1) {
    return cache_.BeginGuess(process, Address(address), 3, 300);
  };
  EXPECT_TRUE(begin(1) && begin(2) && begin(3) && begin(3));
  EXPECT_FALSE(begin(4));
  EXPECT_TRUE(begin(4, 2));
  cache_.CountAuthenticationFailure(Address(1), L"bob", 300);
  cache_.EndGuess(1);
  EXPECT_FALSE(begin(5));
  cache_.RemoveStranger(2);  // killed
  EXPECT_TRUE(begin(5));

  clock.Set(VTime(1'000'031));  // they hang
  for (int i = 0; i < 5; ++i) cache_.CountAuthenticationFailure(Address(1), L"bob", 300);
  EXPECT_TRUE(begin(6));  // though an earlier configuration allowed more failures
  EXPECT_FALSE(begin(7));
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
