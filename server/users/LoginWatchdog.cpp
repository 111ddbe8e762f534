#include "server/users/LoginWatchdog.h"

#include <unistd.h>

#include <csignal>

#include "Library/VUtils/system/ProcessGroups.h"
#include "config/ServerConfig.h"
#include "server/interfaces/ITervox.h"

static int watchdogs;

static void OnDeadline(int) {
  _exit(kLoginStuck);
}

LoginWatchdog::LoginWatchdog() {
  process_groups::RestoreOwn();  // PAM modules start programs and create files
  if (++watchdogs > 1) return;
  signal(SIGALRM, OnDeadline);
  const auto limit = static_cast<unsigned>(GetServerConfig()->AuthenticationTimeout.GetValue());
  // The session's own time-out comes first, as it tells the client.
  constexpr unsigned kGraceSeconds = 10;
  alarm(limit == 0 ? 0 : limit + kGraceSeconds);
}

LoginWatchdog::~LoginWatchdog() {
  if (--watchdogs > 0) return;
  alarm(0);
  signal(SIGALRM, SIG_DFL);
}
