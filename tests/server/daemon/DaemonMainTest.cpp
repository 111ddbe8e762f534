/*
 * Runs the greeter as a program and checks what its caller can see: exit status, error output, pid
 * file, log and entries in /proc. Run reads the error output until every process has closed it, so
 * a daemon that kept it open would block the test. Tests of a serving daemon call Start, which
 * sets master_ for the signals, and then Stop, which clears it and returns the exit status.
 */
#include "server/daemon/DaemonMain.h"

#include "Library/VUtils/log/VersionText.h"
#include "Library/VUtils/text/Encoding.h"
#include "tests/server/daemon/DaemonFixture.h"

TEST_F(DaemonTest, AnswersWithoutServing) {
  WriteTestFile(folder_ / "broken", "PidFilename pid\nNoSuchOption 1\n");
  WriteTestFile(folder_ / "pid", "0\n");  // kill() would take it for the whole process group
  // The file "pid" written above stands where a folder is needed, so opening a log below it fails
  // with "Not a directory".
  WriteTestFile(folder_ / "logless", "LogFolder " + folder_ / "pid/log\n");
  const std::string version = VWideToLocale(FormatVersionText(kProductVersion));
  // Spawn changes to the test's folder, so relative names such as "broken" are found there.
  // "-version" gets the broken file to show that its answer doesn't depend on the configuration.
  const struct {
    std::vector<std::string> arguments;
    std::string outcome;  // the beginning of the output
  } cases[] = {
      {{"-version", "-f", "broken"}, "0 Tervox Version " + version + "\n"},
      {{"-help"}, "70 Usage: greeter [options]\n"},
      {{"-nonsense"}, "68 The command line specified contained an invalid"},
      {{"-f", "missing"}, "2 Unable to open the config file: 'missing' : No such file"},
      {{"-t", "-f", "config"}, "0 No fatal errors found in configuration file: 'config'\n"},
      {{"-t", "-f", "broken"}, "23 Unknown option specified on line 2"},
      {{"-t", "-f", "logless"}, "23 Open Log File: " + folder_ / "pid/log : Not a directory\n"},
      {{"-reload", "-f", "config"},
       "22 No fatal errors found in configuration file: 'config'\nUnable to read the pid file"},
  };
  for (const auto& [arguments, outcome] : cases) {
    // Only the outcome's length is compared, from the exit status on, so the rest of a message may
    // vary.
    EXPECT_EQ(Run(arguments).substr(0, outcome.size()), outcome);
  }
  // Another process may have the number of a killed daemon now. Here it is the test's own, which
  // the signal would kill.
  WriteTestFile(folder_ / "pid", std::to_string(getpid()) + "\n");
  EXPECT_NE(Run({"-reload", "-f", "config"}).find("No such process"), std::string::npos);
  // The broken file ends this run before a signal is sent.
  EXPECT_NE(Run({"-reload", "-f", "broken"}).find("Did not send HUP to greeter\n"),
            std::string::npos);
}

// The faults of files that the configuration names are told, too.
TEST_F(DaemonTest, TestsShowWarnings) {
  WriteTestFile(folder_ / "denied", "bob\n");
  // Without this the umask would decide whether the file has the permissions that cause the
  // warning.
  chmod((folder_ / "denied").c_str(), 0644);
  WriteTestFile(folder_ / "lab", "DenyRoot yes\n");
  WriteTestFile(folder_ / "broken", "NoSuchOption 1\n");
  const std::string map = "SubconfigurationNetworkMap {{IP 10.1.2.3, " + folder_ / "";
  // A warning leaves the exit status at 0, while the unknown option in a named file is an error
  // and gives 23.
  const struct {
    std::string options, outcome, warning;
  } cases[] = {
      {"CompressionLevel 77\n", "0 ", "out of range"},
      {"EnableDenyUsers yes\nDenyUsersFile " + folder_ / "denied\n", "0 ",
       "has more permissions than expected"},
      {map + "lab}}\n", "0 ", "The option DenyRoot on line 1 : '" + folder_ / "lab' has no effect"},
      {map + "broken}}\n", "23 ", "Unknown option specified on line 1"},
  };
  for (const auto& c : cases) {
    Configure(c.options);
    const std::string output = Run({"-t", "-f", "config"});
    EXPECT_TRUE(output.starts_with(c.outcome)) << output;
    EXPECT_NE(output.find(c.warning), std::string::npos) << output;
  }
}

