#include "server/daemon/Detachment.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <utility>

#include "Library/VUtils/system/Retry.h"

static void CloseEnd(int& end) {
  if (end != -1) close(std::exchange(end, -1));
}

Detachment::~Detachment() {
  for (int& end : ends_) CloseEnd(end);
}

// Redirects a standard stream to /dev/null.
static bool LeadNowhere(int standard) {
  const int null = Retry([] { return open("/dev/null", O_RDWR); });
  if (null == -1) return false;
  const bool isLed = null == standard || dup2(null, standard) != -1;
  if (null > STDERR_FILENO) close(null);
  return isLed;
}

// If the caller has closed standard input, output or error, a file that is opened later would get
// its number.
static bool CompleteStandards() {
  for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(standard, F_GETFD) == -1 && !LeadNowhere(standard)) return false;
  }
  return true;
}

pid_t Detachment::Fork() {
  if (!CompleteStandards() || pipe2(ends_, O_CLOEXEC) != 0) return -1;
  const pid_t daemon = fork();
  if (daemon == -1) return -1;
  CloseEnd(ends_[daemon == 0 ? 0 : 1]);
  if (daemon != 0) return daemon;
  setsid();
  return LeadNowhere(STDIN_FILENO) && LeadNowhere(STDOUT_FILENO) ? 0 : -1;
}

int Detachment::Await(pid_t daemon) {
  char serves;
  if (RetryInterrupted([&] { return read(ends_[0], &serves, 1); }) == 1) return EXIT_SUCCESS;
  int status = 0;
  const bool hasEnded = RetryInterrupted([&] { return waitpid(daemon, &status, 0); }) == daemon;
  return hasEnded && WIFEXITED(status) ? WEXITSTATUS(status) : EXIT_FAILURE;
}

void Detachment::Finish() {
  LeadNowhere(STDERR_FILENO);
  [[maybe_unused]] const ssize_t written = write(ends_[1], "", 1);
  CloseEnd(ends_[1]);
}
