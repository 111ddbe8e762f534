#include "config/accounts/ReplacementFile.h"

#include <fcntl.h>

#include <string>
#include <thread>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/VFileStatus.h"

ReplacementFile::~ReplacementFile() {
  if (isOurs_ && IsStillAtPath()) VDeleteFile(path_.c_str());
}

bool ReplacementFile::IsStillAtPath() const {
  struct stat opened;
  const VFileStatus named(path_.c_str());
  return file_.GetStatus(&opened) && named.Exists() && IsSameFile(named.GetStat(), opened);
}

// After this process has opened the file, and before it gets the lock, another process may move the
// file to its target. Then the lock is on the wrong file, and Create must try again.
bool ReplacementFile::Take() {
  file_.SetSecurityAttributes(VSecurityAttributes(0600));
  file_.SetShareMode(FileShare::Nothing);
  if (!file_.Open(path_.c_str(), kGenericWrite, FileDisposition::OpenAlways)) {
    if (static_cast<uint32_t>(VGetLastError()) == msg::FileInUse) VSetLastError(EEXIST);
    return false;
  }
  if (IsStillAtPath()) return file_.Truncate();
  file_.Close();
  VSetLastError(EEXIST);
  return false;
}

bool ReplacementFile::Create(std::chrono::milliseconds longestWait) {
  const auto end = std::chrono::steady_clock::now() + longestWait;
  for (;;) {
    isOurs_ = Take();
    if (isOurs_) return true;
    if (VGetLastError() != EEXIST || std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

int ReplacementFile::Reopen() const {
  const std::string path = "/proc/self/fd/" + std::to_string(file_.GetDescriptor());
  return open(path.c_str(), O_WRONLY | O_CLOEXEC);
}

bool ReplacementFile::MoveTo(const VUnicodeString& target) {
  // An administrator may have deleted the file, and another process may have created a new one.
  if (!IsStillAtPath()) {
    errno = ESTALE;
    return false;
  }
  if (!VMoveFile(path_.c_str(), target.c_str())) return false;
  isOurs_ = false;
  return true;
}
