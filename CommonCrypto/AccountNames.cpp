#include "CommonCrypto/AccountNames.h"

#include <uuid/uuid.h>

void SplitAccountName(const VUnicodeString& name, VUnicodeString& domain, VUnicodeString& user) {
  const VUnicodeString whole = name;  // `name` may be `domain` or `user`
  domain.Empty();
  user = whole;
  // The backslash wins over an at sign: "corp\ann@x" gives the domain "corp" and the user "ann@x".
  if (const size_t backslash = whole.find(L'\\'); backslash != VUnicodeString::npos) {
    domain = whole.Left(backslash);
    user = whole.Mid(backslash + 1);
  } else if (const size_t at = whole.find(L'@'); at != VUnicodeString::npos) {
    user = whole.Left(at);
    domain = whole.Mid(at + 1);
  }
}

VUnicodeString JoinAccountName(const VUnicodeString& domain, const VUnicodeString& user) {
  if (domain.IsEmpty()) return user;
  const bool isDnsName = domain.find(L'.') != VUnicodeString::npos;
  return isDnsName ? user + L"@" + domain : domain + L"\\" + user;
}

void GenerateUuid(uint8_t out[16]) {
  uuid_generate(out);
}
