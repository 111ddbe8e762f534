#include "server/vfs/SilentDisks.h"

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <optional>

#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/Retry.h"
#include "server/interfaces/ITervox.h"
#include "server/vfs/SystemPath.h"

static constexpr int kLongestWait = 5000;  // in milliseconds, for all of them
static constexpr int kPatience = 100;      // then another process looks at those behind

// Writes the index of each that has answered. Other threads may have held locks when they were
// left behind, so there are only system calls here.
[[noreturn]] static void Look(const std::vector<std::string>& directories, size_t next,
                              int answers) {
  // Nobody can end a process that hangs: nothing may stay open with it, such as the connection.
  dup2(answers, 0);
  close_range(1, ~0U, 0);
  for (; next < directories.size(); ++next) {
    char entries[1024];
    const int folder = open(directories[next].c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder != -1) (void)getdents64(folder, entries, sizeof entries);
    if (folder != -1) close(folder);
    if (write(0, &next, sizeof next) == -1) break;
  }
  _exit(0);
}

// The next answer, or nothing within so many milliseconds.
static std::optional<size_t> ReadAnswer(int answers, int wait) {
  pollfd event = {answers, POLLIN, 0};
  size_t index;
  if (RetryInterrupted([&] { return poll(&event, 1, wait); }) <= 0) return {};
  if (read(answers, &index, sizeof index) != sizeof index) return {};
  return index;
}

// One that hangs ends when its disk answers.
static void End(pid_t process, bool mayHang) {
  kill(process, SIGKILL);
  const int options = mayHang ? WNOHANG : 0;
  const bool hasEnded = RetryInterrupted([&] { return waitpid(process, nullptr, options); }) != 0;
  if (!hasEnded) GetServer()->RegisterChild(process, nullptr);
}

SilentDirectories FindSilentDirectories(const std::vector<VString>& directories) {
  std::vector<std::string> paths(directories.size());
  std::set<size_t> silent;
  for (size_t i = 0; i < paths.size(); ++i) {
    if (ToSystemPath(directories[i], paths[i])) silent.insert(i);
  }
  int answers[2];
  if (pipe2(answers, O_CLOEXEC) != 0) return {};

  const VFileTime start = VGetMonotonicTime();
  const auto getRest = [start] {
    return kLongestWait - static_cast<int>(VGetElapsedSince(start) / kFileTimeMillisecond);
  };
  std::vector<pid_t> processes;
  for (size_t next = 0; !silent.empty() && getRest() > 0;) {
    const bool isLast = next == paths.size();
    if (!isLast) {
      const pid_t process = _Fork();
      if (process == 0) Look(paths, next, answers[1]);
      if (process == -1) break;
      processes.push_back(process);
    }
    while (!silent.empty()) {
      const int rest = std::max(getRest(), 0);
      const auto answer = ReadAnswer(answers[0], isLast ? rest : std::min(rest, kPatience));
      if (!answer) break;
      silent.erase(*answer);
    }
    const auto stuck = silent.lower_bound(next);
    next = stuck == silent.end() ? paths.size() : *stuck + 1;
  }
  for (const int end : answers) close(end);
  for (const pid_t process : processes) End(process, /*mayHang=*/!silent.empty());

  SilentDirectories found;
  for (const size_t index : silent) found.insert(directories[index]);
  return found;
}
