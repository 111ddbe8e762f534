#include "httpsd/message/Asker.h"

#include "httpsd/message/HttpHeaders.h"

// "Host" and "Origin" don't tell: a proxy may have changed the first.
static bool IsFromOtherSite(const HttpHeaders& headers) {
  return headers.Has("Sec-Fetch-Site", "same-site") || headers.Has("Sec-Fetch-Site", "cross-site");
}

Asker FindAsker(std::string_view method, std::string_view query, const HttpHeaders& headers) {
  // Without TLS only the second of these tells.
  const bool isNavigation =
      headers.Has("Sec-Fetch-Mode", "navigate") || headers.Find("Upgrade-Insecure-Requests");
  // A page can load an address, as that of a picture, or send a form. Calendars search by other
  // methods.
  const bool isLoading = (method == "GET" || method == "HEAD") && !isNavigation;
  if (IsFromOtherSite(headers) && (isLoading || method == "POST")) return Asker::OtherSite;

  if (!headers.IsBrowser()) return Asker::Program;
  if (isNavigation) return Asker::AddressBar;
  if (query == "data") return Asker::Page;  // without TLS its request has no other mark
  // Thunderbird looks for calendars in the name of the site itself, but not as a page's scripts do.
  const bool isCalendar =
      headers.Has("Sec-Fetch-Mode", "no-cors") && headers.Has("Sec-Fetch-Dest", "empty");
  const bool isOwn = headers.Has("Sec-Fetch-Site", "same-origin") || headers.Find("Origin");
  return isOwn && !isCalendar ? Asker::Page : Asker::Program;
}
