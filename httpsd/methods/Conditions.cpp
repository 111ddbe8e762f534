#include "httpsd/methods/Conditions.h"

#include "httpsd/text/HttpDate.h"
#include "server/vfs/FileCalls.h"

static bool IsAny(const std::string& tags) {
  return Str::Trim(tags) == "*";
}

bool IsForNewFile(const HttpHeaders& headers) {
  const std::string* const tags = headers.Find("If-None-Match");
  return tags && IsAny(*tags);
}

bool HasCurrentCopy(const HttpHeaders& headers, int64_t modifyTime) {
  const std::string* const date = headers.Find("If-Modified-Since");
  const auto lastKnown =
      date && !headers.Find("If-None-Match") ? ParseHttpDate(*date) : std::nullopt;
  return lastKnown && modifyTime == *lastKnown;
}

bool MeetsConditions(const HttpHeaders& headers, VirtualFileSystem& files, std::string_view path) {
  const std::string* const tags = headers.Find("If-Match");
  const std::string* const date = headers.Find("If-Unmodified-Since");
  // Tags are the stricter condition, and a date that can't be read is none.
  const auto lastKnown = date && !tags ? ParseHttpDate(*date) : std::nullopt;
  const bool isForNewFile = IsForNewFile(headers);
  if (!tags && !lastKnown && !isForNewFile) return true;

  SSH2::SftpAttrib attributes(6);
  const bool exists = file_calls::Stat(files, path, attributes).Succeeded();
  if (tags && !(exists && IsAny(*tags))) return false;
  if (lastKnown && exists && attributes.modifyTime.seconds > *lastKnown) return false;
  return !isForNewFile || !exists;
}
