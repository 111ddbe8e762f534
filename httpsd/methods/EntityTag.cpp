#include "httpsd/methods/EntityTag.h"

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/text/Encoding.h"

static std::string readersMark;

void SetEntityTagReader(const IUser& user) {
  const auto hash = ComputeShortHash(VUnicodeToUTF8(user.GetDisplayName()));
  readersMark = '-' + std::to_string(static_cast<uint32_t>(hash[0]));
}

static std::string MakeTag(const SSH2::SftpAttrib& attributes, const std::string& mark) {
  const SSH2::SftpAttribTime time = attributes.modifyTime;
  // Some file systems, and most servers of remote roots, tell times in whole seconds. A second
  // change within one second would go unseen.
  const bool isExact = time.nanoseconds != 0 || HasSettledDate(attributes);
  if (attributes.type != SSH2::SftpFileType::Regular ||
      !attributes.Has(SSH2::sftp_attr::kModifyTime) || !isExact) {
    return {};
  }
  return '"' + std::to_string(time.seconds) + '.' + std::to_string(time.nanoseconds) + '-' +
         std::to_string(attributes.size) + mark + '"';
}

std::string MakeEntityTag(const SSH2::SftpAttrib& attributes) {
  return MakeTag(attributes, readersMark);
}

std::string MakeCommonEntityTag(const SSH2::SftpAttrib& attributes) {
  return MakeTag(attributes, "");
}

bool HasSettledDate(const SSH2::SftpAttrib& attributes) {
  constexpr int64_t kSeconds = 2;  // some file systems only have even seconds
  return attributes.modifyTime.seconds < VTime::Now().GetTime() - kSeconds;
}
