#include "server/accounts/ReplacementFile.h"

#include <thread>

#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/VFile.h"

ReplacementFile::~ReplacementFile() {
  if (isOurs_) VDeleteFile(path_.c_str());
}

bool ReplacementFile::Create(std::chrono::milliseconds longestWait) {
  VFile file;
  file.SetSecurityAttributes(VSecurityAttributes(0600));
  const auto end = std::chrono::steady_clock::now() + longestWait;
  while (!file.Open(path_.c_str(), kGenericWrite, FileDisposition::CreateNew)) {
    if (VGetLastError() != EEXIST || std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  isOurs_ = true;
  return true;
}

bool ReplacementFile::MoveTo(const VUnicodeString& target) {
  if (!VMoveFile(path_.c_str(), target.c_str())) return false;
  isOurs_ = false;
  return true;
}
