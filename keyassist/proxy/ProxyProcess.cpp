#include "keyassist/proxy/ProxyProcess.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "Library/VUtils/text/Tokenize.h"
#include "keyassist/proxy/ProxyMessages.h"

using namespace std::chrono_literals;

namespace {

constexpr int kFirstOwnDescriptor = 3;

// What a child writes before it gives up. When its program starts, the pipe just closes.
struct StartReport {
  static constexpr int kExec = -1;
  int step;  // kExec, or the descriptor that it couldn't set
  int error;
};

// Other threads may have held locks at the fork, so nothing here allocates or formats.
[[noreturn]] void RunChild(char* const* arguments, const std::array<int, 3>& standard,
                           int reportPipe, long descriptorLimit) {
  const auto fail = [reportPipe](int step) {
    const StartReport report{step, errno};
    [[maybe_unused]] const ssize_t written = write(reportPipe, &report, sizeof report);
    _exit(1);
  };
  for (int target = 0; target < kFirstOwnDescriptor; ++target) {
    if (standard[target] != -1 && dup2(standard[target], target) == -1) fail(target);
  }
  if (close_range(kFirstOwnDescriptor, ~0u, CLOSE_RANGE_CLOEXEC) == -1) {
    for (int fd = kFirstOwnDescriptor; fd < descriptorLimit; ++fd) fcntl(fd, F_SETFD, FD_CLOEXEC);
  }
  signal(SIGPIPE, SIG_DFL);
  execvp(arguments[0], arguments);
  fail(StartReport::kExec);
  __builtin_unreachable();
}

VReportMessageParams Describe(const StartReport& report, const std::vector<std::string>& words) {
  VReportMessageParams failure(msg::ProxyCommandNotStarted);
  if (report.step == StartReport::kExec) {
    failure.With(words[0]).With(JoinWords(words));
  } else {
    failure.Reset(msg::ProxyDescriptorNotSet);
    failure.With(std::to_string(report.step));
  }
  failure.AddMessageInsert(report.error);
  return failure;
}

}  // namespace

VString JoinWords(const std::vector<std::string>& words) {
  return VJoinStdStrings(words, " ").c_str();
}

int OpenProxyPipe(int& readEnd, int& writeEnd) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) == -1) return errno;
  readEnd = fcntl(ends[0], F_DUPFD_CLOEXEC, kFirstOwnDescriptor);
  writeEnd = readEnd == -1 ? -1 : fcntl(ends[1], F_DUPFD_CLOEXEC, kFirstOwnDescriptor);
  const int error = writeEnd == -1 ? errno : 0;
  if (error != 0 && readEnd != -1) close(std::exchange(readEnd, -1));
  for (const int end : ends) close(end);
  return error;
}

int ProxyProcess::Start(std::vector<std::string> words, const std::array<int, 3>& standard,
                        VReportMessageParams& failure) {
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  const long descriptorLimit = sysconf(_SC_OPEN_MAX);
  int readEnd, writeEnd;
  if (const int error = OpenProxyPipe(readEnd, writeEnd)) return error;

  id_ = fork();
  if (id_ == 0) RunChild(arguments.data(), standard, writeEnd, descriptorLimit);
  const int forkError = id_ == -1 ? errno : 0;
  close(writeEnd);
  StartReport report;
  const bool hasFailed = TEMP_FAILURE_RETRY(read(readEnd, &report, sizeof report)) == sizeof report;
  close(readEnd);
  if (!hasFailed) return forkError;
  Reap(0);
  failure = Describe(report, words);
  return report.error;
}

// Whether it's gone.
bool ProxyProcess::Reap(int options) {
  if (IsRunning() && TEMP_FAILURE_RETRY(waitpid(id_, &status_, options)) != 0) id_ = -1;
  return !IsRunning();
}

std::optional<int> ProxyProcess::WaitForExit(std::chrono::milliseconds limit) {
  const auto start = std::chrono::steady_clock::now();
  while (!Reap(WNOHANG)) {
    if (std::chrono::steady_clock::now() - start >= limit) return {};
    std::this_thread::sleep_for(2ms);
  }
  return WEXITSTATUS(status_);
}

void ProxyProcess::Stop() {
  if (Reap(WNOHANG)) return;
  kill(id_, SIGTERM);
  if (WaitForExit(1s)) return;
  kill(id_, SIGKILL);
  Reap(0);
}
