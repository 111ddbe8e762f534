#include "keyassist/proxy/ProxyProcess.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <thread>

#include "Library/VUtils/system/Descriptors.h"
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
                           int reportPipe) {
  const auto fail = [reportPipe](int step) {
    const StartReport report{step, errno};
    [[maybe_unused]] const ssize_t written = write(reportPipe, &report, sizeof report);
    _exit(1);
  };
  for (int target = 0; target < kFirstOwnDescriptor; ++target) {
    if (standard[target] != -1 && dup2(standard[target], target) == -1) fail(target);
  }
  CloseAtExecFrom(kFirstOwnDescriptor);
  signal(SIGPIPE, SIG_DFL);
  prctl(PR_SET_PDEATHSIG, SIGTERM);  // a signal may end the parent before it can call Stop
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

bool WaitUntil(const std::function<bool()>& isMet, std::chrono::milliseconds limit) {
  const auto start = std::chrono::steady_clock::now();
  while (!isMet()) {
    if (std::chrono::steady_clock::now() - start >= limit) return false;
    std::this_thread::sleep_for(5ms);
  }
  return true;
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
  const auto fail = [&](const StartReport& report) {
    failure = Describe(report, words);
    return report.error;
  };
  int readEnd, writeEnd;
  if (const int error = OpenProxyPipe(readEnd, writeEnd)) return fail({StartReport::kExec, error});

  id_ = fork();
  if (id_ == 0) RunChild(arguments.data(), standard, writeEnd);
  const int forkError = id_ == -1 ? errno : 0;
  close(writeEnd);
  StartReport report;
  const bool hasFailed = TEMP_FAILURE_RETRY(read(readEnd, &report, sizeof report)) == sizeof report;
  close(readEnd);
  if (forkError != 0) return fail({StartReport::kExec, forkError});
  if (hasFailed) {
    Reap(0);
    return fail(report);
  }
  return 0;
}

// Whether it's gone.
bool ProxyProcess::Reap(int options) {
  if (IsRunning() && TEMP_FAILURE_RETRY(waitpid(id_, &status_, options)) != 0) id_ = -1;
  return !IsRunning();
}

std::optional<int> ProxyProcess::WaitForExit(std::chrono::milliseconds limit) {
  if (!WaitUntil([this] { return Reap(WNOHANG); }, limit)) return {};
  return status_;
}

void ProxyProcess::Stop() {
  if (!IsRunning()) return;
  kill(id_, SIGTERM);
  if (WaitForExit(1s)) return;
  kill(id_, SIGKILL);
  Reap(0);
}
