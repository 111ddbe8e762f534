#include "server/users/ChildProgram.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <csignal>
#include <cstring>

#include "Library/VUtils/system/Descriptors.h"
#include "Library/VUtils/system/ProcessGroups.h"
#include "Library/VUtils/system/Retry.h"
#include "server/users/ChildKeeper.h"
#include "server/users/UserMessages.h"

bool CreatePipe(int& readEnd, int& writeEnd) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return false;
  readEnd = ends[0];
  writeEnd = ends[1];
  return true;
}

// Blocks all signals during the fork, so that no handler of this process runs in the child.
static pid_t ForkWithoutSignals() {
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  const pid_t child = fork();
  if (child == 0) return child;
  const int error = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  errno = error;
  return child;
}

static void RestoreSignals() {
  for (int number = 1; number < NSIG; ++number) signal(number, SIG_DFL);
  sigset_t none;
  sigemptyset(&none);
  pthread_sigmask(SIG_SETMASK, &none, nullptr);
}

static bool TakeStreams(const ProcessPipes& streams) {
  int target = 0;
  for (const int stream : {streams.input, streams.output, streams.error}) {
    if (dup2(stream, target++) == -1) return false;
  }
  if (isatty(STDIN_FILENO) && ioctl(STDIN_FILENO, TIOCSCTTY, 0) != 0) return false;
  // The other descriptors are only closed at exec, as PAM may need them until then.
  CloseAtExecFrom(STDERR_FILENO + 1);
  return true;
}

// The exit status of a child that couldn't become the user. ssh itself ends with 255 if the
// connection fails, so scripts take this for a failure of the server.
static constexpr int kNotTheUser = 255;

static bool SendReport(int reportPipe, const ChildReport& report) {
  return write(reportPipe, &report, sizeof report) == sizeof report;
}

[[noreturn]] static void FailToStart(int reportPipe, uint32_t message) {
  const ChildReport report = {message, errno};
  SendReport(reportPipe, report);
  _exit(message == msg::BecomeUserFailed ? kNotTheUser : report.error);
}

void ChildProgram::Run(int reportPipe) const {
  RestoreSignals();
  if (setsid() == -1) FailToStart(reportPipe, msg::NoNewLogonSession);
  if (!TakeStreams(streams)) FailToStart(reportPipe, msg::ProgramNotStarted);
  if (streams.killsDescendants && !ForkFromKeeper()) {
    FailToStart(reportPipe, msg::ProgramNotStarted);
  }
  if (const uint32_t failure = takeOnIdentity()) FailToStart(reportPipe, failure);
  if (chdir(home) != 0) {
    const bool isTold = SendReport(reportPipe, {msg::HomeNotEntered, errno});
    if (!isTold || chdir("/") != 0) FailToStart(reportPipe, msg::ProgramNotStarted);
  }
  environ = const_cast<char**>(environment);
  if (strchr(path, '/')) {
    execv(path, arguments);
  } else {
    execvp(path, arguments);
  }
  FailToStart(reportPipe, msg::ProgramNotStarted);
}

// False if the program has neither begun nor failed in time.
static bool ReadReports(int stream, std::vector<ChildReport>& reports) {
  constexpr int kLongestStepMs = 10'000;
  pollfd end = {stream, POLLIN, 0};
  while (RetryInterrupted([&] { return poll(&end, 1, kLongestStepMs); }) == 1) {
    ChildReport report;
    if (read(stream, &report, sizeof report) != sizeof report) return true;
    reports.push_back(report);
  }
  return false;
}

pid_t ChildProgram::Start(std::vector<ChildReport>& reports) const {
  int readEnd, writeEnd;
  if (!CreatePipe(readEnd, writeEnd)) return -1;
  process_groups::RestoreOwn();
  const pid_t child = ForkWithoutSignals();
  if (child == 0) Run(writeEnd);
  const int error = errno;
  close(writeEnd);
  if (!ReadReports(readEnd, reports)) {
    kill(-child, SIGKILL);  // the whole group, with what PAM has started
    reports.push_back({msg::ProgramNotStarted, ETIMEDOUT});
  }
  close(readEnd);
  errno = error;
  return child;
}
