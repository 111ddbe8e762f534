// The processes of a running daemon.

#include <sys/resource.h>

#include "tests/server/daemon/DaemonFixture.h"

TEST_F(DaemonTest, ReloadsItsConfiguration) {
  Start();
  Configure("MaximumTotalConnections 1\nNoSuchOption 1\n");
  kill(master_, SIGHUP);
  EXPECT_TRUE(WaitForLog("NoSuchOption"));
  const Client first(port_), second(port_);
  EXPECT_NE(Greeting(first).pid, 0);
  EXPECT_NE(Greeting(second).pid, 0);
  EXPECT_EQ(CountInLog("configuration has been changed"), 0u);

  Configure("MaximumTotalConnections 1\nSendDisconnectErrorsToClient yes\n");
  EXPECT_EQ(Run({"-reload", "-f", "config"}).front(), '0');
  EXPECT_TRUE(WaitForLog("'Greeter' configuration has been changed"));
  EXPECT_EQ(Client(port_).ReadLine(), "Server disconnect.  Total connection limit exceeded");
}

TEST_F(DaemonTest, CountsManyConnections) {
  constexpr int kLimit = 500;
  Configure("MaximumTotalConnections 500\n");
  Start();
  std::vector<Client> clients;
  for (int i = 0; i < kLimit; ++i) clients.emplace_back(port_);
  pid_t last = 0;
  for (const Client& client : clients) {
    last = Greeting(client).pid;
    ASSERT_NE(last, 0);
  }
  EXPECT_EQ(Client(port_).ReadLine(), "");

  // A killed session gives its place back.
  kill(last, SIGKILL);
  ASSERT_TRUE(WaitForLog("Child " + std::to_string(last) + " died with status code 00009"));
  clients.pop_back();
  clients.emplace_back(port_);
  EXPECT_EQ(Greeting(clients.back()).count, kLimit);

  clients.clear();
  EXPECT_TRUE(WaitForLog(" died with status code ", kLimit + 1));
  EXPECT_EQ(Greeting(Client(port_)).count, 1);
}

TEST_F(DaemonTest, SessionsOutliveTheMaster) {
  Start();
  pid_t session;
  {
    const Client client(port_);
    session = Greeting(client).pid;
    EXPECT_EQ(Stop(), 0);
    EXPECT_EQ(kill(session, 0), 0);
  }
  EXPECT_EQ(WaitForEnd(session), 0);
}

TEST_F(DaemonTest, SessionsHaveTimersOfTheirOwn) {
  Start();
  const Client client(port_);
  EXPECT_NE(Greeting(client).pid, 0);
  EXPECT_EQ(client.ReadLine(), "still here");
  EXPECT_TRUE(WaitForLog("clock of " + std::to_string(master_)));
  EXPECT_EQ(CountInLog("clock of "), 1u);
}

TEST_F(DaemonTest, GoesOnWhenThereAreDescriptorsAgain) {
  Start();
  const std::string descriptors = "/proc/" + std::to_string(master_) + "/fd/";
  rlim_t firstFree = 0;
  while (std::filesystem::exists(
      std::filesystem::symlink_status(descriptors + std::to_string(firstFree)))) {
    ++firstFree;
  }
  rlimit limit;
  prlimit(master_, RLIMIT_NOFILE, nullptr, &limit);
  const rlimit exhausted = {firstFree, limit.rlim_max};
  prlimit(master_, RLIMIT_NOFILE, &exhausted, nullptr);

  const Client client(port_);
  EXPECT_TRUE(WaitForLog("Error accepting incoming connection (24): Too many open files"));
  prlimit(master_, RLIMIT_NOFILE, &limit, nullptr);
  EXPECT_NE(Greeting(client).pid, 0);
  EXPECT_EQ(CountInLog("Error accepting"), 1u);
}
