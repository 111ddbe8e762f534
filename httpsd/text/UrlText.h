#pragma once

#include <optional>
#include <string>
#include <string_view>

// Decodes «%20» and the like, and "%%" to "%". A "+" stays as it is, and so does a "%" that fewer
// than two characters follow. Wrong digits give a meaningless byte: where that matters, ask
// HasWholeEscapes first. The result may hold NUL.
std::string PercentDecode(std::string_view text);
bool HasWholeEscapes(std::string_view text);  // each "%" has two hexadecimal digits
// Encodes all characters but letters, digits and `kept`.
std::string PercentEncode(std::string_view text, std::string_view kept = "!'()-./_~");

// The path and the query of an address, decoded. The fragment is dropped, and so is the name of the
// server: behind a proxy, clients know another name, port and scheme than this server.
struct RequestTarget {
  std::string path, query;
  bool endsAtHash = false;  // whether the path ended at a "#", which may belong to a file's name
};
// Returns nothing if the path has a "%" without two hexadecimal digits: decoded, it would name
// another file.
std::optional<RequestTarget> SplitRequestTarget(std::string_view target);

// Joins the two with one "/" between them.
std::string JoinPath(std::string_view base, std::string_view name);
std::string_view StripTrailingSlashes(std::string_view path);  // "/" stays
std::string_view GetLastComponent(std::string_view path);      // a "/" at the end doesn't count
