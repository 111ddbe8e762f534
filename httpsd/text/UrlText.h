#pragma once

#include <optional>
#include <string>
#include <string_view>

// "+" stays as it is, and "%%" is one "%". An escape with other than hexadecimal digits gives a
// byte from 0xF0 up. The result may hold NUL.
std::string PercentDecode(std::string_view text);
bool HasWholeEscapes(std::string_view text);  // each "%" has two hexadecimal digits
// All but letters, digits and `kept`.
std::string PercentEncode(std::string_view text, std::string_view kept = "!'()-./_~");

// Each part is decoded after the split. A fragment is dropped, and so is the server that an address
// begins with: behind a proxy the client knows another name, port and scheme than this server.
struct RequestTarget {
  std::string path, query;
  bool endsAtHash = false;  // the path, which may be a "#" within a name
};
// None where the path has a "%" without two hexadecimal digits: it would name another file.
std::optional<RequestTarget> SplitRequestTarget(std::string_view target);

// With one "/" between them.
std::string JoinPath(std::string_view base, std::string_view name);
std::string_view StripTrailingSlashes(std::string_view path);  // "/" stays
std::string_view GetLastComponent(std::string_view path);      // a "/" at the end doesn't count
