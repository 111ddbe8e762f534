#pragma once

#include <string>
#include <vector>

#include "Library/VUtils/reports/VReportMessageParams.h"

// Within the server arguments and paths are UTF-8. A client speaks the locale's encoding until he
// asks for UTF-8, so that he sees the very bytes that names have on disk.
class ClientEncoding {
 public:
  void SetUtf8(bool isUtf8) { isUtf8_ = isUtf8; }

  VString Decode(const VString& text) const;
  // A client that asks for UTF-8 has names translated from and to the locale that the user has
  // chosen for his files. Nothing but paths may depend on that choice.
  VString TakePath(const VString& decoded) const;
  VString ShowPath(const VString& path) const;
  // As PAM and the user database want a password. Empty for one that has no exact form there: what
  // stands in for a character would make different passwords equal.
  VString SecretToLocale(const VString& secret) const;
  // In place of line breaks, which would forge further lines, it has `lineBreak`.
  std::string EncodeLine(const VString& text, char lineBreak = '?') const;

  // A reply with its CR LF. With `lines` it is one of several lines («211-…»): they go where its
  // text ends, and «211 End» follows them.
  std::string FormatReply(const VReportMessageParams& reply,
                          const std::vector<VString>& lines = {}) const;

 private:
  bool isUtf8_ = false;
};

// For messages. Bytes that are no UTF-8 are the characters of their values.
VUnicodeString ToWide(std::string_view text);
