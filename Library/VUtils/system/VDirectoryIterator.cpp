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
  if (!stream_ || end_ != 0) {
    VSetLastError(end_ ? end_ : EBADF);
    return false;
  }
  errno = 0;
  if (const dirent* entry = readdir(stream_.get())) {
    entry_ = entry->d_name;
    nativeName = entry->d_name;
    return true;
  }
  end_ = errno ? errno : static_cast<int>(msg::NoMoreFiles);
  VSetLastError(end_);
  return false;
}

struct stat VDirectoryIterator::GetStat() const {
  struct stat status = {};
  if (!Query(entry_.c_str(), 0, &status)) Query(entry_.c_str(), AT_SYMLINK_NOFOLLOW, &status);
  return status;
}

struct stat VDirectoryIterator::GetLinkStat(const VString& nativeName) const {
  struct stat status = {};
  Query(nativeName.c_str(), AT_SYMLINK_NOFOLLOW, &status);
  return status;
}

struct stat VDirectoryIterator::GetOwnStat() const {
  struct stat status = {};
  fstat(dirfd(stream_.get()), &status);
  return status;
}

bool VDirectoryIterator::Query(const char* name, int flags, struct stat* status) const {
  return stream_ && Retry([&] { return fstatat(dirfd(stream_.get()), name, status, flags); }) == 0;
}
