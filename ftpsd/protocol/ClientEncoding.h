#pragma once

#include <string>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"

// Inside the server, arguments and paths are UTF-8. A client speaks the locale's encoding until it
// asks for UTF-8, so it sees the very bytes that names have on disk.
class ClientEncoding {
 public:
  void SetUtf8(bool isUtf8) { isUtf8_ = isUtf8; }

  VString Decode(const VString& text) const;  // makes UTF-8 of what the client sends
  // Paths also need PathFromUserLocale after Decode, and PathToUserLocale before they are sent.
  // Both return UTF-8, and change a path only if the client speaks UTF-8 and the user's .tervoxrc
  // names a locale.
  VString PathFromUserLocale(const VString& decoded) const;
  VString PathToUserLocale(const VString& path) const;
  // A password in the encoding that PAM and the user database expect. Empty if it can't be
  // converted exactly: replacement characters would make different passwords equal.
  VString SecretToLocale(const VString& secret) const;
  // Encodes a text for the client, with `lineBreak` in place of line breaks, by which a file name
  // could forge further lines.
  std::string EncodeLine(const VString& text, char lineBreak = '?') const;

  // Formats a reply with its CR LF. If there are `lines`, they follow the reply's text («211-…»),
  // and «211 End» follows them.
  std::string FormatReply(const VReportMessageParams& reply,
                          const std::vector<VString>& lines = {}) const;

 private:
  bool isUtf8_ = false;
};

// A byte that isn't UTF-8 becomes the character of its value, as in Latin-1.
VUnicodeString ToWide(std::string_view text);
