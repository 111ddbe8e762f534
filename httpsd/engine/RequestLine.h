#pragma once

#include "httpsd/message/IReportingSink.h"
#include "httpsd/text/UrlText.h"

// «GET /path?query HTTP/1.1». Only HTTP/1.1 and later minor versions are served.
struct RequestLine {
  std::string method;
  RequestTarget target;

  // Nothing if the line was refused: the client has the answer, and the connection closes.
  static std::optional<RequestLine> Parse(std::string_view line, IReportingSink& sink);
};
