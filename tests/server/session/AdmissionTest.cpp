/*
 * Checks whom a session admits and when it ends: by connection filters with name look-ups, the
 * master's refusal, bans after failed log-ins, and time-outs. The tests call the session's methods
 * directly, with a resolver whose answers they script, and compare the returned outcome, the last
 * log line or the recorded events. WithoutNumber puts N for the session's number, so the expected
 * texts don't depend on how many sessions came before.
 */
#include "tests/server/session/SessionFixture.h"

namespace {

TEST_F(SessionTest, FiltersDecideWithNamesThatLeadBackToTheClient) {
  // Only the name of 192.0.2.7 leads back to the client.
  server_.resolver.names = {{"192.0.2.7", "pc.example.test"},
                            {"192.0.2.8", "pc.example.test"},
                            {"192.0.2.9", "gone.example.test"}};
  server_.resolver.addresses = {{"pc.example.test", "192.0.2.7"}};
  const struct {
    const char* filter;
    const char* client;
    const char* outcome;
    const char* line;
  } cases[] = {
      {"", "192.0.2.7", "started", "100 N: Connection accepted from 192.0.2.7:4321\n"},
      {"{ip 192.0.2.7, access deny}", "192.0.2.7", "refused",
       "100 N: Connection from 192.0.2.7 rejected by filter 1\n"},
      {"{ip 192.0.2.7, access deny}", "192.0.2.8", "refused",
       "100 N: Connection from 192.0.2.8 rejected by filter 0\n"},
      {"{domain *.example.test, access allow}", "192.0.2.7", "started",
       "100 N: Connection accepted from 192.0.2.7:4321\n"},
      {"{host other.test, access allow}", "192.0.2.7", "refused",
       "100 N: Connection from 192.0.2.7 rejected by filter 0\n"},
      {"{domain *.example.test, access allow}", "192.0.2.8", "N: Connection closed",
       "100 N: Connection from 192.0.2.8 rejected because it appears to be DNS spoofing an "
       "address from host pc.example.test\n"},
      {"{domain *.example.test, access allow}", "192.0.2.9", "N: Connection closed",
       "100 N: Connection from 192.0.2.9 rejected due to filter error: Hostname lookup failed: "
       "host not found\n"},
      {"{domain *, access allow}", "192.0.2.10", "refused",
       "100 N: Connection from 192.0.2.10 rejected by filter 0\n"},
      {"{host pc.example.test, access deny} {netmask 0.0.0.0/0, access allow}", "192.0.2.10",
       "started", "100 N: Connection accepted from 192.0.2.10:4321\n"},
  };
  for (const auto& c : cases) {
    const std::string filter = c.filter;
    Configure(filter.empty() ? "" : "ConnectionFilterTableV2 {" + filter + "}");
    const auto session = NewSession();
    EXPECT_EQ(WithoutNumber(*session, session->Admit(c.client)), c.outcome) << c.filter << c.client;
    EXPECT_EQ(WithoutNumber(*session, log_->texts.back()), c.line);
  }
  // If the look-up fails, the client could have any name.
  server_.resolver.failure = msg::HostNotFoundOrServerFailed;
  const auto session = NewSession();
  EXPECT_EQ(WithoutNumber(*session, session->Admit("192.0.2.10")), "N: Connection closed");
}

TEST_F(SessionTest, TheMastersRefusalComesBeforeTheFilters) {
  Configure("ConnectionFilterTableV2 {{ip 192.0.2.7, access deny}}");
  const auto session = NewSession();
  // The filter alone would give "refused", so this outcome shows that the refusal was taken first.
  session->SetRefusal(VReportMessageParams(msg::SessionClosed).With("Full"));
  EXPECT_EQ(session->Admit(), "Full: Connection closed");
}

TEST_F(SessionTest, AddressesAreBannedAfterTooManyFailures) {
  const std::string settings = "DenyHostAfterFailure yes\nDenyHostAfterFailureCount 3\n";
  Configure(settings + "DenyHostsTemporarily yes");
  // Two failures are counted in a process of their own. The third, in this process, sets off the
  // ban, so the count is shared between processes.
  EXPECT_EQ(RunInChild([] {
              const auto session = NewSession();
              session->Connect();
              return !session->OnAuthenticationFailure() && !session->OnAuthenticationFailure();
            }),
            0);
  const auto session = NewSession();
  EXPECT_EQ(session->Admit(), "started");
  EXPECT_TRUE(session->OnAuthenticationFailure());
  EXPECT_EQ(WithoutNumber(*session, log_->texts.back()),
            "101 N: IP address 192.0.2.7 added to internal temporary deny hosts list due to 3 "
            "authentication failures in 300 seconds by user bob.\n");
  EXPECT_EQ(NewSession()->Admit(), "refused");
  EXPECT_EQ(NewSession()->Admit("192.0.2.8"), "started");

  // A log-in that succeeds takes back the failures before it.
  Configure(settings);
  const auto other = NewSession();
  other->Connect("192.0.2.8");
  EXPECT_FALSE(other->OnAuthenticationFailure() || other->OnAuthenticationFailure());
  other->RecordLoginSuccess("password");
  // Four failures in total, but two since the success, so the limit of 3 isn't reached until the
  // next.
  EXPECT_FALSE(other->OnAuthenticationFailure() || other->OnAuthenticationFailure());
  EXPECT_EQ(server_.bannedInFile, "");
  EXPECT_TRUE(other->OnAuthenticationFailure());
  EXPECT_EQ(server_.bannedInFile, "192.0.2.8 3");

  // With IPv6, one client has many addresses, so its whole network is counted.
  for (const std::string host : {"1", "2", "3"}) {
    const auto roaming = NewSession();
    roaming->Connect(("2001:db8::" + host).c_str());
    EXPECT_EQ(roaming->OnAuthenticationFailure(), host == "3");
  }

  // Five failures are more than the limit, but a client that a filter allows by address or that
  // the white list names isn't banned.
  for (const char* option : {"ConnectionFilterTableV2 {{ip 192.0.2.9, access allow}}",
                             "DenyHostsWhiteList {{ip 192.0.2.9}}"}) {
    Configure(settings + option);
    const auto trusted = NewSession();
    trusted->Connect("192.0.2.9");
    for (int i = 0; i < 5; ++i) EXPECT_FALSE(trusted->OnAuthenticationFailure()) << option;
  }
}

TEST_F(SessionTest, TimeOutsEndTheSession) {
  const auto timers = MakeObject<VTimerQueue>();
  // The session's timers go into this queue, which is driven by the test's clock. The queue is
  // local, so it's taken out of the process again at the end.
  SetProcessLoop(nullptr, timers.Get());
  TestClock clock(VTime(1'000'000));
  const auto pass = [&](int seconds) {
    clock.Set(VGetSystemTimeAsFileTime() + seconds * kFileTimeSecond);
    timers->RunDueTimers();
  };
  Configure("AuthenticationTimeout 60");

  const auto session = NewSession();
  session->StartAuthenticationTimer();
  pass(59);
  EXPECT_EQ(session->events, "");
  pass(1);
  EXPECT_EQ(WithoutNumber(*session, std::exchange(session->events, "")),
            "N: Server disconnect.  The time allowed for authentication elapsed");

  session->StartIdleTimer();
  // When the timer fires after 600 seconds, 500 of them idle, 100 are left of the limit of 600. So
  // 99 more change nothing and the next one ends the session.
  session->idleSeconds = 500;  // the client was active after the timer began
  pass(600);
  EXPECT_EQ(session->events, "");
  session->idleSeconds = 600;
  pass(99);
  EXPECT_EQ(session->events, "");
  pass(1);
  EXPECT_EQ(WithoutNumber(*session, std::exchange(session->events, "")),
            "N: Server disconnect.  Session idle time exceeded");

  session->StartIdleTimer();
  session->idleLimit = 0;  // switched off while the timer runs
  pass(600);
  EXPECT_EQ(session->events, "");
  session->idleLimit = 600;

  session->StartAuthenticationTimer();
  session->StartIdleTimer();
  session->StopTimers();
  pass(6000);
  EXPECT_EQ(session->events, "");
  SetProcessLoop(nullptr, nullptr);
}

}  // namespace
