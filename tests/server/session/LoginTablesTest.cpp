/*
 * Checks the tables of failed log-ins, bans and user connections that several processes share. The
 * fixture creates them before a test forks, so what a child writes is there for the parent, even
 * if the child is killed. A test clock moves the time, so windows of minutes pass at once.
 */
#include "server/session/LoginTables.h"

#include <gtest/gtest.h>

#include <csignal>

#include "tests/support/ChildProcess.h"
#include "tests/support/TestClock.h"

namespace {

VString Address(int number) {
  return VString(("192.0.2." + std::to_string(number)).c_str());
}

class LoginTablesTest : public testing::Test {
 protected:
  LoginTablesTest() {
    VReportMessageParams error;
    EXPECT_TRUE(tables_.Create(error));
  }

  LoginTables tables_;
};

// Runs the same work in several processes at a time. The first `killed` ones are killed during it.
template <class Work>
void RunAtOnce(int count, int killed, Work work) {
  std::vector<pid_t> children;
  for (int i = 0; i < count; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // A child that hangs, as on a lock left by a killed one, is ended by the alarm and then
      // counts as signalled, which fails the check below. The children to be killed repeat their
      // work, so that the signal finds them in it.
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

TEST_F(LoginTablesTest, ProcessesCountTogetherThoughSomeAreKilled) {
  RunAtOnce(8, 4, [&] {
    for (int i = 0; i < 250; ++i) tables_.CountAuthenticationFailure("2001:db8::a", L"bob", 3600);
  });
  // The four survivors count 250 each, which makes 1000, and this call adds one more. The case of
  // the letters in the address makes no difference.
  const uint64_t count = tables_.CountAuthenticationFailure("2001:DB8::A", L"bob", 3600);
  EXPECT_GT(count, 1000u);
  EXPECT_EQ(tables_.CountAuthenticationFailure("2001:db8::a", L"bob", 3600), count + 1);
}

TEST_F(LoginTablesTest, FailuresAreForgottenThoughTheClockIsSetBack) {
  TestClock clock(VTime(1'000'000));
  tables_.CountAuthenticationFailure(Address(1), L"bob", 300);
  // 301 seconds pass though the time of day goes back an hour, so the window can't depend on the
  // latter.
  clock.SetTimeOfDayBack(3600 * kFileTimeSecond);
  clock.Set(VTime(1'000'301));
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"bob", 300), 1u);
}

TEST_F(LoginTablesTest, FailuresAreForgottenAfterTheWindow) {
  TestClock clock(VTime(1'000'000));
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"bob", 300), 1u);
  clock.Set(VTime(1'000'300));
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"bob", 300), 2u);
  clock.Set(VTime(1'000'301));
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"bob", 300), 1u);

  // An attacker may log in to an own account between two guesses. The window still begins at the
  // first failure of the address.
  clock.Set(VTime(1'000'401));
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"ann", 300), 2u);
  // Takes back bob's failure alone, whatever the case of the name, so ann's one remains and the
  // next makes 2. The window still runs from 301 and is over at 602.
  tables_.ForgetFailures(Address(1), L"Bob");
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"ann", 300), 2u);
  clock.Set(VTime(1'000'602));
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"ann", 300), 1u);
  tables_.ForgetFailures(Address(1));
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"bob", 300), 1u);
}

TEST_F(LoginTablesTest, TheOldestAddressGivesWay) {
  constexpr int full = LoginTables::kHostEntries, kWindow = 2 * full;
  TestClock clock(VTime(1'000'000));
  for (int i = 1; i <= full; ++i) {
    clock.Set(VTime(1'000'000 + i));
    EXPECT_EQ(tables_.CountAuthenticationFailure(Address(i), L"bob", kWindow), 1u);
    tables_.Add(Address(i), 1'000'000 + i);
  }
  tables_.Add(Address(1), 2'000'000);  // banned anew: the next one is the oldest
  tables_.Add(Address(full + 1), 2'000'000);
  EXPECT_TRUE(tables_.Contains(Address(1)));
  EXPECT_FALSE(tables_.Contains(Address(2)));
  EXPECT_TRUE(tables_.Contains(Address(full + 1)));

  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(full + 1), L"bob", kWindow), 1u);
  // Address 1 has the oldest failure and lost its place to the new address, so it begins again at
  // 1. It comes last because its return pushes out the oldest in turn, which would be address 2.
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(2), L"bob", kWindow), 2u);
  EXPECT_EQ(tables_.CountAuthenticationFailure(Address(1), L"bob", kWindow), 1u);
}

TEST_F(LoginTablesTest, BansOutliveTheProcessThatMadeThem) {
  EXPECT_EQ(RunInChild([&] {
              tables_.CountAuthenticationFailure(Address(1), L"bob", 300);
              tables_.Add(Address(1), 1000);
              tables_.Add(Address(2), 2000);
              // A shorter ban doesn't replace the longer one: address 1 stays banned until 1000,
              // and that moment is included in RemoveUntil.
              tables_.Add(Address(1), 500);
              tables_.ForgetFailures(Address(1));
              return true;
            }),
            0);
  EXPECT_TRUE(tables_.RemoveUntil(999).empty());
  EXPECT_TRUE(tables_.Contains(Address(1)));
  EXPECT_EQ(tables_.RemoveUntil(1000), std::vector<VString>{Address(1)});
  EXPECT_FALSE(tables_.Contains(Address(1)));
  EXPECT_TRUE(tables_.Contains(Address(2)));
}

TEST_F(LoginTablesTest, NoUserHasMoreConnectionsThanAllowed) {
  RunAtOnce(20, 0, [&] { tables_.AddUserConnection(L"ann", getpid(), 7); });
  EXPECT_EQ(tables_.GetUserConnectionCount(L"Ann"), 7u);
  EXPECT_FALSE(tables_.AddUserConnection(L"ANN", getpid(), 7));
  EXPECT_TRUE(tables_.AddUserConnection(L"bob", getpid(), 7));
  EXPECT_TRUE(tables_.AddUserConnection(L"bob", getpid(), 7));
  EXPECT_EQ(tables_.GetUserConnectionCount(L"bob"), 1u);
}

TEST_F(LoginTablesTest, TheConnectionOfAKilledProcessIsTakenBackOnce) {
  const pid_t child = fork();
  if (child == 0) {
    tables_.AddUserConnection(L"ann", getpid(), 1);
    raise(SIGKILL);
  }
  waitpid(child, nullptr, 0);
  EXPECT_FALSE(tables_.AddUserConnection(L"ann", getpid(), 1));
  // The killed process couldn't give back its place, so the parent does it by the process number.
  // A second try finds nothing, so the count can't drop twice.
  EXPECT_TRUE(tables_.RemoveUserConnection(child));
  EXPECT_FALSE(tables_.RemoveUserConnection(child));
  EXPECT_TRUE(tables_.AddUserConnection(L"ann", getpid(), 1));
}

}  // namespace
