#include "server/users/ChildKeeper.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <iterator>
#include <string_view>
#include <utility>

// The keeper allocates no memory: at the fork, another thread may have held the allocator's lock.

static void WaitForEnd(pid_t program) {
  const int end = static_cast<int>(syscall(SYS_pidfd_open, program, 0));
  // poll reports POLLERR unasked, and the writer's end of a pipe has it once the reader's is
  // closed.
  pollfd events[] = {{end, POLLIN, 0}, {STDOUT_FILENO, 0, 0}};
  while (poll(events, std::size(events), -1) == -1 && errno == EINTR) continue;
}

// False if the kernel doesn't list the children.
static bool KillChildren() {
  const int list = open("/proc/thread-self/children", O_RDONLY | O_CLOEXEC);
  if (list == -1) return false;
  pid_t child = 0;
  char text[4096];
  for (ssize_t size; (size = read(list, text, sizeof text)) > 0;) {
    for (const char c : std::string_view(text, static_cast<size_t>(size))) {
      if (c != ' ') {
        child = 10 * child + (c - '0');
      } else {
        kill(std::exchange(child, 0), SIGKILL);
      }
    }
  }
  close(list);
  return true;
}

[[noreturn]] static void Keep(pid_t program) {
  WaitForEnd(program);
  kill(program, SIGKILL);
  // If a process ends, its children become the keeper's, which kills them in the next turn.
  while (KillChildren() && wait(nullptr) != -1) continue;
  _exit(EXIT_SUCCESS);
}

bool ForkFromKeeper() {
  if (prctl(PR_SET_CHILD_SUBREAPER, 1) != 0) return false;
  const pid_t program = fork();
  if (program <= 0) return program == 0;
  close_range(STDERR_FILENO + 1, ~0U, 0);
  Keep(program);
}
