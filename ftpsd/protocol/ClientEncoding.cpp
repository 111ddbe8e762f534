#include "ftpsd/protocol/ClientEncoding.h"

#include <algorithm>

#include "Library/VUtils/text/Encoding.h"
#include "server/vfs/ClientNames.h"
#include "server/vfs/SystemPath.h"

VUnicodeString ToWide(std::string_view text) {
  std::wstring characters;
  VUTF8ToWString(text.data(), text.size(), characters, BadUTF8::KeepAsCharacters);
  VUnicodeString wide(characters);
  VReplaceLoneHighSurrogates(wide);
  return wide;
}

VString ClientEncoding::Decode(const VString& text) const {
  return isUtf8_ ? FromPeerPath(text) : FromSystemPath(text);
}

VString ClientEncoding::PathFromUserLocale(const VString& decoded) const {
  return isUtf8_ ? ::PathFromUserLocale(decoded) : decoded;
}

VString ClientEncoding::PathToUserLocale(const VString& path) const {
  return isUtf8_ ? ::PathToUserLocale(path) : path;
}

VString ClientEncoding::SecretToLocale(const VString& secret) const {
  if (std::string_view(secret).find('\0') != std::string_view::npos) return {};
  if (!isUtf8_) return secret;
  VUnicodeString text(L"", StringMode::Secure);
  if (!VUTF8ToUnicodeStrict(secret.c_str(), secret.length(), text)) return {};
  const VString converted(text);
  return VUnicodeString(converted) == text ? converted : VString();
}

std::string ClientEncoding::EncodeLine(const VString& text, char lineBreak) const {
  std::string line;
  if (isUtf8_) {
    line = std::string_view(ToPeerPath(text));
  } else if (!ToSystemPath(text, line)) {
    line = VWideToLocale(ToWide(text));
  }
  std::ranges::replace_if(
      line, [](char ch) { return ch == '\r' || ch == '\n'; }, lineBreak);
  return line;
}

std::string ClientEncoding::FormatReply(const VReportMessageParams& reply,
                                        const std::vector<VString>& lines) const {
  const VString message = VUnicodeToUTF8(reply.GetSingleLineTextTrimmed());
  // What is inserted into the message keeps its line breaks. Errors may quote texts of several
  // lines, which get blanks. Other replies tell names of files: with a blank for a line break, one
  // could look like another.
  const bool isError = message[0] >= '4';
  std::string text = EncodeLine(message, isError ? ' ' : '?');
  for (const VString& line : lines) text += "\r\n" + EncodeLine(line);
  text.erase(text.find_last_not_of(' ') + 1);
  if (!lines.empty()) text += "\r\n" + text.substr(0, 3) + " End";
  return text + "\r\n";
}
