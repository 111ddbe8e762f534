#pragma once

#include <map>

#include "httpsd/text/AsciiText.h"

// A "Content-Disposition" value after RFC 6266, with the parameters of RFC 2231 and RFC 5987:
// sections are joined, and extended values are UTF-8 under their name with its "*".
struct ContentDisposition {
  std::string type;
  std::map<std::string, std::string, Str::less_NoCase> parameters;

  static std::optional<ContentDisposition> Parse(std::string_view value);
};
