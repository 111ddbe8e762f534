#include <gtest/gtest.h>

#include "httpsd/logins/VGlobalTokenCache.h"
#include "tests/support/TestClock.h"

namespace {

constexpr time_t kStart = 1'000'000;
constexpr char kAddress[] = "192.0.2.7";

class TokenCacheTest : public testing::Test {
 protected:
  void SetUp() override {
    VReportMessageParams error;
    ASSERT_TRUE(cache_.Create(error));
  }

  void SetTime(time_t seconds) { clock_.Set(VTime(kStart + seconds)); }

  static std::string Token(uint32_t number) {
    return std::to_string(number).append(95, 'a').substr(0, VGlobalTokenCache::kTokenLength);
  }

  // Adds the log-in of a browser, whose request runs in the process `number`.
  std::optional<VGlobalTokenCache::Hold> Add(uint32_t number, std::string_view address = kAddress) {
    SharedLogin login = {.sessionNumber = number,
                         .outlivesConnections = true,
                         .idleSeconds = 600,
                         .lastActivity = VTime::Now().GetTime(),
                         .hardExpiry = VTime::Now().GetTime() + 3600};
    address.copy(login.clientAddress, sizeof login.clientAddress - 1);
    return cache_.AddToken(Token(number), login, static_cast<pid_t>(number), ended_);
  }

  // Uses the token on another connection. Returns why it is refused, if it is.
  std::optional<TokenEnd> Visit(uint32_t number, const char* address = kAddress) {
    constexpr pid_t kVisitor = 1'000'000;
    TokenEnd reason;
    if (!cache_.JoinToken(Token(number), address, kVisitor, reason, ended_)) return reason;
    cache_.RemoveConnection(kVisitor, ended_);
    return {};
  }

  std::vector<uint32_t> TakeEnded() {
    std::vector<uint32_t> numbers;
    for (const EndedLogin& end : std::exchange(ended_, {})) {
      numbers.push_back(end.login.sessionNumber);
    }
    return numbers;
  }

