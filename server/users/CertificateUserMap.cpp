#include "server/users/CertificateUserMap.h"

#include <cwctype>

#include "CommonCrypto/Hasher.h"
#include "Library/VUtils/system/VTextFile.h"
#include "Library/VUtils/text/Hex.h"
#include "Library/VUtils/text/Tokenize.h"
#include "server/users/UserLog.h"
#include "server/users/UserMessages.h"

// Pairs of hexadecimal digits, with any separators. The result is empty if a pair is incomplete.
static std::vector<uint8_t> DecodeThumbprint(std::wstring_view text) {
  std::vector<uint8_t> bytes;
  for (size_t i = 0; i < text.size(); ++i) {
    if (!iswxdigit(text[i])) continue;
    if (!VHexToBytes(text.substr(i++, 2), &bytes.emplace_back())) return {};
  }
  return bytes;
}

bool CertificateUserMap::ParseLine(VUnicodeString line) {
  // A comment begins at the last ";" or, in a line without any, at the last "#".
  const size_t semicolon = line.rfind(L';');
  line = line.Left(std::min(semicolon != line.npos ? semicolon : line.rfind(L'#'), line.length()));
  std::vector<std::wstring> tokens;
  if (!VTokenizeStdString(line, tokens, {L" ", L"\t"}, {L"\"\""}, /*skipEmpty=*/true,
                          /*stripQuotes=*/true)) {
    return false;
  }
  if (tokens.empty()) return true;
  if (tokens.size() != 4 || VUnicodeString(L"username").CompareNoCase(tokens[0]) != 0 ||
      VUnicodeString(L"thumbprint").CompareNoCase(tokens[2]) != 0 || tokens[1].empty() ||
      tokens[3].empty()) {
    return false;
  }
  entries_.push_back({tokens[1].c_str(), DecodeThumbprint(tokens[3])});
  return true;
}

void CertificateUserMap::Load(const VUnicodeString& path) {
  path_ = path;
  loadErrors_.clear();
  VTextFile file;
  if (!file.Open(path.c_str(), kReadData, FileDisposition::OpenExisting)) {
    loadErrors_.emplace_back(VGetLastError());
    return;
  }
  VUnicodeString line;
  for (int number = 1; file.ReadLine(line); ++number) {
    if (ParseLine(line)) continue;
    loadErrors_.emplace_back(msg::CertificateMapLineInvalid)
        .With(std::to_string(number))
        .With(line);
  }
}

VReportMessageParams CertificateUserMap::Match(std::span<const uint8_t> certificate,
                                               const IUser& user) const {
  const VUnicodeString name = user.GetDisplayName();
  VReportMessageParams result = MakeSessionMessage(user, msg::CertificateNotInMap, path_, name);
  size_t length = 20;
  std::vector<uint8_t> thumbprint(length);
  if (!ComputeDigest(certificate.data(), certificate.size(), "sha1", thumbprint.data(), &length)) {
    return result;
  }
  for (const Entry& entry : entries_) {
    if (entry.thumbprint != thumbprint) continue;
    if (entry.user.CompareNoCase(name) == 0) return VReportMessageParams();
    result = MakeSessionMessage(user, msg::CertificateOfOtherUser, name, path_, entry.user);
  }
  return result;
}
