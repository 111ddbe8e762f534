/*
 * Limits a blocking call by SIGALRM, whose handler ends the process. The outermost watch sets the
 * alarm, and nested ones leave it alone. A SIGTERM handler found in place still runs, then the
 * alarm restarts at ten seconds.
 */
#include "server/users/LoginWatch.h"

#include <unistd.h>

#include <csignal>

#include "Library/VUtils/system/ProcessGroups.h"
#include "config/ServerConfig.h"
#include "server/interfaces/ITervox.h"

static constexpr unsigned kGraceSeconds = 10;  // for the usual end, which tells the client

static int watches;
static struct sigaction usualTermination;

static void OnDeadline(int) {
  _exit(kLoginStuck);
}

static void OnTermination(int signal) {
  usualTermination.sa_handler(signal);
  alarm(kGraceSeconds);
}

LoginWatch::LoginWatch() {
  process_groups::RestoreOwn();  // PAM modules start programs and create files
  if (++watches > 1) return;
  signal(SIGALRM, OnDeadline);
  const auto limit = static_cast<unsigned>(GetServerConfig()->AuthenticationTimeout.GetValue());
  // A limit of 0 sets no alarm; 120 gives 130 seconds.
  alarm(limit == 0 ? 0 : limit + kGraceSeconds);

  sigaction(SIGTERM, nullptr, &usualTermination);
  if (usualTermination.sa_handler == SIG_DFL || usualTermination.sa_handler == SIG_IGN) return;
  struct sigaction termination = usualTermination;
  termination.sa_handler = OnTermination;
  sigaction(SIGTERM, &termination, nullptr);
  // Covers a SIGTERM that came before OnTermination was installed.
  if (GetServer()->IsTerminating()) alarm(kGraceSeconds);
}

LoginWatch::~LoginWatch() {
  if (--watches > 0) return;
  // Comes before alarm(0), as OnTermination could otherwise set a new alarm after it.
  sigaction(SIGTERM, &usualTermination, nullptr);
  alarm(0);
  signal(SIGALRM, SIG_DFL);
}
