// The processes of a running daemon.

#include <sys/resource.h>
#include <sys/stat.h>

#include <chrono>
#include <thread>

#include "tests/server/daemon/DaemonFixture.h"

TEST_F(DaemonTest, ReloadsItsConfiguration) {
  Start();
  // The unknown option makes this reload fail as a whole, so the limit of 1 mustn't count either:
  // both clients below are greeted.
  Configure("MaximumTotalConnections 1\nNoSuchOption 1\n");
  kill(master_, SIGHUP);
  EXPECT_TRUE(WaitForLog("Unknown option"));
  const Client first(port_), second(port_);
  EXPECT_NE(Greeting(first).pid, 0);
  EXPECT_NE(Greeting(second).pid, 0);
  EXPECT_EQ(CountInLog("configuration has been changed"), 0u);

  Configure("MaximumTotalConnections 1\nSendDisconnectErrorsToClient yes\n");
  EXPECT_EQ(Run({"-reload", "-f", "config"}).front(), '0');
  EXPECT_TRUE(WaitForLog("'Greeter' configuration has been changed"));
  EXPECT_EQ(Client(port_).ReadLine(), "Server disconnect.  Total connection limit exceeded");
}

TEST_F(DaemonTest, ReloadFollowsItsFiles) {
  std::filesystem::rename(folder_ / "config", folder_ / "kept");
  std::filesystem::create_symlink("kept", folder_ / "config");
  Start();
  std::filesystem::remove_all(folder_ / "log");  // as an administrator may do
  std::filesystem::create_directory(folder_ / "log");
  // With the link still there, Configure would write through it into "kept" instead of putting a
  // new file here.
  std::filesystem::remove(folder_ / "config");  // «sed -i» also puts a new file there
  Configure("");
  std::this_thread::sleep_for(std::chrono::seconds(1));  // the log's name is checked once a second
  EXPECT_EQ(Run({"-reload", "-f", "config"}).front(), '0');
  EXPECT_TRUE(WaitForLog("configuration has been changed"));
}

TEST_F(DaemonTest, NeedsNoPidFilenameIfSystemdNamesOne) {
  setenv("PIDFILE", (folder_ / "pid").c_str(), 1);
  Configure("PidFilename \"\"\n");
  // Start reads the process number from folder_ / "pid", so it fails unless the daemon writes
  // where PIDFILE says.
  Start();
  unsetenv("PIDFILE");
  EXPECT_EQ(Stop(), 0);
}

// A second instance may have the same PidFilename.
TEST_F(DaemonTest, SystemdsPidFileReplacesTheConfiguredOne) {
  setenv("PIDFILE", (folder_ / "pid").c_str(), 1);  // as systemd does
  Configure("PidFilename " + folder_ / "own" + "\n");
  Start();
  EXPECT_EQ(Run({"-reload", "-f", "config"}).front(), '0');
  unsetenv("PIDFILE");
  EXPECT_TRUE(WaitForLog("configuration has been changed"));
  EXPECT_FALSE(std::filesystem::exists(folder_ / "own"));
  EXPECT_EQ(Stop(), 0);
  EXPECT_FALSE(std::filesystem::exists(folder_ / "pid"));
}

TEST_F(DaemonTest, SlowAccountServiceHoldsUpNoConnection) {
  Configure("AccessControl { login { AllowUsers { * } DenyUsers { tvxabsent } } }\n");
  Start();
  WriteTestFile(folder_ / "unanswered", "");
  EXPECT_NE(Greeting(Client(port_)).pid, 0);
  std::filesystem::remove(folder_ / "unanswered");
}

TEST_F(DaemonTest, CountsManyConnections) {
  constexpr size_t limit = 500;
  Configure("MaximumTotalConnections " + std::to_string(limit) +
            "\nLogTopicDebug no\nLogTopicConnection no\n");
  Start();
  for (int round = 0; round < 2; ++round) {
    std::vector<Client> clients;
    kill(master_, SIGSTOP);  // so that all come at once
    // The kernel completes these connections while the master is stopped, as long as the queue of
    // its listening socket has room for all 500.
    for (size_t i = 0; i < limit; ++i) ASSERT_TRUE(clients.emplace_back(port_).IsConnected());
    kill(master_, SIGCONT);
    pid_t last = 0;
    for (const Client& client : clients) {
      last = Greeting(client).pid;
      ASSERT_NE(last, 0);
    }
    EXPECT_EQ(Client(port_).ReadLine(), "");

    // A killed session gives its place back.
    kill(last, SIGKILL);
    // CountSessions includes ended children, so it falls to 499 only when the master has waited
    // for the killed one.
    ASSERT_TRUE(WaitFor([&] { return CountSessions() == limit - 1; }));
    clients.pop_back();
    clients.emplace_back(port_);
    // An entry left behind by the killed session would make this 501.
    EXPECT_EQ(Greeting(clients.back()).count, limit);

    clients.clear();
    EXPECT_TRUE(WaitFor([&] { return CountSessions() == 0; }));
  }
}

