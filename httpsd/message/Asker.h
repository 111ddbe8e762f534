#pragma once

#include <string_view>

class HttpHeaders;

// Who sends a request.
enum class Asker {
  Program,     // also one that calls itself a browser, as some file managers and calendars do
  Page,        // the browser client
  AddressBar,  // of a browser, or a link that its user has followed
  OtherSite,   // a page of another site has the browser send it
};

Asker FindAsker(std::string_view method, std::string_view query, const HttpHeaders& headers);
