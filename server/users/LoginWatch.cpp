#include "server/users/LoginWatch.h"

#include <unistd.h>

#include <csignal>
#include <cstdlib>

#include "Library/VUtils/system/ProcessGroups.h"
#include "config/ServerConfig.h"
#include "server/interfaces/ITervox.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"

static constexpr unsigned kGraceSeconds = 10;  // for the usual end, which tells the client

static int watches;
static const IUser* watchedUser;
static struct sigaction usualTermination;

// The log isn't made for signal handlers. It works here, as the thread that is interrupted waits
// for others; should it hold a lock of the log's, the next alarm ends the process without a record.
static void OnDeadline(int) {
  signal(SIGALRM, SIG_DFL);
  alarm(1);
  LogForUser(*watchedUser, watchedUser->GetDisplayName(), topic::kError,
             MakeSessionMessage(*watchedUser, msg::LoginStuck, watchedUser->GetDisplayName()));
  _exit(EXIT_SUCCESS);
}

static void OnTermination(int signal) {
  usualTermination.sa_handler(signal);
  alarm(kGraceSeconds);
}

LoginWatch::LoginWatch(const IUser& user) {
  process_groups::RestoreOwn();  // PAM modules start programs and create files
  if (++watches > 1) return;
  watchedUser = &user;
  struct sigaction deadline = {};
  deadline.sa_handler = OnDeadline;
  deadline.sa_flags = SA_NODEFER;
  sigaction(SIGALRM, &deadline, nullptr);
  const auto limit = static_cast<unsigned>(GetServerConfig()->AuthenticationTimeout.GetValue());
  alarm(limit == 0 ? 0 : limit + kGraceSeconds);

  sigaction(SIGTERM, nullptr, &usualTermination);
  if (usualTermination.sa_handler == SIG_DFL || usualTermination.sa_handler == SIG_IGN) return;
  struct sigaction termination = usualTermination;
  termination.sa_handler = OnTermination;
  sigaction(SIGTERM, &termination, nullptr);
  if (GetServer()->IsTerminating()) alarm(kGraceSeconds);
}

LoginWatch::~LoginWatch() {
  if (--watches > 0) return;
  sigaction(SIGTERM, &usualTermination, nullptr);
  alarm(0);
  signal(SIGALRM, SIG_DFL);
}
