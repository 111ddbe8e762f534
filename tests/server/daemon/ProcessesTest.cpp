// The processes of a running daemon.

#include <sys/resource.h>
#include <sys/stat.h>

#include "tests/server/daemon/DaemonFixture.h"

TEST_F(DaemonTest, ReloadsItsConfiguration) {
  Start();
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
  setenv("PIDFILE", (folder_ / "service").c_str(), 1);  // as systemd does
  Start();
  unsetenv("PIDFILE");
  const std::string pid = ReadTestFile(folder_ / "pid");
  std::filesystem::remove_all(folder_ / "log");  // as some clean up
  std::filesystem::create_directory(folder_ / "log");
  std::filesystem::remove(folder_ / "config");  // as «sed -i» puts a file there
  // Either time the running daemon has written another file than the one that is asked for.
  Configure("PidFilename " + folder_ / "missing/pid" + "\n");
  EXPECT_EQ(Run({"-reload", "-f", "config"}).front(), '0');
  EXPECT_TRUE(WaitForLog("missing/pid"));
  EXPECT_TRUE(WaitFor([&] { return std::filesystem::exists(folder_ / "pid"); }));
  Configure("PidFilename " + folder_ / "moved" + "\n");
  EXPECT_EQ(Run({"-reload", "-f", "config"}).front(), '0');
  EXPECT_TRUE(WaitFor([&] { return std::filesystem::exists(folder_ / "moved"); }));
  EXPECT_FALSE(std::filesystem::exists(folder_ / "pid"));
  // Whose file has been the service's, too.
  for (const char* const name : {"service", "moved"}) {
    Configure("PidFilename " + folder_ / name + "\n");
    EXPECT_EQ(Run({"-reload", "-f", "config"}).front(), '0');
    EXPECT_TRUE(WaitFor([&] {
      return std::filesystem::exists(folder_ / "moved") == (name == std::string("moved"));
    }));
    EXPECT_TRUE(WaitFor([&] { return ReadTestFile(folder_ / "service") == pid; }));
  }
  EXPECT_EQ(Stop(), 0);
  EXPECT_FALSE(std::filesystem::exists(folder_ / "moved"));
  EXPECT_FALSE(std::filesystem::exists(folder_ / "service"));
}

TEST_F(DaemonTest, ServicesFindItWithoutAPidFileOfItsOwn) {
  setenv("PIDFILE", (folder_ / "pid").c_str(), 1);
  Configure("PidFilename \"\"\n");
  Start();
  unsetenv("PIDFILE");
  EXPECT_EQ(Stop(), 0);
}

TEST_F(DaemonTest, InstancesMayShareTheNameOfTheirPidFile) {
  Start();
  const std::string pid = ReadTestFile(folder_ / "pid");
  const std::string warning =
      "belongs to the daemon of another configuration (pid " + std::to_string(master_) + ")";
  std::filesystem::copy(folder_ / "config", folder_ / "second");
  EXPECT_EQ(Run({"-f", "second"}), "0 ");
  EXPECT_TRUE(WaitForLog(warning));
  EXPECT_EQ(ReadTestFile(folder_ / "pid"), pid);
  const auto reload = [&](const char* config) {
    const std::string output = Run({"-reload", "-f", config});
    const size_t at = output.find("(pid ");
    return at == output.npos ? 0 : std::stoi(output.substr(at + 5));
  };
  const pid_t second = reload("second");
  EXPECT_NE(second, master_);
  // As earlier versions left it.
  WriteTestFile(folder_ / "pid", std::to_string(second) + "\n");
  EXPECT_EQ(reload("config"), master_);
  EXPECT_TRUE(WaitForLog("configuration has been changed", 2));
  kill(second, SIGTERM);
  EXPECT_EQ(WaitForEnd(second), 0);
  // Nor is the first one reloaded in place of a second one that isn't there.
  WriteTestFile(folder_ / "pid", pid);
  EXPECT_NE(Run({"-reload", "-f", "second"}).front(), '0');

  // systemd waits for the number of the one that it has started.
  const size_t warnings = CountInLog(warning);
  setenv("PIDFILE", (folder_ / "pid").c_str(), 1);
  EXPECT_EQ(Run({"-f", "second"}), "0 ");
  unsetenv("PIDFILE");
  EXPECT_TRUE(WaitForLog(warning, warnings + 1));
  const pid_t third = std::stoi(ReadTestFile(folder_ / "pid"));
  EXPECT_NE(third, master_);
  kill(third, SIGTERM);
  EXPECT_EQ(WaitForEnd(third), 0);
}

// A flood of them must not hold up those who stay.
TEST_F(DaemonTest, ClientsWhoHaveLeftNeedNoProcess) {
  Configure("ConnectionFilterTableV2 { {ip 127.0.0.2} {netmask 0.0.0.0/0, access allow} }\n");
  Start();
  kill(master_, SIGSTOP);
  std::vector<Client> waiting;
  for (const char* source : {"127.0.0.1", "127.0.0.2"}) {
    waiting.emplace_back(port_, source).EndSending();
  }
  Client(port_).Reset();
  const Client staying(port_);
  kill(master_, SIGCONT);
  EXPECT_NE(Greeting(staying).pid, 0);
  EXPECT_EQ(waiting[0].ReadLine(), "hello");
  EXPECT_EQ(waiting[0].ReadLine(), "");
  EXPECT_EQ(waiting[1].ReadLine(), "");
  EXPECT_EQ(CountInLog("ended before it was served"), 3u);
  EXPECT_EQ(CountInLog("Child process"), 1u);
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
    ASSERT_TRUE(WaitFor([&] { return CountSessions() == limit - 1; }));
    clients.pop_back();
    clients.emplace_back(port_);
    EXPECT_EQ(Greeting(clients.back()).count, limit);

    clients.clear();
    EXPECT_TRUE(WaitFor([&] { return CountSessions() == 0; }));
  }
}

TEST_F(DaemonTest, NobodyTakesAllPlacesWithoutALogin) {
  Configure("MaximumTotalConnections 4\n");
  Start();
  std::vector<Client> silent;
  for (int i = 0; i < 2; ++i) EXPECT_NE(Greeting(silent.emplace_back(port_, "127.0.0.2")).pid, 0);
  EXPECT_EQ(Client(port_, "127.0.0.2").ReadLine(), "");
  EXPECT_NE(Greeting(Client(port_, "127.0.0.3")).pid, 0);

  silent[0].Send("log in");
  EXPECT_EQ(silent[0].ReadLine(), "logged in");
  EXPECT_NE(Greeting(Client(port_, "127.0.0.2")).pid, 0);
}

// Administrators find his sessions by it, to end them.
TEST_F(DaemonTest, SessionsAreTitledWithTheirUser) {
  Start();
  const Client client(port_);
  const std::string path = "/proc/" + std::to_string(Greeting(client).pid) + "/cmdline";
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
  if (*SANITIZERS) return;  // they need descriptors themselves; the release build runs this
  Start();
  rlimit limit;
  prlimit(master_, RLIMIT_NOFILE, nullptr, &limit);
  const rlimit exhausted = {3, limit.rlim_max};  // those that are open stay so
  prlimit(master_, RLIMIT_NOFILE, &exhausted, nullptr);

  const Client client(port_);
  EXPECT_TRUE(WaitForLog("Error accepting incoming connection (24): Too many open files"));
  prlimit(master_, RLIMIT_NOFILE, &limit, nullptr);
  EXPECT_NE(Greeting(client).pid, 0);
  EXPECT_EQ(CountInLog("Error accepting"), 1u);
}
