/*
 * Compares the conditional headers of a request with the tag and the modification time of a file.
 * Tags are compared by HasTag, and where a header with tags is present, the date that belongs with
 * it is ignored. MeetsConditions looks the file up itself; the functions for reading get
 * attributes that the caller already has. A header that is absent doesn't stop a request.
 */
#include "httpsd/methods/Conditions.h"

#include <algorithm>

#include "httpsd/methods/EntityTag.h"
#include "httpsd/text/HttpDate.h"
#include "server/vfs/FileCalls.h"

using SSH2::SftpAttrib;

static bool IsAny(const std::string& tags) {
  return Str::Trim(tags) == "*";
}

// Proxies that compress a file mark its tag as weak («W/"…"»). A weak tag still tells whether a
// copy is current, but not whether ranges of bytes fit together.
enum class Comparison { Weak, Strong };

// An empty `own` matches nothing. «W/"a"» equals «"a"» in a weak comparison, but not in a strong
// one. The list is split at every comma, so `own` can't match if it contains one.
static bool HasTag(std::string_view tags, Comparison comparison, const std::string& own) {
  return !own.empty() && std::ranges::any_of(Str::Split(tags, ','), [&](std::string_view tag) {
    tag = Str::Trim(tag);
    if (comparison == Comparison::Weak && tag.starts_with("W/")) tag.remove_prefix(2);
    return tag == own;
  });
}

bool IsForNewFile(const HttpHeaders& headers) {
  const std::string* const tags = headers.Find("If-None-Match");
  return tags && IsAny(*tags);
}

bool IsOfWantedVersion(const HttpHeaders& headers, const SftpAttrib& file) {
  if (const std::string* const tags = headers.Find("If-Match")) {
    return IsAny(*tags) || HasTag(*tags, Comparison::Strong, MakeEntityTag(file));
  }
  // If a request has a tag and a date, the tag decides. A date that can't be read doesn't count.
  const std::string* const date = headers.Find("If-Unmodified-Since");
  const auto lastKnown = date ? ParseHttpDate(*date) : std::nullopt;
  // A file changed at second 100 passes with a date of 100 or 101, and fails with 99.
  return !lastKnown || file.modifyTime.seconds <= *lastKnown;
}

bool HasCurrentCopy(const HttpHeaders& headers, const SftpAttrib& file) {
  if (const std::string* const tags = headers.Find("If-None-Match")) {
    return HasTag(*tags, Comparison::Weak, MakeEntityTag(file));
  }
  const std::string* const date = headers.Find("If-Modified-Since");
  const auto lastKnown = date ? ParseHttpDate(*date) : std::nullopt;
  // HTTP dates have whole seconds, so two versions written within one second share a date. Equal
  // dates alone therefore don't prove that the copy is current.
  return lastKnown && file.modifyTime.seconds == *lastKnown && WouldNextChangeShowInDate(file);
}

// The date is compared as text. One that isn't written just as FormatHttpDate writes it doesn't
// match, which costs the client only the range: it gets the whole file.
bool MaySendRange(const HttpHeaders& headers, const SftpAttrib& file) {
  const std::string* const lastKnown = headers.Find("If-Range");
  return !lastKnown || HasTag(*lastKnown, Comparison::Strong, MakeEntityTag(file)) ||
         (*lastKnown == FormatHttpDate(file.modifyTime.seconds) && WouldNextChangeShowInDate(file));
}

bool MeetsConditions(const HttpHeaders& headers, VirtualFileSystem& files, std::string_view path) {
  const std::string* const unwanted = headers.Find("If-None-Match");
  // Without conditions, the file system isn't asked at all.
  if (!unwanted && !headers.Find("If-Match") && !headers.Find("If-Unmodified-Since")) return true;
  SftpAttrib found;
  // If there is no file, "If-Match" fails, even with «*», while the other two conditions are met.
  if (!file_calls::Stat(files, path, found)) return !headers.Find("If-Match");
  return IsOfWantedVersion(headers, found) &&
         !(unwanted &&
           (IsAny(*unwanted) || HasTag(*unwanted, Comparison::Weak, MakeEntityTag(found))));
}