  TestClock clock_{VTime(kStart)};
  VGlobalTokenCache cache_;
  VGlobalTokenCache::EndedList ended_;
};

TEST_F(TokenCacheTest, ClocksRunFromTheLogInAndFromTheLastRequest) {
  cache_.EndRequest(*Add(1));
  const auto running = Add(2);
  SetTime(599);
  EXPECT_EQ(Visit(1), std::nullopt);
  SetTime(1198);
  cache_.Sweep(ended_);
  EXPECT_TRUE(ended_.empty());
  SetTime(1199);
  EXPECT_EQ(Visit(1), TokenEnd::Idle);  // without a sweep

  SetTime(1199 + 1799);
  cache_.Sweep(ended_);
  EXPECT_EQ(Visit(1), TokenEnd::Idle);
  EXPECT_EQ(Visit(2), std::nullopt);
  SetTime(3600);
  cache_.Sweep(ended_);
  EXPECT_EQ(Visit(1), TokenEnd::Unknown);
  EXPECT_EQ(cache_.BeginRequest(*running, ended_), TokenEnd::HardExpiry);
  EXPECT_EQ(TakeEnded(), (std::vector<uint32_t>{1, 2}));
}

// A browser chooses IPv4 or IPv6 anew for each connection.
TEST_F(TokenCacheTest, ALogInHasOneAddressOfEachFamily) {
  struct Visited {
    const char* address;
    std::optional<TokenEnd> refusal;
  };
  const std::vector<Visited> visits[] = {
      // Each log-in comes from the first address of its list.
      {{kAddress, {}},
       {"2001:db8:0:1::5", {}},
       {kAddress, {}},
       {"2001:db8:0:1:aaaa::6", {}},
       {"2001:db8:0:2::5", TokenEnd::NewAddress}},
      {{"2001:db8::5", {}},
       {kAddress, {}},
       {"2001:db8::6", {}},
       {"192.0.2.8", TokenEnd::NewAddress},
       {"2001:db8::5", TokenEnd::NewAddress}},
      {{kAddress, {}}, {"", TokenEnd::NewAddress}, {kAddress, TokenEnd::NewAddress}},
  };
  uint32_t number = 0;
  for (const auto& login : visits) {
    ASSERT_TRUE(Add(++number, login[0].address));
    for (const auto& [address, refusal] : login) {
      EXPECT_EQ(Visit(number, address), refusal) << address;
    }
  }
}

// A proxy's connection leaves a log-in when it sends another user's request.
TEST_F(TokenCacheTest, ALogInByPasswordWaitsForTheNextConnectionAnHourAtMost) {
  using Leaving = VGlobalTokenCache::Leaving;
  const SharedLogin login = {.passwordRecheckTime = kStart + 3600, .hardExpiry = kStart + 100'000};
  ASSERT_TRUE(cache_.AddToken(Token(1), login, 1, ended_));
  EXPECT_FALSE(cache_.TakeToken(Token(1), 2, ended_));
  cache_.RemoveConnection(1, ended_, Leaving::ForAnotherLogin);
  SetTime(3599);
  EXPECT_TRUE(cache_.TakeToken(Token(1), 2, ended_));
  EXPECT_FALSE(cache_.TakeToken(Token(1), 3, ended_));
  cache_.RemoveConnection(2, ended_);
  EXPECT_TRUE(ended_.empty());
  SetTime(3600);
  EXPECT_FALSE(cache_.TakeToken(Token(1), 3, ended_));
  EXPECT_EQ(ended_.size(), 1u);
}

TEST_F(TokenCacheTest, ALogInByPasswordThatLogsOffAfterAnHourHasNotExpired) {
  const SharedLogin login = {.passwordRecheckTime = kStart + 3600, .hardExpiry = kStart + 100'000};
  ASSERT_TRUE(cache_.AddToken(Token(1), login, 1, ended_));
  SetTime(3601);
  cache_.RemoveConnection(1, ended_, VGlobalTokenCache::Leaving::LoggedOff);
  ASSERT_EQ(ended_.size(), 1u);
  EXPECT_EQ(ended_[0].reason, TokenEnd::Logout);
}

// Finding the umask runs the user's login scripts.
TEST_F(TokenCacheTest, TheUmaskThatOneConnectionFindsServesTheNext) {
  cache_.EndRequest(*Add(1), 027);
  TokenEnd reason;
  const auto next = cache_.JoinToken(Token(1), kAddress, 7, reason, ended_);
  ASSERT_TRUE(next);
  EXPECT_EQ(next->login.umask, 027u);
}

TEST_F(TokenCacheTest, EndedTokensGiveWayFirstThenTheLeastRecentlyUsed) {
  std::vector<VGlobalTokenCache::Hold> holds;
  for (uint32_t number = 1; number <= VGlobalTokenCache::kTokenLimit; ++number) {
    holds.push_back(Add(number).value());
  }
  SetTime(1);
  for (const auto& hold : holds) {
    if (hold.login.sessionNumber != 30) cache_.EndRequest(hold);
  }
  cache_.EndToken(Token(40), TokenEnd::Killed, ended_);
  EXPECT_EQ(Visit(40), TokenEnd::Killed);
  EXPECT_TRUE(Add(5001));
  EXPECT_EQ(TakeEnded(), std::vector<uint32_t>{40});
  EXPECT_TRUE(Add(5002));
  EXPECT_EQ(TakeEnded(), std::vector<uint32_t>{30});
  // The record of log-in 30 now holds another one, which the old connection must not use.
  EXPECT_EQ(cache_.BeginRequest(holds[29], ended_), TokenEnd::Unknown);
  EXPECT_EQ(cache_.BeginRequest(holds[19], ended_), std::nullopt);
}

}  // namespace
