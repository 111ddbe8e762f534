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
