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
  for (int& end : pipe_) CloseEnd(end);
}

// Redirects a standard stream to /dev/null.
static bool LeadNowhere(int stream) {
  const int null = Retry([] { return open("/dev/null", O_RDWR); });
  if (null == -1) return false;
  const bool isLed = null == stream || dup2(null, stream) != -1;
  if (null > STDERR_FILENO) close(null);
  return isLed;
}

// If the caller has closed standard input, output or error, a file that is opened later would get
// its number.
static bool OpenMissingStreams() {
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) == -1 && !LeadNowhere(stream)) return false;
  }
  return true;
}

pid_t Detachment::Fork() {
  if (!OpenMissingStreams() || pipe2(pipe_, O_CLOEXEC) != 0) return -1;
  const pid_t daemon = fork();
  if (daemon == -1) return -1;
  CloseEnd(pipe_[daemon == 0 ? 0 : 1]);
  if (daemon != 0) return daemon;
  setsid();
  return LeadNowhere(STDIN_FILENO) && LeadNowhere(STDOUT_FILENO) ? 0 : -1;
}

int Detachment::Await(pid_t daemon) {
  char serves;
  if (RetryInterrupted([&] { return read(pipe_[0], &serves, 1); }) == 1) return EXIT_SUCCESS;
  int status = 0;
  const bool hasEnded = RetryInterrupted([&] { return waitpid(daemon, &status, 0); }) == daemon;
  return hasEnded && WIFEXITED(status) ? WEXITSTATUS(status) : EXIT_FAILURE;
}

void Detachment::Finish() {
  LeadNowhere(STDERR_FILENO);
  [[maybe_unused]] const ssize_t written = write(pipe_[1], "", 1);
  CloseEnd(pipe_[1]);
}
