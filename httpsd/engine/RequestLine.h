#pragma once

#include "httpsd/message/IReportingSink.h"
#include "httpsd/text/UrlText.h"

// «GET /path?query HTTP/1.1». Only HTTP/1.1 and later minor versions are served.
struct RequestLine {
  std::string method;
  RequestTarget target;

  // Returns nothing if the line is refused. Then the client has got an error, and the connection
  // closes.
  static std::optional<RequestLine> Parse(std::string_view line, IReportingSink& sink);
};
