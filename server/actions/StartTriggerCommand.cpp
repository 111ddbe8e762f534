#include "server/actions/StartTriggerCommand.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/Descriptors.h"
#include "Library/VUtils/system/ProcessGroups.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"

// Writes the errno of a failure to the pipe `failure`, which a successful exec closes.
[[noreturn]] static void BecomeCommand(char* const* arguments, int failure) {
  for (int number = 1; number < NSIG; ++number) signal(number, SIG_DFL);
  const int null = open("/dev/null", O_RDWR);
  if (null != -1 && dup2(null, STDIN_FILENO) != -1 && dup2(null, STDOUT_FILENO) != -1 &&
      dup2(null, STDERR_FILENO) != -1) {
    CloseAtExecFrom(STDERR_FILENO + 1);
    execvp(arguments[0], arguments);
  }
  const int error = errno;
  // The exit status tells the errno only if the pipe can't.
  _exit(write(failure, &error, sizeof error) == sizeof error ? EXIT_FAILURE : error);
}

static pid_t ForkCommand(char* const* arguments) {
  int failure[2];
  if (pipe2(failure, O_CLOEXEC) != 0) return -1;
  process_groups::RestoreOwn();
  const pid_t pid = fork();
  if (pid == 0) BecomeCommand(arguments, failure[1]);
  int error = errno;
  close(failure[1]);
  const bool hasFailed =
      RetryInterrupted([&] { return read(failure[0], &error, sizeof error); }) == sizeof error;
  close(failure[0]);
  if (hasFailed) RetryInterrupted([&] { return waitpid(pid, nullptr, 0); });
  VSetLastError(error);
  return hasFailed ? -1 : pid;
}

pid_t StartTriggerCommand(const VStringArray& arguments) {
  if (arguments.IsEmpty()) {
    VSetLastError(ENOTSUP);
    return -1;
  }
  std::vector<std::string> texts(arguments.GetCount());
  std::vector<char*> pointers;
  for (size_t i = 0; i < texts.size(); ++i) {
    if (!VFileNameToNative(arguments[i], texts[i])) return -1;
    pointers.push_back(texts[i].data());
  }
  pointers.push_back(nullptr);

  return ForkCommand(pointers.data());
}
