#include "Library/VUtils/system/VDirectoryIterator.h"

#include <fcntl.h>
#include <unistd.h>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"

int VDirectoryIterator::Open(const wchar_t* path) {
  Close();
  std::string native;
  if (VFileNameToNative(path, native)) return Open(native.c_str());
  return end_ = VGetLastError();
}

int VDirectoryIterator::Open(const char* nativePath) {
  Close();
  stream_.reset(Retry([&] { return opendir(nativePath); }));
  return end_ = stream_ ? 0 : VGetLastError();
}

int VDirectoryIterator::Adopt(int descriptor) {
  const int error = VGetLastError();
  Close();
  if (descriptor == -1) return end_ = error;
  stream_.reset(fdopendir(descriptor));
  end_ = stream_ ? 0 : VGetLastError();
  if (!stream_) close(descriptor);
  return end_;
}

void VDirectoryIterator::Close() {
  stream_.reset();
  entry_.clear();
  end_ = 0;
}

bool VDirectoryIterator::Next(VUnicodeString& name) {
  VString native;
  if (!Next(native)) return false;
  name = VFileNameFromNative(native);
  return true;
}

bool VDirectoryIterator::Next(VString& nativeName) {
  if (!stream_) {
    VSetLastError(end_ ? end_ : EBADF);
    return false;
  }
  errno = 0;
  if (const dirent* entry = readdir(stream_.get())) {
    entry_ = entry->d_name;
    nativeName = entry->d_name;
    return true;
  }
  const int error = errno ? errno : static_cast<int>(msg::NoMoreFiles);
  Close();
  VSetLastError(end_ = error);
  return false;
}

struct stat VDirectoryIterator::GetStat() const {
  struct stat status = {};
  if (!Query(0, &status)) Query(AT_SYMLINK_NOFOLLOW, &status);
  return status;
}

struct stat VDirectoryIterator::GetLinkStat() const {
  struct stat status = {};
  Query(AT_SYMLINK_NOFOLLOW, &status);
  return status;
}

struct stat VDirectoryIterator::GetOwnStat() const {
  struct stat status = {};
  fstat(dirfd(stream_.get()), &status);
  return status;
}

bool VDirectoryIterator::Query(int flags, struct stat* status) const {
  return !entry_.empty() &&
         Retry([&] { return fstatat(dirfd(stream_.get()), entry_.c_str(), status, flags); }) == 0;
}
