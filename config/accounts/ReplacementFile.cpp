#include "config/accounts/ReplacementFile.h"

#include <fcntl.h>

#include <algorithm>
#include <string>
#include <thread>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/VFileStatus.h"

static constexpr int kEndingSignals[] = {SIGHUP, SIGINT, SIGPIPE, SIGTERM};

static void HoldBackSignals(sigset_t& before) {
  sigset_t ending;
  sigemptyset(&ending);
  for (const int signal : kEndingSignals) sigaddset(&ending, signal);
  pthread_sigmask(SIG_BLOCK, &ending, &before);
}

// Whether the process ends as soon as signals are let through.
static bool IsEnding() {
  sigset_t pending;
  sigpending(&pending);
  return std::ranges::any_of(kEndingSignals, [&pending](int signal) {
    struct sigaction action;
    return sigismember(&pending, signal) == 1 && sigaction(signal, nullptr, &action) == 0 &&
           action.sa_handler != SIG_IGN;
  });
}

static void LetSignalsThrough(const sigset_t& before) {
  const int error = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  errno = error;
}

ReplacementFile::~ReplacementFile() {
  if (!isOurs_) return;
  if (IsInPlace()) VDeleteFile(path_.c_str());
  LetSignalsThrough(signalsBefore_);
}

bool ReplacementFile::IsInPlace() const {
  struct stat opened;
  const VFileStatus named(path_.c_str());
  return file_.GetStatus(&opened) && named.Exists() && IsSameFile(named.GetStat(), opened);
}

// The process that had the file may have given it its new name just before the lock was free.
bool ReplacementFile::Take() {
  file_.SetSecurityAttributes(VSecurityAttributes(0600));
  file_.SetShareMode(FileShare::Nothing);
  if (!file_.Open(path_.c_str(), kGenericWrite, FileDisposition::OpenAlways)) {
    if (VGetLastError() == msg::FileInUse) VSetLastError(EEXIST);
    return false;
  }
  if (IsInPlace()) return file_.Truncate();
  file_.Close();
  VSetLastError(EEXIST);
  return false;
}

bool ReplacementFile::Create(std::chrono::milliseconds longestWait) {
  const auto end = std::chrono::steady_clock::now() + longestWait;
  for (;;) {
    HoldBackSignals(signalsBefore_);
    isOurs_ = Take();
    if (isOurs_) return true;
    LetSignalsThrough(signalsBefore_);
    if (VGetLastError() != EEXIST || std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

int ReplacementFile::Reopen() const {
  const std::string path = "/proc/self/fd/" + std::to_string(file_.GetDescriptor());
  return open(path.c_str(), O_WRONLY | O_CLOEXEC);
}

bool ReplacementFile::MoveTo(const VUnicodeString& target) {
  if (IsEnding()) {
    errno = EINTR;
    return false;
  }
  // Somebody may have deleted it, to get ahead, and the next process have one of that name.
  if (!IsInPlace()) {
    errno = ESTALE;
    return false;
  }
  if (!VMoveFile(path_.c_str(), target.c_str())) return false;
  isOurs_ = false;
  LetSignalsThrough(signalsBefore_);
  return true;
}
