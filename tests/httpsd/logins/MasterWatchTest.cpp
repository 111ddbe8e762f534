#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <optional>

#include "Library/VUtils/loop/ProcessLoop.h"
#include "httpsd/logins/MasterWatch.h"

namespace {

int Await(pid_t process) {
  int status = -1;
  waitpid(process, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// Forks a master, which forks the process of a connection and causes `event`. Returns what
// MasterWatch then tells that process: 1 for the master's end, and 0 for a reload.
int HearOf(void (*event)(MasterWatch& master)) {
  const pid_t master = fork();
  if (master != 0) return Await(master);
  MasterWatch watch;
  watch.Begin();
  const pid_t connection = fork();
  if (connection != 0) {
    event(watch);
    _exit(Await(connection));
  }
  alarm(30);
  const auto loop = MakeObject<VSelector>();
  SetProcessLoop(loop.Get(), nullptr);
  std::optional<bool> isReload;
  watch.Await([&isReload](bool isOne) { isReload = isOne; });
  while (!isReload) loop->RunOnce();
  _exit(!*isReload);
}

// When a process ends, the system closes its files first, and that must be enough.
TEST(MasterWatchTest, AMasterWithoutFilesHasEnded) {
  EXPECT_EQ(HearOf([](MasterWatch&) { close_range(3, ~0U, 0); }), 1);
  EXPECT_EQ(HearOf([](MasterWatch& master) { master.Begin(); }), 0);
}

}  // namespace
