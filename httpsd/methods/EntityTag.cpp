#include "httpsd/methods/EntityTag.h"

#include "Library/VUtils/system/VTime.h"

std::string MakeEntityTag(const SSH2::SftpAttrib& attributes) {
  const SSH2::SftpAttribTime time = attributes.modifyTime;
  // Some file systems, and most servers of remote roots, have times in whole seconds. Two changes
  // within one second would then look like one.
  const bool isExact = time.nanoseconds != 0 || WouldNextChangeShowInDate(attributes);
  if (attributes.type != SSH2::SftpFileType::Regular ||
      !attributes.Has(SSH2::sftp_attr::kModifyTime) || !isExact) {
    return {};
  }
  return '"' + std::to_string(time.seconds) + '.' + std::to_string(time.nanoseconds) + '-' +
         std::to_string(attributes.size) + '"';
}

bool WouldNextChangeShowInDate(const SSH2::SftpAttrib& attributes) {
  constexpr int64_t kSeconds = 2;  // some file systems only have even seconds
  return attributes.modifyTime.seconds < VTime::Now().GetTime() - kSeconds;
}
