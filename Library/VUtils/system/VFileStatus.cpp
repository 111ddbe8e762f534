#include "Library/VUtils/system/VFileStatus.h"

#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/text/Encoding.h"

VFileStatus::VFileStatus(const wchar_t* path, bool noFollow) {
  std::string native;
  if (VFileNameToNative(path, native)) Query(native.c_str(), noFollow);
}

VFileStatus::VFileStatus(const char* nativePath, bool noFollow) {
  Query(nativePath, noFollow);
}

void VFileStatus::Query(const char* nativePath, bool noFollow) {
  exists_ = Retry([&] {
              return noFollow ? lstat(nativePath, &status_) : stat(nativePath, &status_);
            }) == 0;
}

bool IsSameVersion(const struct stat& one, const struct stat& other) {
  return IsSameFile(one, other) && one.st_size == other.st_size &&
         one.st_mtim.tv_sec == other.st_mtim.tv_sec && one.st_mtim.tv_nsec == other.st_mtim.tv_nsec;
}

bool IsRootOnly(const struct stat& status) {
  return status.st_uid == 0 && (status.st_mode & 077) == 0;
}
