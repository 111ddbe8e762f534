#pragma once

#include <map>

#include "httpsd/text/AsciiText.h"

// A "Content-Disposition" value (RFC 6266). «filename*0» and «filename*1» are joined to «filename»
// (RFC 2231). «filename*=UTF-8''…» is decoded, and stored as UTF-8 under «filename*» (RFC 5987).
struct ContentDisposition {
  std::string type;
  std::map<std::string, std::string, Str::less_NoCase> parameters;

  static std::optional<ContentDisposition> Parse(std::string_view value);
};
