#include "server/daemon/Signals.h"

#include <atomic>
#include <csignal>

#include "Library/VUtils/loop/VSelector.h"

static constexpr int kCaught[] = {SIGCHLD, SIGHUP, SIGTERM};

static std::atomic<bool> noted[NSIG];
static VSelector* wokenLoop;

static void OnSignal(int signal) {
  NoteSignal(signal);
  wokenLoop->Wake();
}

void CatchSignals(VSelector* loop) {
  wokenLoop = loop;
  struct sigaction action = {};
  action.sa_handler = OnSignal;
  action.sa_flags = SA_RESTART | SA_NOCLDSTOP;
  for (const int signal : kCaught) sigaction(signal, &action, nullptr);
  // Writes then fail with EPIPE and EFBIG, and the process goes on.
  signal(SIGPIPE, SIG_IGN);
  signal(SIGXFSZ, SIG_IGN);
}

void RestoreSignals() {
  for (const int signal : kCaught) std::signal(signal, SIG_DFL);
}

void NoteSignal(int signal) {
  noted[signal] = true;
}

bool IsSignalNoted(int signal) {
  return noted[signal];
}

bool TakeSignal(int signal) {
  return noted[signal].exchange(false);
}