TEST_F(DaemonTest, NobodyTakesAllPlacesWithoutALogin) {
  Configure("MaximumTotalConnections 4\n");
  Start();
  std::vector<Client> silent;
  // Linux accepts the whole loopback block as local, so clients can seem to come from different
  // hosts. Two silent ones from one address are greeted, and a third is closed.
  for (int i = 0; i < 2; ++i) EXPECT_NE(Greeting(silent.emplace_back(port_, "127.0.0.2")).pid, 0);
  EXPECT_EQ(Client(port_, "127.0.0.2").ReadLine(), "");
  EXPECT_NE(Greeting(Client(port_, "127.0.0.3")).pid, 0);

  silent[0].Send("log in");
  // Waiting for the answer makes sure that the login precedes the next connection. One silent
  // client is left then, so another gets in.
  EXPECT_EQ(silent[0].ReadLine(), "logged in");
  EXPECT_NE(Greeting(Client(port_, "127.0.0.2")).pid, 0);
}

// Administrators find a user's sessions by this title, to end them.
TEST_F(DaemonTest, SessionsAreTitledWithTheirUser) {
  Start();
  const Client client(port_);
  const std::string path = "/proc/" + std::to_string(Greeting(client).pid) + "/cmdline";
  // The arguments in /proc end with zero bytes, and c_str() cuts the text at the first.
  EXPECT_STREQ(ReadTestFile(path).c_str(), "greeter: [not logged in]");
  client.Send("log in");
  EXPECT_EQ(client.ReadLine(), "logged in");
  EXPECT_STREQ(ReadTestFile(path).c_str(), "greeter: bob");
}

TEST_F(DaemonTest, ReadsDeniedHostsBeforeEachConnection) {
  const std::string denied = folder_ / "denied";
  Configure("DenyHostAfterFailure yes\nDenyHostsFile " + denied + "\n");
  Start();
  EXPECT_NE(Greeting(Client(port_)).pid, 0);
  WriteTestFile(denied, "127.0.0.1\n");
  chmod(denied.c_str(), 0600);
  EXPECT_EQ(Client(port_).ReadLine(), "");
  EXPECT_EQ(CountInLog("Connection from 127.0.0.1 rejected by Deny Hosts file '" + denied + "'"),
            1u);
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
  // The test can wait for a process it didn't fork because, as a subreaper, it inherits the
  // session when the master ends.
  EXPECT_EQ(WaitForEnd(session), 0);
}

TEST_F(DaemonTest, SessionsHaveTimersOfTheirOwn) {
  Start();
  const Client client(port_);
  EXPECT_NE(Greeting(client).pid, 0);
  EXPECT_EQ(client.ReadLine(), "still here");
  EXPECT_TRUE(WaitForLog("clock of " + std::to_string(master_)));
  // A timer that the session had taken over from the master would write this line a second time.
  EXPECT_EQ(CountInLog("clock of "), 1u);
}

TEST_F(DaemonTest, GoesOnWhenThereAreDescriptorsAgain) {
  if (*SANITIZERS) return;  // sanitizers need descriptors themselves
  Start();
  rlimit limit;
  prlimit(master_, RLIMIT_NOFILE, nullptr, &limit);
  // Descriptors 0 to 2 are in use, so a limit of 3 leaves none for accept, which fails with
  // EMFILE, 24 on Linux. Keeping the hard limit lets the old one be restored.
  const rlimit exhausted = {3, limit.rlim_max};  // open descriptors stay open
  prlimit(master_, RLIMIT_NOFILE, &exhausted, nullptr);

  const Client client(port_);
  EXPECT_TRUE(WaitForLog("Error accepting incoming connection (24): Too many open files"));
  prlimit(master_, RLIMIT_NOFILE, &limit, nullptr);
  EXPECT_NE(Greeting(client).pid, 0);
  // The waiting connection keeps the listening socket readable, so trying again without a pause
  // would repeat this error many times.
  EXPECT_EQ(CountInLog("Error accepting"), 1u);
}