TEST_F(DaemonTest, KeepsNothingOfItsCaller) {
  // Opened without O_CLOEXEC, so it passes through fork and exec to the greeter, which has to
  // close it itself.
  const int inheritable = open("/etc", O_RDONLY);
  Start();
  close(inheritable);
  const std::string process = "/proc/" + std::to_string(master_);
  for (const auto& descriptor : std::filesystem::directory_iterator(process + "/fd")) {
    EXPECT_NE(std::filesystem::read_symlink(descriptor), "/etc");
  }
  // Being the leader of its own session separates the daemon from the caller's terminal.
  EXPECT_EQ(getsid(master_), master_);
  EXPECT_EQ(std::filesystem::read_symlink(process + "/cwd"), "/");
  for (const char* descriptor : {"/fd/0", "/fd/1", "/fd/2"}) {
    EXPECT_EQ(std::filesystem::read_symlink(process + descriptor), "/dev/null");
  }
  EXPECT_EQ(Stop(), 0);
  EXPECT_FALSE(std::filesystem::exists(folder_ / "pid"));
  EXPECT_EQ(CountInLog("The 'Greeter' service has stopped"), 1u);
}

// The daemon leaves the folder in which it was started.
TEST_F(DaemonTest, ReloadsFromARelativePath) {
  std::filesystem::create_directory(folder_ / "store");
  WriteTestFile(folder_ / "store/Server.ini", "S:\"Log Folder\"=" + folder_ / "log" +
                                                  "\nS:\"Pid Filename\"=" + folder_ / "pid" +
                                                  "\nD:\"Use W3C Logging\"=00000000\n");
  Start({"-store", "inifile", "-f", "store"});
  // The working folder is "/" by now, where "store" would no longer lead to the file.
  kill(master_, SIGHUP);
  EXPECT_TRUE(WaitForLog("configuration has been changed"));
  EXPECT_EQ(Stop(), 0);
  EXPECT_FALSE(std::filesystem::exists(folder_ / "pid"));  // only the store names this file
}

// The process that was started ends once the daemon serves, or prints why it doesn't.
TEST_F(DaemonTest, TellsThatItCantServe) {
  // The greeter inherits this variable. The address is from a block reserved for documentation, so
  // the machine shouldn't have it and can't listen there.
  setenv("ADDRESS", "192.0.2.1:1", 1);
  const std::string unreachable = Run({"-f", "config"});
  unsetenv("ADDRESS");
  EXPECT_FALSE(unreachable.starts_with("0 "));
  EXPECT_NE(unreachable.find("Failed to start listening on address 192.0.2.1:1: "),
            std::string::npos)
      << unreachable;

  // systemd would wait for the pid file in vain.
  setenv("PIDFILE", (folder_ / "missing/pid").c_str(), 1);
  const std::string unfound = Run({"-f", "config"});
  unsetenv("PIDFILE");
  EXPECT_FALSE(unfound.starts_with("0 "));
  EXPECT_NE(unfound.find("Unable to create pid file '" + folder_ / "missing/pid'"), unfound.npos);

  // The runs above may have made this folder, and a plain file can't be written over it.
  std::filesystem::remove_all(folder_ / "log");
  WriteTestFile(folder_ / "log", "no folder");
  EXPECT_TRUE(Run({"-f", "config"}).starts_with("23 Open Log File: "));
}

TEST_F(DaemonTest, DebuggingServesOneConnection) {
  // Run would wait here for the end of the greeter, which comes only after a connection. Spawn
  // returns at once.
  const Program program = Spawn({"-debug", "-f", "config"});
  ASSERT_TRUE(WaitForLog("has started"));
  {
    const Client client(FindPort(ReadLog()));
    // The same number shows that the started process serves the client itself, without a fork.
    EXPECT_EQ(Greeting(client).pid, program.pid);
  }
  // The client is closed at the end of the block above, which ends the session and with it the
  // process.
  char output[100] = {};
  EXPECT_GT(read(program.output, output, sizeof output - 1), 0);
  EXPECT_EQ(WaitForEnd(program.pid), 0);
  close(program.output);
}
