#pragma once

#include <arpa/inet.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <string>
#include <vector>

#include "tests/support/TemporaryFolder.h"

// Waits up to a generous time for the condition. Returns whether it has come true.
template <class Condition>
bool WaitFor(Condition condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    usleep(5000);
  }
  return true;
}

// A client of the greeter. Its destructor closes the connection.
class Client {
 public:
  explicit Client(int port, const char* source = "127.0.0.1")
      : descriptor_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = inet_addr(source);
    bind(descriptor_, reinterpret_cast<sockaddr*>(&address), sizeof address);
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const timeval limit = {30, 0};
    setsockopt(descriptor_, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    setsockopt(descriptor_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    isConnected_ = connect(descriptor_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  }
  Client(Client&& other) noexcept
      : descriptor_(std::exchange(other.descriptor_, -1)), isConnected_(other.isConnected_) {}
  ~Client() { close(descriptor_); }

  bool IsConnected() const { return isConnected_; }
  void Send(const char* text) const { send(descriptor_, text, strlen(text), 0); }

  // The server's next line, or "" if the server has closed the connection.
  std::string ReadLine() const {
    std::string line;
    for (char next; recv(descriptor_, &next, 1, 0) == 1 && next != '\n';) line += next;
    return line;
  }

 private:
  int descriptor_;
  bool isConnected_;
};

struct Greeting {
  explicit Greeting(const Client& client) {
    sscanf(client.ReadLine().c_str(), "%d %zu", &pid, &count);
  }

  pid_t pid = 0;
  size_t count = 0;  // how many connections there are
};

// Starts the greeter with a configuration, files and a port of its own. All its processes become
// children of the test, which waits for them in the end.
class DaemonTest : public testing::Test {
 protected:
  DaemonTest() {
    prctl(PR_SET_CHILD_SUBREAPER, 1);
    // While this file exists, the greeter's look-ups of accounts get no answer.
    setenv("UNANSWERED", (folder_ / "unanswered").c_str(), 1);
    Configure("");
  }
  ~DaemonTest() override {
    if (master_ != 0) Stop();
    EXPECT_TRUE(WaitFor([] { return waitpid(-1, nullptr, WNOHANG) == -1; }));
  }

  void Configure(const std::string& options) {
    WriteTestFile(folder_ / "config", "PidFilename " + folder_ / "pid" + "\nLogFolder " +
                                          folder_ / "log" +
                                          "\nUseW3CLogging no\nLogTopicDebug yes\n" + options);
  }

  struct Program {
    pid_t pid;
    int output;
  };
  Program Spawn(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), GREETER);
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) abort();
    const pid_t pid = fork();
    if (pid == 0) {
      sigset_t all;  // a caller with threads may block all signals
      sigfillset(&all);
      sigprocmask(SIG_SETMASK, &all, nullptr);
      dup2(ends[1], STDERR_FILENO);
      if (chdir(folder_.GetPath().c_str()) == 0) execv(GREETER, pointers.data());
      _exit(127);
    }
    close(ends[1]);
    return {pid, ends[0]};
  }

  // Runs the greeter, and returns its exit status and output: «0 No fatal errors ...». Waits until
  // all processes have closed the error output.
  std::string Run(const std::vector<std::string>& arguments) const {
    const Program program = Spawn(arguments);
    std::string output;
    char block[4096];
    for (ssize_t count; (count = read(program.output, block, sizeof block)) > 0;) {
      output.append(block, static_cast<size_t>(count));
    }
    close(program.output);
    return std::to_string(WaitForEnd(program.pid)) + " " + output;
  }
  static int WaitForEnd(pid_t pid) {
    int status = -1;
    waitpid(pid, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

  void Start(const std::vector<std::string>& arguments = {"-f", "config"}) {
    ASSERT_EQ(Run(arguments), "0 ");
    ASSERT_TRUE(WaitForLog("has started"));
    master_ = std::stoi(ReadTestFile(folder_ / "pid"));
    port_ = FindPort(ReadLog());
  }
  int Stop() {
    if (master_ == 0) return -1;  // kill() would take it for the whole process group
    kill(master_, SIGTERM);
    return WaitForEnd(std::exchange(master_, 0));
  }

  // The master's children, including ended ones that it hasn't waited for.
  size_t CountSessions() const {
    const std::string process = std::to_string(master_);
    const std::string children =
        ReadTestFile("/proc/" + process + "/task/" + process + "/children");
    return static_cast<size_t>(std::count(children.begin(), children.end(), ' '));
  }

  std::string ReadLog() const {
    std::string log;
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator(folder_ / "log", ignored)) {
      log += ReadTestFile(file.path());
    }
    return log;
  }
  size_t CountInLog(const std::string& text) const {
    const std::string log = ReadLog();
    size_t count = 0;
    for (size_t at = 0; (at = log.find(text, at)) != log.npos; at += text.size()) ++count;
    return count;
  }
  bool WaitForLog(const std::string& text, size_t times = 1) const {
    return WaitFor([&] { return CountInLog(text) >= times; });
  }
  static int FindPort(const std::string& log) {
    const std::string before = "listening on port ";
    const size_t at = log.find(before);
    return at == log.npos ? 0 : atoi(log.c_str() + at + before.size());
  }

  const TemporaryFolder folder_;
  pid_t master_ = 0;
  int port_ = 0;
};
